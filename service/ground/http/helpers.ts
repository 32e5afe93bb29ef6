/**
 * Imports, exports and backups work on a whole account at once, some for many seconds. They are passed on to other processes
 * of the same service, and this one goes on answering everybody.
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
import { limitPerAccount } from "../workers/at-most.ts";
import { startPool, type Worker } from "../workers/pool.ts";
import { peekBody, storeBody } from "./received.ts";

export interface Helpers {
  /** Gives back what is so little that it is done sooner than a process starts. */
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
/** The service in one file, if this process runs it: it starts four times as fast. */
const BUILT = process.argv[1]?.endsWith("service.mjs") ? process.argv[1] : "";
const HEAVY = /^\w+ \/(import|export|backup)\/|^GET \/invoices\/reports\/.*format=csv/;
/** What tells the service's program that it is a helper, and where. */
export const AS_HELPER = "as-helper";
export const OWN_COMPUTER = "own-computer";
/** By it a helper tells its service from whoever else on this computer finds its port. */
export const HELPER_KEY = { variable: "HALVERY_HELPER_KEY", header: "x-halvery-helper" };
const STOPPED = "This was stopped halfway. Nothing was saved. Try again.";
/** Of one account, each with a file of its own. */
const MAX_REQUESTS_PER_ACCOUNT = 4;
const KILOBYTE = 1024;
/** Bytes. An import is as long as its rows, and everything else as the account. */
const MAX_BYTES_HERE = { request: 16 * KILOBYTE, account: 16 * KILOBYTE ** 2 };
const IMPORT = /^POST \/import\//;
/** Bytes of a reply that wait here for who fetches slowly, so that others get the process sooner. */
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
  const crew = startPool<Task>({
    startWorker: (done) =>
      startHelper([AS_HELPER, dataDir, ownComputer ? OWN_COMPUTER : ""], now, done),
    fail: ({ reject }, refusal) => reject(refusal),
    stoppedMessage: STOPPED,
    maxWorkers: 8,
    // They write in the same file by turns. A third would only wait there.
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
        // Where strangers send, none of them may keep a process waiting.
        const body = start && (ownComputer ? start.body : await storeBody(start.body, dataDir));
        const { promise, resolve, reject } = Promise.withResolvers<Response>();
        const task = { account, request, body, resolve, reject };
        const leave = () => {
          crew.drop(task);
          reject(refuse("STOPPED", STOPPED));
        };
        request.signal.addEventListener("abort", leave);
        if (request.signal.aborted) leave();
        else crew.send(task);
        // What nobody has begun to read stays open else.
        return whileAtWork(account, promise).catch(async (refusal) => {
          if (!body?.locked) await body?.cancel();
          throw refusal;
        });
      }),
    close: crew.close,
  };
}

function startHelper(args: string[], now: Clock, done: () => void): Worker<Task> {
  const key = randomUUID();
  // It may be gone after an update.
  const child = spawn(process.execPath, [existsSync(BUILT) ? BUILT : SOURCE, ...args], {
    env: { ...process.env, [HELPER_KEY.variable]: key },
    // It ends when its standard input closes.
    stdio: ["pipe", "pipe", "inherit"],
    windowsHide: true,
  });
  const address = once(child.stdout, "data").then(([port]) => `http://127.0.0.1:${port}`);

  async function carryOut({ request, body, resolve }: Task): Promise<void> {
    const { pathname, search } = new URL(request.url);
    // `fetch` would give up after five minutes without an answer, which a large backup takes to restore.
    const asked = ask((await address) + pathname + search, {
      method: request.method,
      headers: {
        ...pickHeaders(request.headers, ["authorization", "content-type", "user-agent"]),
        [HELPER_KEY.header]: key,
        // Tests move their clock.
        date: now().toISOString(),
      },
    });
    const answered = once(asked, "response") as Promise<[IncomingMessage]>;
    // What goes wrong before there is an answer shows there. Whoever refuses a body may answer before its end.
    asked.on("error", () => {});
    pipeline(body ?? [], asked).catch(() => {});
    const [reply] = await answered;
    // Whoever asked has left. The connection would keep what nobody reads, megabytes each time.
    if (request.signal.aborted) return void reply.destroy();
    const given = new Headers(reply.headers as Record<string, string>);
    const headers = pickHeaders(given, ["content-type", "connection"]);
    const { stream, taken } = bufferReply(Readable.toWeb(reply) as Bytes);
    resolve(new Response(stream, { status: reply.statusCode, headers }));
    await taken;
  }

  return {
    process: child,
    begin: (task) =>
      // What else goes wrong with it shows in its end.
      void carryOut(task).then(done, () => child.kill("SIGKILL")),
    dismiss: () => child.stdin.end(),
  };
}

type Piece = Uint8Array<ArrayBuffer>;
type Bytes = ReadableStream<Piece>;

/** `taken` resolves when all of it has left the process that it comes from, or nobody wants the rest. */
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
