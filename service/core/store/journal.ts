/**
 * SQLite first writes changes to a journal, and later moves them to the database file. By itself it does so within the write that
 * makes the journal too long, which then waits for the disk many times. Here a thread does it, so that nobody has to wait.
 */
import { statSync } from "node:fs";
import type { DatabaseSync, StatementSync } from "node:sqlite";
import { Worker } from "node:worker_threads";
import { freeBytes, MIN_FREE_BYTES } from "./disk.ts";

/** The thread starts when this many pages of 4 KB wait to be moved. */
const LONG_PAGES = 2_000;
/**
 * The journal starts again from its beginning only if nothing was written while the thread moved its pages. When it is longer
 * than this, the next write moves the last few pages itself.
 */
export const TOO_LONG_PAGES = 20_000;
/**
 * No pages can be moved while somebody reads a backup. If the disk is nearly full too, writes are refused from this length
 * on.
 */
const MAX_UNMOVED_PAGES = 4_000;
/** The journal file shrinks to this size. A backup or a check for damage can make it much longer for a while. */
const MAX_KEPT_BYTES = 16 * 1024 * 1024;
/** How long `end` waits for the thread, which usually takes a tenth of a second. */
const TIMEOUT_MS = 5_000;

export interface Journal {
  /**
   * Call it before each write. Refuses the write if the journal could fill the disk. Calls `endTransaction` before it moves
   * pages, because SQLite can't move them within a transaction.
   */
  assertRoom(endTransaction: () => void): void;
  /** Call it after each write. It never throws, because the write has succeeded already. */
  afterWrite(): void;
  /** True if the journal file is longer than it may stay, such as after a write that filled the disk. */
  isLarge(): boolean;
  /** Call it before the connection closes, so that no journal file is left beside the database. */
  end(): void;
}

export function openJournal(db: DatabaseSync): Journal {
  db.exec(`PRAGMA wal_autocheckpoint = 0; PRAGMA journal_size_limit = ${MAX_KEPT_BYTES}`);
  const path = db.location() ?? "";
  const length = db.prepare("PRAGMA wal_checkpoint(NOOP)");
  const move = db.prepare("PRAGMA wal_checkpoint(PASSIVE)");
  let unmoved = 0;
  const look = (how: StatementSync) => {
    const { log, checkpointed } = how.get() as { log: number; checkpointed: number };
    unmoved = log - checkpointed;
    return log;
  };
  return {
    assertRoom(endTransaction) {
      if (unmoved <= MAX_UNMOVED_PAGES || freeBytes(path) >= MIN_FREE_BYTES) return;
      endTransaction();
      look(move);
      if (unmoved <= MAX_UNMOVED_PAGES) return;
      throw Object.assign(new Error(`${path}-wal can't be shortened.`), { code: "ENOSPC" });
    },
    afterWrite() {
      const task = underWay.get(path);
      // `state` tells when the thread has finished. Its message comes late to a process that never returns to its event loop.
      if (task && Atomics.load(task.state, 0) !== Stage.ended) return;
      try {
        const log = look(length);
        const isLong = unmoved >= LONG_PAGES;
        if (thread === undefined && isLong) thread = startThread();
        if (thread && isLong) shorten(thread, path);
        else if (isLong || log > TOO_LONG_PAGES) look(move);
      } catch (error) {
        console.error(`[service] ${path}-wal stays long:`, error);
      }
    },
    isLarge: () => (statSync(`${path}-wal`, { throwIfNoEntry: false })?.size ?? 0) > MAX_KEPT_BYTES,
    end() {
      const { state } = underWay.get(path) ?? {};
      if (!state) return;
      const was = Atomics.compareExchange(state, 0, Stage.waiting, Stage.ended);
      if (was === Stage.begun) Atomics.wait(state, 0, Stage.begun, TIMEOUT_MS);
    },
  };
}

/** Resolves when the thread has moved the pages of this file. Bulk work waits for that between its chunks. */
export const untilShortened = async (path: string): Promise<void> => underWay.get(path)?.promise;

/** How far the thread is with a file. If the file is closed while the task still waits, the thread skips it. */
export const Stage = { waiting: 0, begun: 1, ended: 2 };

export interface Task {
  path: string;
  state: Int32Array;
}

const underWay = new Map<string, Task & PromiseWithResolvers<void>>();
/** Null if the thread can't start, or has crashed. Then each write that makes a journal too long moves the pages itself. */
let thread: Worker | null | undefined;

function shorten(worker: Worker, path: string): void {
  const task: Task = { path, state: new Int32Array(new SharedArrayBuffer(4)) };
  underWay.get(path)?.resolve();
  underWay.set(path, { ...task, ...Promise.withResolvers() });
  // Keeps the process running until the thread has answered, because somebody may be waiting in `untilShortened`.
  worker.ref();
  worker.postMessage(task);
}

function startThread(): Worker | null {
  const report = (error: unknown) => console.error("[service] The thread for journals:", error);
  try {
    const started = new Worker(new URL("./journal-thread.ts", import.meta.url));
    const end = (path: string) => {
      underWay.get(path)?.resolve();
      underWay.delete(path);
      if (underWay.size === 0) started.unref();
    };
    started.on("message", end);
    started.on("error", report);
    started.on("exit", () => {
      thread = null;
      for (const path of underWay.keys()) end(path);
    });
    return started;
  } catch (error) {
    report(error);
    return null;
  }
}
