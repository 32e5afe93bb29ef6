/**
 * Passes heavy requests, such as imports, exports and backups, to other processes of this service, so that this
 * process can go on answering everybody.
 */
import { spawn } from "node:child_process";
import { randomUUID } from "node:crypto";
import { once } from "node:events";
import { existsSync, statSync } from "node:fs";
import { request as ask, type IncomingMessage } from "node:http";
import { join } from "node:path";
import { Readable } from "node:stream";
import { pipeline } from "node:stream/promises";
import { refuse } from "../refusal.ts";
import type { Service } from "../service.ts";
import type { Account, Clock } from "../store/account.ts";
import { whileAtWork } from "../store/wait-until-free.ts";
import { limitPerAccount } from "../workers/limit-per-account.ts";
import { startPool, type Worker } from "../workers/pool.ts";
import { peekBody, storeBody } from "./store-body.ts";

export interface Helpers {
  /** Returns the reply, or the request itself if it is so small that this process handles it faster. */
  pass(account: Account, request: Request): Promise<Response | Request>;
  close(): Promise<void>;
}

interface Task {
  account: string;
  request: Request;
  body: ReadableStream | null;
  resolve(reply: Response): void;
  reject(error: unknown): void;
}

const SOURCE = join(import.meta.dirname, "../../index.ts");
/** The built service, if this process runs it. It starts four times as fast as the sources. */
const BUILT = process.argv[1]?.endsWith("service.mjs") ? process.argv[1] : "";
const HEAVY = /^POST \/import\/|^\w+ \/(export|backup)\/|^GET \/invoices\/reports\/.*format=csv/;
/** Arguments that start the service's program as a helper. */
export const AS_HELPER = "as-helper";
export const OWN_COMPUTER = "own-computer";
/** The key by which a helper recognizes its service, since other programs on this computer can find its port. */
export const HELPER_KEY = { variable: "HALVERY_HELPER_KEY", header: "x-halvery-helper" };
const STOPPED = "This was stopped halfway. Nothing was saved. Try again.";
/** Each of these requests may have a temporary file. */
const MAX_REQUESTS_PER_ACCOUNT = 4;
const KILOBYTE = 1024;
/** An import takes as long as its rows need, everything else depends on the size of the account. */
const MAX_BYTES_HERE = { request: 16 * KILOBYTE, account: 16 * KILOBYTE ** 2 };
const IMPORT = /^POST \/import\//;
/** Replies are buffered up to this size, so that a slow client doesn't keep the helper busy. */
const MAX_BUFFERED_BYTES = 32 * 1024 * 1024;

export const isHeavy = (request: Request): boolean => HEAVY.test(lineOf(request));

function lineOf({ method, url }: Request): string {
  const { pathname, search } = new URL(url);
  return `${method} ${pathname}${search}`;
}

export function startHelpers({
  dataDir,
  ownComputer,
  now,
}: Pick<Service, "dataDir" | "ownComputer" | "now">): Helpers {
  const limited = limitPerAccount(
    MAX_REQUESTS_PER_ACCOUNT,
    "Other imports, exports or backups of yours are still under way.",
  );
  const pool = startPool<Task>({
    startWorker: (done) =>
      startHelper([AS_HELPER, dataDir, ownComputer ? OWN_COMPUTER : ""], now, done),
    fail: ({ reject }, refusal) => reject(refusal),
    stoppedMessage: STOPPED,
    maxWorkers: 8,
    // Both write to the same file, one after the other. A third one would only wait.
    maxPerAccount: 2,
    guaranteedMs: 60_000,
    idleMs: 30_000,
  });

  return {
    pass: ({ id: account, path }, request) =>
      limited(account, async () => {
        const start = request.body && (await peekBody(request.body, MAX_BYTES_HERE.request));
        const { size = 0 } = statSync(path, { throwIfNoEntry: false }) ?? {};
        const isShort = (start?.bytes ?? 0) <= MAX_BYTES_HERE.request;
        if (isShort && (size <= MAX_BYTES_HERE.account || IMPORT.test(lineOf(request)))) {
          return start ? new Request(request, { body: start.body, duplex: "half" }) : request;
        }
        // On a shared service, receive the body first, so that a slow sender doesn't keep a helper busy.
        const body = start && (ownComputer ? start.body : await storeBody(start.body, dataDir));
        const { promise, resolve, reject } = Promise.withResolvers<Response>();
        const task = { account, request, body, resolve, reject };
        const leave = () => {
          pool.drop(task);
          reject(refuse("STOPPED", STOPPED));
        };
        request.signal.addEventListener("abort", leave);
        if (request.signal.aborted) leave();
        else pool.send(task);
        // Without this, an unread body would stay open.
        return whileAtWork(account, promise).catch(async (refusal) => {
          if (!body?.locked) await body?.cancel();
          throw refusal;
        });
      }),
    close: pool.close,
  };
}

