/**
 * What is written stands in a journal first, and goes from there to its place in the file. SQLite does that within the write
 * that makes the journal long, and waits for the disk many times. Here a thread does it, while others are served.
 */
import { statSync } from "node:fs";
import type { DatabaseSync, StatementSync } from "node:sqlite";
import { Worker } from "node:worker_threads";
import { FLOOR, freeBytes } from "./disk.ts";

/** Pages of 4 KB that haven't been moved yet. */
const LONG = 2_000;
/** It begins anew only where nothing has come in since the thread began. Beyond this, whoever writes moves the last few. */
export const TOO_LONG = 20_000;
/** While a backup is read, nothing is moved. On a disk that is nearly full, writing then stops at this length. */
const MOST_STUCK = 4_000;
/** Bytes that its file may keep. A backup, or a look for damage, makes it much longer at times. */
const MOST_KEPT = 16 * 1024 * 1024;
/** Milliseconds for what is done in a tenth of a second. */
const PATIENCE = 5_000;

export interface Journal {
  /**
   * Call it before each write. Refuses where the journal alone would fill the disk. `endTransaction` is called before pages are
   * moved, which SQLite doesn't do within a transaction.
   */
  assertRoom(endTransaction: () => void): void;
  /** To be called after each write. It never fails: what was saved is saved. */
  grown(): void;
  /** Whether its file is longer than it may stay, as after a write for which the disk had no room. */
  isLarge(): boolean;
  /** To be called before the connection closes, which then leaves nothing but the file. */
  end(): void;
}

export function openJournal(db: DatabaseSync): Journal {
  db.exec(`PRAGMA wal_autocheckpoint = 0; PRAGMA journal_size_limit = ${MOST_KEPT}`);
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
      if (unmoved <= MOST_STUCK || freeBytes(path) >= FLOOR) return;
      endTransaction();
      look(move);
      if (unmoved <= MOST_STUCK) return;
      throw Object.assign(new Error(`${path}-wal can't be shortened.`), { code: "ENOSPC" });
    },
    grown() {
      const task = underWay.get(path);
      // Who does one thing at a time never hears from the thread.
      if (task && Atomics.load(task.state, 0) !== Stage.ended) return;
      try {
        const log = look(length);
        const isLong = unmoved >= LONG;
        if (thread === undefined && isLong) thread = startThread();
        if (thread && isLong) shorten(thread, path);
        else if (isLong || log > TOO_LONG) look(move);
      } catch (error) {
        console.error(`[service] ${path}-wal stays long:`, error);
      }
    },
    isLarge: () => (statSync(`${path}-wal`, { throwIfNoEntry: false })?.size ?? 0) > MOST_KEPT,
    end() {
      const { state } = underWay.get(path) ?? {};
      if (!state) return;
      const was = Atomics.compareExchange(state, 0, Stage.waiting, Stage.ended);
      if (was === Stage.begun) Atomics.wait(state, 0, Stage.begun, PATIENCE);
    },
  };
}

/** Resolves when nothing is moved within the file: for who has much more to write. */
export const shortened = async (path: string): Promise<void> => underWay.get(path)?.promise;

/** How far the thread is with a file. What is closed before it has begun it leaves alone. */
export const Stage = { waiting: 0, begun: 1, ended: 2 };

export interface Task {
  path: string;
  state: Int32Array;
}

const underWay = new Map<string, Task & PromiseWithResolvers<void>>();
/** Null where it can't begin, or has died: then whoever writes does it all. */
let thread: Worker | null | undefined;

function shorten(worker: Worker, path: string): void {
  const task: Task = { path, state: new Int32Array(new SharedArrayBuffer(4)) };
  underWay.get(path)?.resolve();
  underWay.set(path, { ...task, ...Promise.withResolvers() });
  // Somebody may wait for it, and for nothing else.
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
