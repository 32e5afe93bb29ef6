/** Runs what clients send in SQL outside of the service's own process, which answers everybody else meanwhile. */
import { spawn } from "node:child_process";
import { join } from "node:path";
import type { Duplex } from "node:stream";
import type { RefusalCode } from "../../../domain/errors.ts";
import { type Refusal, refuse } from "../refusal.ts";
import type { Account } from "../store/account.ts";
import { clientAccess } from "../store/tables.ts";
import { startCrew, type Worker } from "../workshop/crew.ts";
import { frame, frameReader } from "./sql-frames.ts";
import { openReply, type Reply } from "./sql-reply.ts";

export interface SqlWorkers {
  /** Answers the finished JSON as soon as it begins. The signal tells that nobody waits for it any more. */
  run(account: Account, body: Buffer, signal: AbortSignal): Promise<ReadableStream<Uint8Array>>;
  close(): Promise<void>;
}

const ENTRY = join(import.meta.dirname, "sql-worker.ts");
/** Bytes of an account that wait here: requests for a worker, and replies for desktops on slow lines. */
const MOST_WAITING = 256 * 1024 * 1024;

interface Query {
  account: string;
  path: string;
  body: Buffer;
  reply: Reply;
}

export function startSqlWorkers(): SqlWorkers {
  /** Until the reply is fetched. */
  const queries = new Set<Query>();
  let access = "";
  const crew = startCrew<Query>({
    hire: (done) => hire(access, done),
    fail: ({ reply }, refusal) => reply.fail(refusal),
    stopped: "This took too long or too much memory.",
    most: 8,
    mostForOne: 6,
    turn: 3_000,
    endedUnused: 60_000,
  });

  return {
    run(account, body, signal) {
      let size = 0;
      for (const query of queries) {
        if (query.reply.isOver) queries.delete(query);
        else if (query.account === account.id) size += query.body.length + query.reply.unfetched;
      }
      if (size > MOST_WAITING) {
        throw refuse("RATE_LIMITED", "Too many long lists are under way. Try again in a minute.");
      }
      // Opens the file, which brings it up to date or tells what is wrong with it.
      account.connection;
      access ||= JSON.stringify(clientAccess(account.tables));
      const query = { account: account.id, path: account.path, body, reply: openReply() };
      queries.add(query);
      signal.addEventListener("abort", () => {
        crew.drop(query);
        query.reply.giveUp();
      });
      crew.send(query);
      return query.reply.begun;
    },
    close: crew.close,
  };
}

function hire(access: string, done: () => void): Worker<Query> {
  const child = spawn(process.execPath, [ENTRY, access], {
    stdio: ["ignore", "inherit", "inherit", "pipe"],
    windowsHide: true,
  });
  const pipe = child.stdio[3] as Duplex;
  let reply: Reply | undefined;
  pipe.on(
    "data",
    frameReader((isLast, part) => {
      if (!isLast) return reply?.add(part);
      const failure = failureIn(part);
      if (failure) reply?.fail(failure);
      else reply?.end();
      done();
    }),
  );
  // It shows in the end of the process, too.
  pipe.on("error", () => {});
  return {
    process: child,
    begin(query) {
      reply = query.reply;
      pipe.write(Buffer.concat([frame(0, Buffer.from(query.path)), frame(0, query.body)]));
    },
    dismiss: () => pipe.end(),
  };
}

/** The last frame of a reply holds what went wrong, or null. */
function failureIn(part: Buffer): Refusal | undefined {
  const failure = JSON.parse(part.toString()) as { code: RefusalCode; message: string } | null;
  return failure ? refuse(failure.code, failure.message) : undefined;
}
