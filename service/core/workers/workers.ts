/**
 * Runs functions that may take long or never end, such as parsing an uploaded file, in processes that can be killed:
 *
 *   const pdf = await service.workers.run(account, "billing.pdf", invoice);
 *
 * `worker-functions.ts` lists the functions with their limits. Input and output are copied, so they can hold only
 * plain objects, lists, dates and bytes. The function can't read files of the service or use the network, so pass
 * everything that it needs. Its refusals (`refuse(…)`) are thrown here as well. If it was stopped, the code is
 * STOPPED, and trying again would fail in the same way.
 */
import { fork } from "node:child_process";
import { realpathSync } from "node:fs";
import { availableParallelism } from "node:os";
import { join } from "node:path";
import { refuse } from "../refusal.ts";
import type { Account } from "../store/account.ts";
import { limitPerAccount } from "./limit-per-account.ts";
import { startPool, type Worker } from "./pool.ts";
import type { FunctionCall, Reply } from "./worker.ts";

export interface WorkerFunction {
  load(): Promise<(input: never) => unknown>;
  /** Limits for one call. Memory that earlier calls left behind doesn't count. */
  seconds: number;
  megabytes: number;
}

export type FunctionList = Record<string, WorkerFunction>;

/** The functions of this service, which `worker-functions.ts` adds. */
// biome-ignore lint/suspicious/noEmptyInterface: `worker-functions.ts` adds to it
export interface OwnFunctions {}

type RunOf<W> = W extends { load(): Promise<infer Does extends (input: never) => unknown> }
  ? Does
  : never;

export interface Workers<All = OwnFunctions> {
  /** Runs a function. Abort the signal when nobody waits for the result any more. */
  run<Name extends keyof All & string>(
    account: Pick<Account, "id">,
    name: Name,
    input: Parameters<RunOf<All[Name]>>[0],
    signal?: AbortSignal,
  ): Promise<Awaited<ReturnType<RunOf<All[Name]>>>>;
  close(): Promise<void>;
}

interface Task {
  account: string;
  call: FunctionCall;
  resolve(output: unknown): void;
  reject(error: unknown): void;
}

const ENTRY = join(import.meta.dirname, "worker.ts");
const PROGRAM = join(import.meta.dirname, "../../..");
const MAX_WORKERS = Math.max(2, Math.min(4, availableParallelism() - 1));
const MAX_TASKS_PER_ACCOUNT = 200;

/** `list` is the path of the module that exports `workerFunctions`. */
export function startWorkers<All = OwnFunctions>(list: string): Workers<All> {
  const limited = limitPerAccount(
    MAX_TASKS_PER_ACCOUNT,
    "Too much is under way. Try again in a minute.",
  );
  const pool = startPool<Task>({
    startWorker: (done) => startWorker(list, done),
    fail: ({ reject }, refusal) => reject(refusal),
    stoppedMessage: "This took too long or too much memory, and was stopped.",
    maxWorkers: MAX_WORKERS,
    maxPerAccount: MAX_WORKERS - 1,
    guaranteedMs: 10_000,
    idleMs: 60_000,
  });

  return {
    run: ({ id }, name, input, signal) =>
      limited(id, async () => {
        signal?.throwIfAborted();
        const { promise, resolve, reject } = Promise.withResolvers<unknown>();
        const task: Task = { account: id, call: { name, input }, resolve, reject };
        const giveUp = () => {
          pool.drop(task);
          reject(signal?.reason);
        };
        signal?.addEventListener("abort", giveUp);
        try {
          pool.send(task);
          // The result has the type that the function of this name returns.
          return (await promise) as never;
        } finally {
          signal?.removeEventListener("abort", giveUp);
        }
      }),
    close: pool.close,
  };
}

function startWorker(list: string, done: (isFit?: boolean) => void): Worker<Task> {
  let task: Task | undefined;
  const child = fork(ENTRY, [list], {
    serialization: "advanced",
    // Even if an uploaded file takes over the process, it can't read or write other files, start programs or use the
    // network.
    execArgv: [
      "--no-warnings",
      "--permission",
      `--allow-fs-read=${PROGRAM}`,
      // This folder may be a link.
      `--allow-fs-read=${realpathSync(join(PROGRAM, "node_modules"))}`,
      "--allow-addons",
      "--allow-worker",
    ],
    // Windows needs this variable. The service's other variables hold its secrets.
    env: { SystemRoot: process.env.SystemRoot },
    stdio: ["ignore", "inherit", "inherit", "ipc"],
  });
  child.on("message", (answer: Reply) => {
    const { output, refusal, error } = answer;
    if (refusal) task?.reject(refuse(refusal.code, refusal.message, refusal.details));
    else if (error) task?.reject(error);
    else task?.resolve(output);
    done(answer.isFit);
  });
  return {
    process: child,
    begin(next) {
      task = next;
      try {
        // The "close" event of the process reports failures, so ignore them here.
        child.send(next.call, () => {});
      } catch (error) {
        // The input can't be copied to another process.
        next.reject(error);
        done();
      }
    },
    dismiss: () => child.disconnect(),
  };
}
