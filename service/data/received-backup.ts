/**
 * A backup on its way in. It may be larger than memory, so its rows wait in a file until one transaction takes them
 * all.
 */
import { randomUUID } from "node:crypto";
import { appendFileSync, closeSync, openSync, readSync, rmSync } from "node:fs";
import { setImmediate } from "node:timers/promises";
import { rowReader } from "../../domain/json-rows.ts";
import { refuse } from "../ground/refusal.ts";
import type { Account } from "../ground/store/account.ts";
import { freeBytes, KEPT_FREE } from "../ground/store/disk.ts";
import type { BackupRow } from "./backup-rows.ts";

export interface ReceivedBackup {
  /** The request without its rows. */
  request: unknown;
  /** Those of the tables named, in this order. */
  rows(tables: string[]): Generator<BackupRow>;
  discard(): void;
}

/** Rows of a table that stand together in the file, each in a line, from one byte to another. */
interface Part {
  table: string;
  start: number;
  end: number;
}

const NO_ROOM =
  "The disk has too little room left for this backup. Nothing was changed. Free some space and try again.";
/** {"data": {"tables": {"contacts": [… */
const DEPTH_OF_ROWS = 4;
const LOOK_EVERY = 16 * 1024 ** 2;

export async function receiveBackup(
  body: Request["body"],
  account: Account,
): Promise<ReceivedBackup> {
  const path = `${account.connection.raw.location()}-restore-${randomUUID()}`;
  const file = openSync(path, "wx+", 0o600);
  // Without a name it goes when it is closed, however that comes about.
  rmSync(path);
  try {
    const { request, parts } = await receive(body, file, () => {
      account.assertRoom();
      if (freeBytes(account.path) < KEPT_FREE) throw refuse("STORAGE_FULL", NO_ROOM);
    });
    return {
      request,
      *rows(tables) {
        const byTable = Map.groupBy(parts, ({ table }) => table);
        for (const part of tables.flatMap((table) => byTable.get(table) ?? [])) {
          yield* storedRows(file, part);
        }
      },
      discard: () => closeSync(file),
    };
  } catch (error) {
    closeSync(file);
    throw error;
  }
}

async function receive(
  body: Request["body"],
  file: number,
  assertRoom: () => void,
): Promise<{ request: unknown; parts: Part[] }> {
  const decoder = new TextDecoder("utf-8", { fatal: true });
  const parts: Part[] = [];
  let part: Part | undefined;
  let lines = "";
  const store = () => {
    const bytes = Buffer.from(lines);
    lines = "";
    appendFileSync(file, bytes);
    if (part) part.end += bytes.length;
  };
  const reader = rowReader(DEPTH_OF_ROWS, (table, row) => {
    if (part?.table !== table) {
      store();
      const start = part?.end ?? 0;
      part = { table, start, end: start };
      parts.push(part);
    }
    lines += `${JSON.stringify(JSON.parse(row))}\n`;
  });
  let size = 0;
  let nextLook = LOOK_EVERY;
  for await (const piece of body ?? []) {
    size += piece.length;
    if (size >= nextLook) {
      assertRoom();
      nextLook += LOOK_EVERY;
    }
    readable(() => reader.add(decoder.decode(piece, { stream: true })));
    store();
    // Other requests get their turn in between.
    await setImmediate();
  }
  return { request: readable(() => JSON.parse(reader.rest())), parts };
}

function readable<T>(read: () => T): T {
  try {
    return read();
  } catch (error) {
    // Rows are stored as they are read, and the disk may be full.
    if ((error as NodeJS.ErrnoException).syscall) throw error;
    throw refuse("INVALID_JSON", "The request is not valid JSON.");
  }
}

const PIECE = 1024 * 1024;

function* storedRows(file: number, { table, start, end }: Part): Generator<BackupRow> {
  const piece = Buffer.alloc(PIECE);
  const decoder = new TextDecoder();
  let open = "";
  for (let at = start; at < end; ) {
    const size = readSync(file, piece, 0, Math.min(PIECE, end - at), at);
    at += size;
    const lines = (open + decoder.decode(piece.subarray(0, size), { stream: true })).split("\n");
    open = lines.pop() ?? "";
    for (const line of lines) yield [table, line];
  }
}
