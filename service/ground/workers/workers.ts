/**
 * Does what may take long or never end, such as reading a stranger's file, in processes that can be ended:
 *
 *   const pdf = await service.workers.run(account, "billing.pdf", invoice);
 *
 * `worker-functions.ts` says which function that is, and how long and how large it may get. Input and output cross as copies:
 * plain records, lists, dates, bytes. The function can read no file of the service and reach no network, so it is given
 * all that it needs. What it refuses (`refuse(…)`) is refused here; where it didn't come to an end the code is STOPPED,
 * and trying again would lead to the same.
 */
import { fork } from "node:child_process";
import { realpathSync } from "node:fs";
import { availableParallelism } from "node:os";
import { join } from "node:path";
import { refuse } from "../refusal.ts";
import type { Account } from "../store/account.ts";
import { limitPerAccount } from "./at-most.ts";
import { startPool, type Worker } from "./pool.ts";
import type { FunctionCall, Reply } from "./worker.ts";

export interface WorkerFunction {
  load(): Promise<(input: never) => unknown>;
  /** Beyond these it is ended. What former works have left in memory doesn't count. */
  seconds: number;
  megabytes: number;
}

export type FunctionList = Record<string, WorkerFunction>;

/** Those of this service; `worker-functions.ts` lists them. */
// biome-ignore lint/suspicious/noEmptyInterface: it is filled there
export interface OwnFunctions {}

type FunctionOf<W> = W extends { load(): Promise<infer Does extends (input: never) => unknown> }
  ? Does
  : never;

export interface Workers<All = OwnFunctions> {
  /** The signal tells that nobody waits for it any more. */
  run<Name extends keyof All & string>(
    account: Pick<Account, "id">,
    name: Name,
    input: Parameters<FunctionOf<All[Name]>>[0],
    signal?: AbortSignal,
  ): Promise<Awaited<ReturnType<FunctionOf<All[Name]>>>>;
  close(): Promise<void>;
}

interface Task {
  account: string;
  order: FunctionCall;
  resolve(output: unknown): void;
  reject(error: unknown): void;
}

const ENTRY = join(import.meta.dirname, "worker.ts");
const PROGRAM = join(import.meta.dirname, "../../..");
const MAX_WORKERS = Math.max(2, Math.min(4, availableParallelism() - 1));
const MAX_TASKS_PER_ACCOUNT = 200;

/** `list` is the module that holds the works. */
export function startWorkers<All = OwnFunctions>(list: string): Workers<All> {
  const limited = limitPerAccount(
    MAX_TASKS_PER_ACCOUNT,
    "Too much is under way. Try again in a minute.",
  );
  const crew = startPool<Task>({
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
        const task: Task = { account: id, order: { name, input }, resolve, reject };
        const giveUp = () => {
          crew.drop(task);
          reject(signal?.reason);
        };
        signal?.addEventListener("abort", giveUp);
        try {
          crew.send(task);
          // What comes back is what the function of this name answers.
          return (await promise) as never;
        } finally {
          signal?.removeEventListener("abort", giveUp);
        }
      }),
    close: crew.close,
  };
}

function startWorker(list: string, done: (isFit?: boolean) => void): Worker<Task> {
  let task: Task | undefined;
  const child = fork(ENTRY, [list], {
    serialization: "advanced",
    // Whatever a stranger's file brings about, it can't read other files, write any, start programs or reach a network.
    execArgv: [
      "--no-warnings",
      "--permission",
      `--allow-fs-read=${PROGRAM}`,
      // It may be a link to elsewhere.
      `--allow-fs-read=${realpathSync(join(PROGRAM, "node_modules"))}`,
      "--allow-addons",
      "--allow-worker",
    ],
    // Windows needs this one. The service's own hold its secrets.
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
        // That the process has ended shows in its end, too.
        child.send(next.order, () => {});
      } catch (error) {
        // The input can't be copied.
        next.reject(error);
        done();
      }
    },
    dismiss: () => child.disconnect(),
  };
}
