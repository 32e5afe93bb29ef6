/**
 * The program of a worker of `sql-workers.ts`. It handles one request at a time, and blocks while it waits. It ends
 * with the service that started it, or is killed by its watchdog.
 */
import { readSync, statSync, writeSync } from "node:fs";
import { guardSql, type SqlProxy, type TableAccess } from "../store/guard.ts";
import { type Connection, openSqlite } from "../store/sqlite.ts";
import { startWatchdog } from "../store/watchdog.ts";
import { refusalFor } from "./failure.ts";
import { frame } from "./sql-frames.ts";
import { answerSql } from "./sql-request.ts";

interface OpenFile {
  connection: Connection;
  proxy: SqlProxy;
  /** A new inode means that the file was replaced. */
  inode: number;
  close(): void;
}

/** A pipe of its own, because Node makes the standard ones non-blocking. */
const PIPE = 3;
const MAX_OPEN_FILES = 4;
const access = JSON.parse(process.argv[2] ?? "{}") as TableAccess;
const files = new Map<string, OpenFile>();

startWatchdog();
for (;;) {
  const path = readFrame()?.toString();
  const maxPages = readFrame()?.toString();
  const body = readFrame();
  if (path === undefined || maxPages === undefined || body === undefined) break;
  write(frame(1, Buffer.from(JSON.stringify(answer(path, maxPages, body)))));
}
process.exit();

/** Writes the result. Returns the error, or null. */
function answer(path: string, maxPages: string, body: Buffer): object | null {
  try {
    const { connection, proxy } = fileAt(path);
    connection.raw.exec(`PRAGMA max_page_count = ${maxPages}`);
    for (const piece of answerSql(proxy, body)) write(frame(0, piece));
    return null;
  } catch (error) {
    const { code, message } = refusalFor(error);
    return { code, message };
  }
}

function fileAt(path: string): OpenFile {
  const inode = statSync(path).ino;
  let file = files.get(path);
  files.delete(path);
  if (file?.inode !== inode) {
    file?.close();
    file = openFile(path, inode);
  }
  files.set(path, file);
  for (const [other, { close }] of files) {
    if (files.size <= MAX_OPEN_FILES) break;
    files.delete(other);
    close();
  }
  return file;
}

function openFile(path: string, inode: number): OpenFile {
  const connection = openSqlite(path, { patience: 5_000 });
  const proxy = guardSql(path, connection, access);
  const close = () => {
    proxy.close();
    connection.close();
  };
  return { connection, proxy, inode, close };
}

function readFrame(): Buffer | undefined {
  const head = read(5);
  return head && read(head.readUInt32LE(1));
}

function read(length: number): Buffer | undefined {
  const bytes = Buffer.alloc(length);
  for (let done = 0; done < length; ) {
    const count = readSync(PIPE, bytes, done, length - done, null);
    if (count === 0) return undefined;
    done += count;
  }
  return bytes;
}

function write(bytes: Uint8Array): void {
  try {
    for (let done = 0; done < bytes.length; ) done += writeSync(PIPE, bytes, done);
  } catch {
    process.exit();
  }
}
