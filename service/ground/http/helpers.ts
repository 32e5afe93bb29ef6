/**
 * Imports, exports and backups work on a whole account at once, some for many seconds, and what half of the contacts have
 * takes its time to delete. On a shared service they are passed on to other processes of the same service, and this one
 * goes on answering everybody.
 */
import { spawn } from "node:child_process";
import { once } from "node:events";
import { join } from "node:path";
import { refuse } from "../refusal.ts";
import { atMost } from "../workshop/at-most.ts";
import { startCrew, type Worker } from "../workshop/crew.ts";
import { received } from "./received.ts";

export interface Helpers {
  pass(account: string, request: Request): Promise<Response>;
  close(): Promise<void>;
}

interface Task {
  account: string;
  request: Request;
  body: ReadableStream | null;
  resolve(reply: Response): void;
  reject(error: unknown): void;
}

const ENTRY = join(import.meta.dirname, "../../helper.ts");
const HEAVY =
  /^\w+ \/(import|export|backup)\/|^DELETE \/(tags|contact-statuses|custom-fields|workflows)\//;
const STOPPED = "This was stopped halfway. Nothing was saved. Try again.";
/** Of one account, each with a file of its own. */
const MOST_REQUESTS = 4;
/** Bytes of a reply that wait here for who fetches slowly, so that others get the process sooner. */
const FETCHED_AHEAD = 32 * 1024 * 1024;

export function isHeavy({ method, url }: Request): boolean {
  return HEAVY.test(`${method} ${new URL(url).pathname}`);
}

export function startHelpers(dataDir: string): Helpers {
  const limited = atMost(
    MOST_REQUESTS,
    "Other imports, exports or backups of yours are still under way.",
  );
  const crew = startCrew<Task>({
    hire: (done) => hire(dataDir, done),
    fail: ({ reject }, refusal) => reject(refusal),
    stopped: STOPPED,
    most: 8,
    // They write in the same file by turns. A third would only wait there.
    mostForOne: 2,
    turn: 60_000,
    endedUnused: 30_000,
  });

  return {
    pass: (account, request) =>
      limited(account, async () => {
        const body = request.body && (await received(request.body, dataDir));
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
        return promise.catch(async (refusal) => {
          if (!body?.locked) await body?.cancel();
          throw refusal;
        });
      }),
    close: crew.close,
  };
}

function hire(dataDir: string, done: () => void): Worker<Task> {
  const child = spawn(process.execPath, [ENTRY, dataDir], {
    // It ends when its standard input closes.
    stdio: ["pipe", "pipe", "inherit"],
    windowsHide: true,
  });
  const address = once(child.stdout, "data").then(([port]) => `http://127.0.0.1:${port}`);

  async function carryOut({ request, body, resolve }: Task): Promise<void> {
    const { pathname, search } = new URL(request.url);
    const reply = await fetch((await address) + pathname + search, {
      method: request.method,
      headers: named(request.headers, ["authorization", "content-type", "user-agent"]),
      body,
      duplex: "half",
    });
    // Whoever asked has left. The connection would keep what nobody reads, megabytes each time.
    if (request.signal.aborted) return reply.body?.cancel();
    const headers = named(reply.headers, ["content-type", "connection"]);
    const { stream, taken } = ahead(reply.body);
    resolve(new Response(stream, { status: reply.status, headers }));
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
function ahead(body: Bytes | null): { stream: Bytes | undefined; taken: Promise<void> } {
  const { promise: taken, resolve } = Promise.withResolvers<void>();
  if (!body) resolve();
  const ends = { flush: () => resolve(), cancel: () => resolve() };
  const room = { highWaterMark: FETCHED_AHEAD, size: (piece: Uint8Array) => piece.length };
  const buffer = new TransformStream<Piece, Piece>(ends, undefined, room);
  return { stream: body?.pipeThrough(buffer), taken };
}

function named(headers: Headers, names: string[]): Record<string, string> {
  return Object.fromEntries(
    names.flatMap((name) => {
      const value = headers.get(name);
      return value === null ? [] : [[name, value]];
    }),
  );
}
