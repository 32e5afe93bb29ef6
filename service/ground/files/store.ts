/**
 * The files of an account: photos, attachments, documents. Each lies under an id of its own in a folder beside the
 * account's database. A row names it in a column that its table declares, and it goes when no row names it any more:
 *
 *   await storeFile(account, bytes, (tx, photo) => insert(tx, "visits", { photo, size_bytes: bytes.length }));
 */

import { randomUUID } from "node:crypto";
import { createReadStream, existsSync, mkdirSync, rmSync, statSync } from "node:fs";
import { open, readdir, rename, rm, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { DatabaseSync } from "node:sqlite";
import { setImmediate } from "node:timers/promises";
import { HOUR_MS } from "../../../domain/durations.ts";
import { refuse } from "../refusal.ts";
import type { Account, Tx } from "../store/account.ts";
import { copiesOf } from "../store/copies.ts";
import { noteFile } from "../store/sizes.ts";
import { type Db, readerOf } from "../store/sqlite.ts";
import type { Tables } from "../store/tables.ts";
import { writeWhenFree } from "../store/wait-until-free.ts";
import { streamOf } from "../stream.ts";

/** What the name of the folder ends in, behind that of the account's database. */
export const FILES_END = "-files";
const ID = /^[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}$/;
/** Longer than anything takes from saving a file to storing the row that names it. */
const NEW = HOUR_MS;

/** Saves a file together with the row that names it, or neither. */
export async function storeFile<T>(
  account: Account,
  content: Uint8Array,
  store: (tx: Tx, file: string) => T,
): Promise<T> {
  const file = await saveFile(account, content);
  try {
    return await writeWhenFree(account, (tx) => store(tx, file));
  } catch (error) {
    dropFiles(account, [file]);
    throw error;
  }
}

/** Answers its id once it is safely on the disk. Without a row that names it, it is gone after a day. */
export async function saveFile(account: Account, content: Uint8Array): Promise<string> {
  const id = randomUUID();
  const write = (path: string) => writeFile(path, content, { mode: 0o600, flush: true });
  await place(account, id, write, content.length);
  return id;
}

/** Bytes of all files that are being written. Each would else find the room that the others are about to take. */
let beingWritten = 0;

/** Puts a file that is written elsewhere first into its place, whole or not at all. */
export async function place(
  account: Account,
  id: string,
  write: (path: string) => Promise<void>,
  bytes = 0,
): Promise<void> {
  account.assertRoom(beingWritten + bytes);
  beingWritten += bytes;
  const path = pathOf(account, id);
  const draft = `${path}.${randomUUID()}`;
  try {
    mkdirSync(folderOf(account), { recursive: true, mode: 0o700 });
    await write(draft);
    noteFile(account.path, draft);
    await rename(draft, path);
  } catch (error) {
    await rm(draft, { force: true });
    throw error;
  } finally {
    beingWritten -= bytes;
  }
  // Windows can't, and need not.
  if (process.platform === "win32") return;
  const folder = await open(folderOf(account));
  await folder.sync().finally(() => folder.close());
}

export function hasFile(account: Account, id: string): boolean {
  return ID.test(id) && existsSync(pathOf(account, id));
}

export async function readFile(account: Account, id: string): Promise<Uint8Array> {
  return new Response(fileStream(account, id)).bytes();
}

/** Its content, read while it is sent. */
export function fileStream(account: Account, id: string): ReadableStream<Uint8Array> {
  if (!hasFile(account, id)) {
    throw refuse("NOT_FOUND", "The content of this file is no longer there.");
  }
  return streamOf(contentOf(pathOf(account, id)));
}

/** Opens the file for its first piece only: not everybody who asks for it fetches it. */
async function* contentOf(path: string): AsyncGenerator<Uint8Array> {
  yield* createReadStream(path);
}

const AMONG = "IN (SELECT value FROM json_each(?))";

/**
 * Deletes those of the files that no row names any more. To be called after the rows went. Where a newer version of the
 * program was at work, rows that this one doesn't know may name them, too: they all stay until that is back.
 */
export function dropFiles(account: Account, ids: (string | null)[]): void {
  if (account.isNewer) return;
  const left = new Set(ids.filter((id) => id !== null));
  for (const id of fileIds(account, account.tables, AMONG, JSON.stringify([...left]))) {
    left.delete(id);
  }
  for (const id of left) rmSync(pathOf(account, id), { force: true });
}

/** So many files are looked for among the rows before others are served. */
const AT_ONCE = 1_000;

/** Deletes whatever no row names, neither here nor in a copy of the account that is kept. */
export async function sweepFiles(account: Account): Promise<void> {
  const folder = folderOf(account);
  if (!existsSync(folder) || account.isNewer) return;
  const names = await readdir(folder);
  for (let at = 0; at < names.length; at += AT_ONCE) {
    for (const name of unnamed(account, names.slice(at, at + AT_ONCE))) {
      const path = join(folder, name);
      const file = statSync(path, { throwIfNoEntry: false });
      if (file && Date.now() - file.mtimeMs > NEW) rmSync(path);
    }
    await setImmediate();
  }
}

/** Looks at the copies last, and each time: what a restore takes out of the account is in one that was made right before. */
function unnamed(account: Account, ids: string[]): Set<string> {
  const left = new Set(ids);
  const leaveOut = (db: Pick<Db, "all">) => {
    for (const id of fileIds(db, account.tables, AMONG, JSON.stringify([...left]))) left.delete(id);
  };
  leaveOut(account);
  for (const path of copiesOf(account.path)) {
    const copy = new DatabaseSync(path, { readOnly: true });
    try {
      leaveOut(readerOf(copy));
    } finally {
      copy.close();
    }
  }
  return left;
}

/** What rows name, also deleted ones, since these may be restored. The condition follows the column's name. */
export function* fileIds(
  db: Pick<Db, "all">,
  tables: Tables,
  condition: string,
  ...args: string[]
): Generator<string> {
  for (const [table, { files = {} }] of Object.entries(tables)) {
    for (const column of Object.keys(files)) {
      // A copy may be older than the column.
      const known = db.all(`SELECT 1 FROM pragma_table_info('${table}') WHERE name = '${column}'`);
      if (known.length === 0) continue;
      const rows = db.all<{ id: string }>(
        `SELECT ${column} AS id FROM ${table} WHERE ${column} ${condition}`,
        ...args,
      );
      for (const { id } of rows) yield id;
    }
  }
}

function folderOf({ path }: Account): string {
  return `${path}${FILES_END}`;
}

export function pathOf(account: Account, id: string): string {
  // Rows of a backup may hold anything.
  if (!ID.test(id)) throw refuse("NOT_FOUND", "There is no such file.");
  return join(folderOf(account), id);
}