function startHelper(args: string[], now: Clock, done: () => void): Worker<Task> {
  const key = randomUUID();
  // The built file may be gone after an update.
  const child = spawn(process.execPath, [existsSync(BUILT) ? BUILT : SOURCE, ...args], {
    env: { ...process.env, [HELPER_KEY.variable]: key },
    // The helper ends when its standard input closes.
    stdio: ["pipe", "pipe", "inherit"],
    windowsHide: true,
  });
  const address = once(child.stdout, "data").then(([port]) => `http://127.0.0.1:${port}`);

  async function carryOut({ request, body, resolve }: Task): Promise<void> {
    const { pathname, search } = new URL(request.url);
    // `fetch` would give up after five minutes without a reply, but restoring a large backup takes longer.
    const outgoing = ask((await address) + pathname + search, {
      method: request.method,
      headers: {
        ...pickHeaders(request.headers, ["authorization", "content-type", "user-agent"]),
        [HELPER_KEY.header]: key,
        date: now().toISOString(),
      },
    });
    const replied = once(outgoing, "response") as Promise<[IncomingMessage]>;
    // `replied` reports errors before the reply. A helper that refuses a body may reply before the body ends.
    outgoing.on("error", () => {});
    pipeline(body ?? [], outgoing).catch(() => {});
    const [reply] = await replied;
    // The client has left. An unread reply would keep megabytes in memory.
    if (request.signal.aborted) return void reply.destroy();
    const replyHeaders = new Headers(reply.headers as Record<string, string>);
    const headers = pickHeaders(replyHeaders, ["content-type", "connection"]);
    const { stream, taken } = bufferReply(Readable.toWeb(reply) as Bytes);
    resolve(new Response(stream, { status: reply.statusCode, headers }));
    await taken;
  }

  return {
    process: child,
    begin: (task) =>
      // The "close" event of the process reports other failures.
      void carryOut(task).then(done, () => child.kill("SIGKILL")),
    dismiss: () => child.stdin.end(),
  };
}

type Piece = Uint8Array<ArrayBuffer>;
type Bytes = ReadableStream<Piece>;

/** Buffers a reply. `taken` resolves when the helper has sent all of it, or when nobody wants the rest. */
function bufferReply(body: Bytes): { stream: Bytes; taken: Promise<void> } {
  const { promise: taken, resolve } = Promise.withResolvers<void>();
  const ends = { flush: () => resolve(), cancel: () => resolve() };
  const room = { highWaterMark: MAX_BUFFERED_BYTES, size: (piece: Uint8Array) => piece.length };
  const buffer = new TransformStream<Piece, Piece>(ends, undefined, room);
  return { stream: body.pipeThrough(buffer), taken };
}

function pickHeaders(headers: Headers, names: string[]): Record<string, string> {
  return Object.fromEntries(
    names.flatMap((name) => {
      const value = headers.get(name);
      return value === null ? [] : [[name, value]];
    }),
  );
}
