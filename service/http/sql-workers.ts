/**
 * Runs what clients send in SQL outside of the service's own process, which answers everybody else meanwhile. SQLite
 * can't be told to stop, so a worker is a process: it can be ended without taking anyone along.
 */
import { type ChildProcess, spawn } from "node:child_process";
import { setPriority } from "node:os";
import { join } from "node:path";
import type { Duplex } from "node:stream";
import type { RefusalCode } from "../../domain/errors.ts";
import { type Refusal, refuse } from "../refusal.ts";
import type { Account } from "../store/account.ts";
import { clientAccess } from "../store/tables.ts";
import { frame, frameReader } from "./sql-frames.ts";
import { openReply, type Reply } from "./sql-reply.ts";

export interface SqlWorkers {
  /** Answers the finished JSON as soon as it begins. */
  run(account: Account, body: Buffer, signal: AbortSignal): Promise<ReadableStream<Uint8Array>>;
  close(): void;
}

const ENTRY = join(import.meta.dirname, "sql-worker.ts");
const MOST_WORKERS = 8;
/** So many may work for one account, so that there are some for the others. */
const MOST_FOR_ONE = 3;
const ENDED_UNUSED = 60_000;
/** Bytes of an account that wait here: requests for a worker, and replies for desktops on slow lines. */
const MOST_WAITING = 256 * 1024 * 1024;

interface Job {
  account: string;
  path: string;
  body: Buffer;
  reply: Reply;
  /** Tells when nobody waits for the reply any more. */
  signal: AbortSignal;
}

interface Worker {
  process: ChildProcess;
  pipe: Duplex;
  job?: Job;
  /** Whose pages it has in memory. */
  lastAccount?: string;
  timer?: NodeJS.Timeout;
}

export function startSqlWorkers(): SqlWorkers {
  const workers = new Set<Worker>();
  const waiting = new Set<Job>();
  /** Until the reply is fetched. */
  const jobs = new Set<Job>();
  let access = "";

  function next(): void {
    for (const job of waiting) {
      if (job.signal.aborted) {
        waiting.delete(job);
        job.reply.fail(refuse("INVALID_BODY", "The request broke off."));
      }
      const busy = [...workers].filter(({ job }) => job);
      if (busy.length === MOST_WORKERS) return;
      const own = busy.filter((worker) => worker.job?.account === job.account);
      if (own.length === MOST_FOR_ONE || !waiting.delete(job)) continue;
      const free = [...workers].filter(({ job }) => !job);
      begin(free.find(({ lastAccount }) => lastAccount === job.account) ?? free[0] ?? start(), job);
    }
  }

  function begin(worker: Worker, job: Job): void {
    clearTimeout(worker.timer);
    worker.job = job;
    worker.lastAccount = job.account;
    worker.pipe.write(Buffer.concat([frame(0, Buffer.from(job.path)), frame(0, job.body)]));
  }

  function start(): Worker {
    const child = spawn(process.execPath, [ENTRY, access], {
      stdio: ["ignore", "inherit", "inherit", "pipe"],
      windowsHide: true,
    });
    const pipe = child.stdio[3] as Duplex;
    const worker: Worker = { process: child, pipe };
    workers.add(worker);
    pipe.on(
      "data",
      frameReader((isLast, part) => {
        if (isLast) finish(worker, failureIn(part));
        else worker.job?.reply.add(part);
      }),
    );
    // Both show in its end, too.
    pipe.on("error", () => {});
    child.on("error", (error) => console.error("[service]", error));
    child.on("close", () => {
      workers.delete(worker);
      finish(worker, refuse("SQL_REFUSED", "This took too long or too much memory."));
    });
    // What the service does itself, such as saving, goes first.
    if (child.pid) setPriority(child.pid, 5);
    return worker;
  }

  function finish(worker: Worker, failure: Refusal | undefined): void {
    const { job } = worker;
    worker.job = undefined;
    clearTimeout(worker.timer);
    worker.timer = setTimeout(() => {
      workers.delete(worker);
      worker.pipe.end();
    }, ENDED_UNUSED).unref();
    if (failure) job?.reply.fail(failure);
    else job?.reply.end();
    next();
  }

  return {
    run(account, body, signal) {
      let size = 0;
      for (const job of jobs) {
        if (job.reply.isOver) jobs.delete(job);
        else if (job.account === account.id) size += job.body.length + job.reply.unfetched;
      }
      if (size > MOST_WAITING) {
        throw refuse("RATE_LIMITED", "Too many long lists are under way. Try again in a minute.");
      }
      // Opens the file, which brings it up to date or tells what is wrong with it.
      account.connection;
      access ||= JSON.stringify(clientAccess(account.tables));
      const job = { account: account.id, path: account.path, body, reply: openReply(), signal };
      jobs.add(job);
      waiting.add(job);
      next();
      return job.reply.begun;
    },
    close() {
      waiting.clear();
      for (const { process, timer } of workers) {
        clearTimeout(timer);
        process.kill("SIGKILL");
      }
    },
  };
}

/** The last frame of a reply holds what went wrong, or null. */
function failureIn(part: Buffer): Refusal | undefined {
  const failure = JSON.parse(part.toString()) as { code: RefusalCode; message: string } | null;
  return failure ? refuse(failure.code, failure.message) : undefined;
}
