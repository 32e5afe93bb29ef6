/**
 * Imports and backups work on a whole account at once, for many seconds. On a shared service they are passed on to
 * another process of the same service, one for each account that needs it, and this one goes on answering everybody.
 */
import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { join } from "node:path";
import { refuse } from "../refusal.ts";

export interface Helpers {
  pass(accountId: string, request: Request): Promise<Response>;
  close(): void;
}

interface Helper {
  process: ChildProcess;
  address: Promise<string>;
  /** Requests under way. */
  busy: number;
  timer?: NodeJS.Timeout;
}

const ENTRY = join(import.meta.dirname, "../helper.ts");
const HEAVY = /^\/(import|backup)\//;
const MOST = 8;
const ENDED_UNUSED = 30_000;

export function isHeavy(path: string): boolean {
  return HEAVY.test(path);
}

export function startHelpers(dataDir: string): Helpers {
  const helpers = new Map<string, Helper>();

  function start(accountId: string): Helper {
    if (helpers.size >= MOST) {
      const unused = helpers.entries().find(([, { busy }]) => busy === 0);
      if (!unused) {
        throw refuse("RATE_LIMITED", "Others are importing just now. Try again in a few minutes.");
      }
      end(...unused);
    }
    const child = spawn(process.execPath, [ENTRY, dataDir], {
      // It ends when its standard input closes.
      stdio: ["pipe", "pipe", "inherit"],
      windowsHide: true,
    });
    const started = once(child.stdout, "data").then(([port]) => `http://127.0.0.1:${port}`);
    const ended = once(child, "exit").then(() => {
      throw new Error("A helper of the service ended early.");
    });
    const helper = { process: child, address: Promise.race([started, ended]), busy: 0 };
    helpers.set(accountId, helper);
    child.on("exit", () => {
      if (helpers.get(accountId) === helper) helpers.delete(accountId);
    });
    return helper;
  }

  function end(accountId: string, { process, timer }: Helper): void {
    clearTimeout(timer);
    helpers.delete(accountId);
    process.stdin?.end();
  }

  return {
    async pass(accountId, request) {
      const helper = helpers.get(accountId) ?? start(accountId);
      const release = () => {
        helper.busy--;
        if (helper.busy === 0) {
          helper.timer = setTimeout(() => end(accountId, helper), ENDED_UNUSED).unref();
        }
      };
      clearTimeout(helper.timer);
      helper.busy++;
      try {
        const { pathname, search } = new URL(request.url);
        const reply = await fetch((await helper.address) + pathname + search, {
          method: request.method,
          headers: named(request.headers, ["authorization", "content-type", "user-agent"]),
          body: request.body,
          duplex: "half",
          signal: request.signal,
        });
        const body = reply.body?.pipeThrough(endingWith(release));
        return new Response(body, {
          status: reply.status,
          headers: named(reply.headers, ["content-type", "connection"]),
        });
      } catch (error) {
        release();
        throw error;
      }
    },
    close() {
      for (const { process, timer } of helpers.values()) {
        clearTimeout(timer);
        process.kill("SIGKILL");
      }
    },
  };
}

/** Also when nobody wants the rest. */
function endingWith(run: () => void): TransformStream {
  const ends = { flush: run, cancel: run };
  return new TransformStream(ends);
}

function named(headers: Headers, names: string[]): Record<string, string> {
  return Object.fromEntries(
    names.flatMap((name) => {
      const value = headers.get(name);
      return value === null ? [] : [[name, value]];
    }),
  );
}
