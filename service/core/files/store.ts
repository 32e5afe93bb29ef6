/**
 * Stores the files of an account, such as photos, attachments and documents, in a folder beside its database. The name of a
 * file is its id. A row holds the id in a column that its table declares (`files` in `store/tables.ts`). When no row holds it
 * any more, the file is deleted.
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
import { noteFile } from "../store/files-size.ts";
import { type Db, readerOf } from "../store/sqlite.ts";
import type { Tables } from "../store/tables.ts";
import { writeWhenFree } from "../store/wait-until-free.ts";
import { streamOf } from "../stream.ts";

/** The folder's name is that of the database with this ending. */
export const FILES_END = "-files";
const ID = /^[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}$/;
/** Younger files are kept without a row, because that may not be stored yet. */
const NEW_FOR_MS = HOUR_MS;

/** Stores a file together with the row that holds its id. If one fails, neither is stored. */
export async function storeFile<T>(
  account: Account,
  content: Uint8Array,
  store: (tx: Tx, file: string) => T,
): Promise<T> {
  const file = await saveFile(account, content);
  try {
    return await writeWhenFree(account, (tx) => store(tx, file));
  } catch (error) {
    deleteUnusedFiles(account, [file]);
    throw error;
  }
}

/**
 * Returns the file's id when it is safely on the disk. Without a row that holds the id, the file is deleted within a day.
 * `isSent` is for files that go to customers, such as invoices. They are also stored when there is no room for photos.
 */
export async function saveFile(
  account: Account,
  content: Uint8Array,
  { isSent = false } = {},
): Promise<string> {
  const id = randomUUID();
  const write = (path: string) => writeFile(path, content, { mode: 0o600, flush: true });
  await putFile(account, id, write, content.length, isSent);
  return id;
}

/** The bytes of all files that are being written. Counted, because the free space on the disk doesn't show them yet. */
let bytesInProgress = 0;

/** Writes a file under another name first, so that it never exists half-written under its own. */
export async function putFile(
  account: Account,
  id: string,
  write: (path: string) => Promise<void>,
  bytes = 0,
  isSent = false,
): Promise<void> {
  account.assertRoom(bytesInProgress + bytes, isSent);
  bytesInProgress += bytes;
  const path = pathOf(account, id);
  const draft = `${path}.${randomUUID()}`;
  try {
    mkdirSync(folderOf(account), { recursive: true, mode: 0o700 });
    await write(draft);
    noteFile(account.path, draft, "stored");
    await rename(draft, path);
  } catch (error) {
    await rm(draft, { force: true });
    throw error;
  } finally {
    bytesInProgress -= bytes;
  }
  // Makes sure that the new name is on the disk. Windows has no such call, and doesn't need it.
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

/** Returns the content as a stream, so that a large file is never in memory as a whole. */
export function fileStream(account: Account, id: string): ReadableStream<Uint8Array> {
  if (!hasFile(account, id)) {
    throw refuse("NOT_FOUND", "The content of this file is no longer there.");
  }
  return streamOf(contentOf(pathOf(account, id)));
}

/** Opens the file only when the first piece is read, because some clients never read the reply. */
async function* contentOf(path: string): AsyncGenerator<Uint8Array> {
  yield* createReadStream(path);
}

const AMONG = "IN (SELECT value FROM json_each(?))";

/**
 * Deletes the given files, except those that other rows still use. Call it after the rows were deleted. If a newer version of
 * the program has used the account, deletes nothing, because tables that this version doesn't know may use the files.
 */
export function deleteUnusedFiles(account: Account, ids: (string | null)[]): void {
  if (account.isNewer) return;
  const left = new Set(ids.filter((id) => id !== null));
  for (const id of fileIdsInRows(account, account.tables, AMONG, JSON.stringify([...left]))) {
    left.delete(id);
  }
  for (const id of left) {
    const path = pathOf(account, id);
    noteFile(account.path, path, "deleted");
    rmSync(path, { force: true });
  }
}

const BATCH_SIZE = 1_000;

/** Deletes all files that no row uses, neither in the account nor in its copies. */
export async function sweepFiles(account: Account): Promise<void> {
  const folder = folderOf(account);
  if (!existsSync(folder) || account.isNewer) return;
  const names = await readdir(folder);
  for (let at = 0; at < names.length; at += BATCH_SIZE) {
    for (const name of findUnused(account, names.slice(at, at + BATCH_SIZE))) {
      const path = join(folder, name);
      const file = statSync(path, { throwIfNoEntry: false });
      if (file && Date.now() - file.mtimeMs > NEW_FOR_MS) rmSync(path);
    }
    await setImmediate();
  }
}

/**
 * Returns the files that no row uses. Checks the copies after the account, and for each batch again. A restore makes a copy right
 * before it removes rows, so these rows are always found in one of both.
 */
function findUnused(account: Account, ids: string[]): Set<string> {
  const left = new Set(ids);
  const leaveOut = (db: Pick<Db, "all">) => {
    for (const id of fileIdsInRows(db, account.tables, AMONG, JSON.stringify([...left])))
      left.delete(id);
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

/**
 * Returns the ids in all rows, even deleted ones, because these may be restored. `condition` is SQL that follows the column's
 * name.
 */
export function* fileIdsInRows(
  db: Pick<Db, "all">,
  tables: Tables,
  condition: string,
  ...args: string[]
): Generator<string> {
  for (const [table, { files = {} }] of Object.entries(tables)) {
    for (const column of Object.keys(files)) {
      // An older copy may not have the column yet.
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
  // Checks the id, because a restored backup may contain a path here.
  if (!ID.test(id)) throw refuse("NOT_FOUND", "There is no such file.");
  return join(folderOf(account), id);
}
