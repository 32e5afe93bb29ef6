/**
 * Receives a backup. It may be larger than memory, so its rows wait in a file until one transaction stores them all.
 */
import { randomUUID } from "node:crypto";
import { appendFileSync, closeSync, openSync, readSync, rmSync } from "node:fs";
import { setImmediate } from "node:timers/promises";
import { rowReader } from "../../domain/json-rows.ts";
import { refuse } from "../core/refusal.ts";
import type { Account } from "../core/store/account.ts";
import { freeBytes, KEPT_FREE_BYTES } from "../core/store/disk.ts";
import type { BackupRow } from "./backup-rows.ts";

export interface ReceivedBackup {
  /** The request without its rows. */
  request: unknown;
  rows(tables: string[]): Generator<BackupRow>;
  discard(): void;
}

/** Rows of one table that follow each other in the file, one a line. `start` and `end` count bytes. */
interface RowRange {
  table: string;
  start: number;
  end: number;
}

const NO_ROOM =
  "The disk has too little room left for this backup. Nothing was changed. Free some space and try again.";
/** {"data": {"tables": {"contacts": [… */
const DEPTH_OF_ROWS = 4;
const BYTES_BETWEEN_CHECKS = 16 * 1024 ** 2;

export async function receiveBackup(
  body: Request["body"],
  account: Account,
): Promise<ReceivedBackup> {
  const path = `${account.connection.raw.location()}-restore-${randomUUID()}`;
  const file = openSync(path, "wx+", 0o600);
  // A file without a name is deleted when it is closed, even by a crash.
  rmSync(path);
  try {
    const { request, ranges } = await receive(body, file, () => {
      account.assertRoom();
      if (freeBytes(account.path) < KEPT_FREE_BYTES) throw refuse("STORAGE_FULL", NO_ROOM);
    });
    return {
      request,
      *rows(tables) {
        const byTable = Map.groupBy(ranges, ({ table }) => table);
        for (const range of tables.flatMap((table) => byTable.get(table) ?? [])) {
          yield* storedRows(file, range);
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
): Promise<{ request: unknown; ranges: RowRange[] }> {
  const decoder = new TextDecoder("utf-8", { fatal: true });
  const ranges: RowRange[] = [];
  let range: RowRange | undefined;
  let lines = "";
  const store = () => {
    const bytes = Buffer.from(lines);
    lines = "";
    appendFileSync(file, bytes);
    if (range) range.end += bytes.length;
  };
  const reader = rowReader(DEPTH_OF_ROWS, (table, row) => {
    if (range?.table !== table) {
      store();
      const start = range?.end ?? 0;
      range = { table, start, end: start };
      ranges.push(range);
    }
    lines += `${JSON.stringify(JSON.parse(row))}\n`;
  });
  let size = 0;
  let nextCheck = BYTES_BETWEEN_CHECKS;
  for await (const piece of body ?? []) {
    size += piece.length;
    if (size >= nextCheck) {
      assertRoom();
      nextCheck += BYTES_BETWEEN_CHECKS;
    }
    parse(() => reader.add(decoder.decode(piece, { stream: true })));
    store();
    await setImmediate();
  }
  return { request: parse(() => JSON.parse(reader.rest())), ranges };
}

function parse<T>(read: () => T): T {
  try {
    return read();
  } catch (error) {
    // Storing the rows may have failed because the disk is full.
    if ((error as NodeJS.ErrnoException).syscall) throw error;
    throw refuse("INVALID_JSON", "The request is not valid JSON.");
  }
}

const READ_SIZE = 1024 * 1024;

function* storedRows(file: number, { table, start, end }: RowRange): Generator<BackupRow> {
  const piece = Buffer.alloc(READ_SIZE);
  const decoder = new TextDecoder();
  let rest = "";
  for (let at = start; at < end; ) {
    const size = readSync(file, piece, 0, Math.min(READ_SIZE, end - at), at);
    at += size;
    const lines = (rest + decoder.decode(piece.subarray(0, size), { stream: true })).split("\n");
    rest = lines.pop() ?? "";
    for (const line of lines) yield [table, line];
  }
}
