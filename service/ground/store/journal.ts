/**
 * What is written stands in a journal first, and goes from there to its place in the file. SQLite does that within the write
 * that makes the journal long, and waits for the disk many times. Here a thread does it, while others are served.
 */
import type { DatabaseSync } from "node:sqlite";
import { Worker } from "node:worker_threads";

/** Pages of 4 KB that haven't been moved yet. */
const LONG = 1_000;
/** It begins anew only where nothing has come in since the thread began. Beyond this, whoever writes moves the last few. */
const TOO_LONG = 20_000;
const FEW = 2_000;
/** Bytes that its file may keep. A backup, or a look for damage, makes it much longer at times. */
const MOST_KEPT = 16 * 1024 * 1024;
/** Milliseconds for what is done in a tenth of a second. */
const PATIENCE = 5_000;

export interface Journal {
  /** To be called after each write. */
  grown(): void;
  /** To be called before the connection closes, which then leaves nothing but the file. */
  end(): void;
}

export function openJournal(db: DatabaseSync): Journal {
  db.exec(`PRAGMA wal_autocheckpoint = 0; PRAGMA journal_size_limit = ${MOST_KEPT}`);
  const path = db.location() ?? "";
  const length = db.prepare("PRAGMA wal_checkpoint(NOOP)");
  return {
    grown() {
      const { log, checkpointed } = length.get() as { log: number; checkpointed: number };
      const left = log - checkpointed;
      if (underWay.has(path) || (left < LONG && log < TOO_LONG)) return;
      if (log > TOO_LONG && left < FEW) db.exec("PRAGMA wal_checkpoint(PASSIVE)");
      else shorten(path);
    },
    end() {
      const until = performance.now() + PATIENCE;
      while (underWay.has(path) && waiting[0] && performance.now() < until) {
        Atomics.wait(waiting, 0, waiting[0], PATIENCE);
      }
    },
  };
}

/** Resolves when nothing is moved within the file: for who has much more to write. */
export const shortened = async (path: string): Promise<void> => underWay.get(path)?.promise;

const underWay = new Map<string, PromiseWithResolvers<void>>();
/** How many the thread has still to see to. */
const waiting = new Int32Array(new SharedArrayBuffer(4));
let thread: Worker | undefined;

function shorten(path: string): void {
  underWay.set(path, Promise.withResolvers());
  Atomics.add(waiting, 0, 1);
  thread ??= startThread();
  // Somebody may wait for it, and for nothing else.
  thread.ref();
  thread.postMessage(path);
}

function startThread(): Worker {
  const started = new Worker(new URL("./journal-thread.ts", import.meta.url), {
    workerData: waiting,
  });
  const end = (path: string) => {
    underWay.get(path)?.resolve();
    underWay.delete(path);
    if (underWay.size === 0) started.unref();
  };
  started.on("message", end);
  started.on("error", (error) => console.error("[service] The thread for journals:", error));
  started.on("exit", () => {
    thread = undefined;
    waiting[0] = 0;
    for (const path of underWay.keys()) end(path);
  });
  return started;
}
