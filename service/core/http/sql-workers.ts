/** Runs the SQL of clients in other processes, so that the service can go on answering everybody. */
import { spawn } from "node:child_process";
import { totalmem } from "node:os";
import { join } from "node:path";
import type { Duplex } from "node:stream";
import type { RefusalCode } from "../../../domain/errors.ts";
import { type Refusal, refuse } from "../refusal.ts";
import type { Account } from "../store/account.ts";
import { clientAccess } from "../store/tables.ts";
import { MAX_MEGABYTES } from "../store/watchdog.ts";
import { startPool, type Worker } from "../workers/pool.ts";
import { frame, frameReader } from "./sql-frames.ts";
import { openReply, type Reply } from "./sql-reply.ts";
import { tooManyLists, waitingBytes } from "./waiting-bytes.ts";

export interface SqlWorkers {
  /** Returns the JSON as a stream as soon as it begins. Abort the signal when nobody waits for it any more. */
  run(account: Account, body: Buffer, signal: AbortSignal): Promise<ReadableStream<Uint8Array>>;
  close(): Promise<void>;
}

const ENTRY = join(import.meta.dirname, "sql-worker.ts");
const MEGABYTE = 1024 * 1024;
/** One account can have the longest possible list and some others waiting. */
const MAX_WAITING_BYTES = {
  perAccount: 320 * MEGABYTE,
  total: Math.min(1024 * MEGABYTE, totalmem() / 8),
};
/** All workers together use at most two thirds of the machine's memory. */
const WORKERS_THAT_FIT = Math.floor((totalmem() * 2) / 3 / MEGABYTE / MAX_MEGABYTES);
const MAX_WORKERS = Math.max(2, Math.min(8, WORKERS_THAT_FIT));

interface Query {
  account: string;
  path: string;
  maxPages: number;
  body: Buffer;
  reply: Reply;
}

export function startSqlWorkers(): SqlWorkers {
  /** Queries whose replies are not fully fetched. */
  const waiting = waitingBytes<Query>(MAX_WAITING_BYTES);
  let access = "";
  const pool = startPool<Query>({
    startWorker: (done) => startWorker(access, endLargest, done),
    fail: ({ reply }, refusal) => reply.fail(refusal),
    stoppedMessage: "This took too long or too much memory.",
    maxWorkers: MAX_WORKERS,
    maxPerAccount: Math.floor(MAX_WORKERS * 0.75),
    guaranteedMs: 3_000,
    idleMs: 60_000,
  });

  function endLargest(): void {
    for (const query of waiting.removeLargest()) {
      query.reply.fail(tooManyLists());
      pool.drop(query);
    }
  }

  return {
    run(account, body, signal) {
      // Opens the file, which updates it or throws if it is damaged.
      account.connection;
      access ||= JSON.stringify(clientAccess(account.tables));
      const { id, path, maxPages } = account;
      const query = { account: id, path, maxPages, body, reply: openReply() };
      waiting.add(query);
      signal.addEventListener("abort", () => {
        pool.drop(query);
        query.reply.giveUp();
      });
      pool.send(query);
      return query.reply.begun;
    },
    close: pool.close,
  };
}

function startWorker(access: string, onMuch: () => void, done: () => void): Worker<Query> {
  const child = spawn(process.execPath, [ENTRY, access], {
    stdio: ["ignore", "inherit", "inherit", "pipe"],
    windowsHide: true,
  });
  const pipe = child.stdio[3] as Duplex;
  let reply: Reply | undefined;
  pipe.on(
    "data",
    frameReader((isLast, part) => {
      if (!isLast) {
        reply?.add(part);
        // Most clients fetch as fast as the data comes, so check the limits only if much is waiting.
        if (reply && reply.unfetched > MEGABYTE) onMuch();
        return;
      }
      const failure = failureIn(part);
      if (failure) reply?.fail(failure);
      else reply?.end();
      done();
    }),
  );
  // The "close" event of the process reports failures, so ignore them here.
  pipe.on("error", () => {});
  return {
    process: child,
    begin(query) {
      reply = query.reply;
      const parts = [Buffer.from(query.path), Buffer.from(`${query.maxPages}`), query.body];
      pipe.write(Buffer.concat(parts.map((part) => frame(0, part))));
    },
    dismiss: () => pipe.end(),
  };
}

function failureIn(part: Buffer): Refusal | undefined {
  const failure = JSON.parse(part.toString()) as { code: RefusalCode; message: string } | null;
  return failure ? refuse(failure.code, failure.message) : undefined;
}
