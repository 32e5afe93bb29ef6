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
  rows(): Generator<BackupRow>;
  discard(): void;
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
    const request = await receive(body, file, () => {
      account.assertRoom();
      if (freeBytes(account.path) < KEPT_FREE) throw refuse("STORAGE_FULL", NO_ROOM);
    });
    return { request, rows: () => storedRows(file), discard: () => closeSync(file) };
  } catch (error) {
    closeSync(file);
    throw error;
  }
}

async function receive(
  body: Request["body"],
  file: number,
  assertRoom: () => void,
): Promise<unknown> {
  const decoder = new TextDecoder("utf-8", { fatal: true });
  let lines = "";
  const reader = rowReader(DEPTH_OF_ROWS, (table, row) => {
    lines += `${JSON.stringify(table)}\t${JSON.stringify(JSON.parse(row))}\n`;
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
    appendFileSync(file, lines);
    lines = "";
    // Other requests get their turn in between.
    await setImmediate();
  }
  return readable(() => JSON.parse(reader.rest()));
}

function readable<T>(read: () => T): T {
  try {
    return read();
  } catch {
    throw refuse("INVALID_JSON", "The request is not valid JSON.");
  }
}

const PIECE = 1024 * 1024;

function* storedRows(file: number): Generator<BackupRow> {
  const piece = Buffer.alloc(PIECE);
  const decoder = new TextDecoder();
  let open = "";
  let at = 0;
  for (let size = 1; size > 0; at += size) {
    size = readSync(file, piece, 0, PIECE, at);
    const lines = (open + decoder.decode(piece.subarray(0, size), { stream: true })).split("\n");
    open = lines.pop() ?? "";
    for (const line of lines) {
      const tab = line.indexOf("\t");
      yield [JSON.parse(line.slice(0, tab)), line.slice(tab + 1)];
    }
  }
}
