/**
 * Runs tasks in separate processes, one task per process, and lets accounts take turns. SQLite and parsers of
 * uploaded files can't be interrupted, but a process can be killed without harm to others.
 */
import type { ChildProcess } from "node:child_process";
import { setPriority } from "node:os";
import { type Refusal, refuse } from "../refusal.ts";

export interface Worker<Task> {
  process: ChildProcess;
  begin(task: Task): void;
  /** Lets the process end by itself, because no task is left. */
  dismiss(): void;
}

export interface PoolOptions<Task> {
  /** Starts a process. It calls `done` after each task, with false if the process can't take another one. */
  startWorker(done: (isFit?: boolean) => void): Worker<Task>;
  fail(task: Task, refusal: Refusal): void;
  /** The error message if the process ended by itself or was killed by its watchdog. */
  stoppedMessage: string;
  maxWorkers: number;
  maxPerAccount: number;
  /** A task that ran this long may be stopped when other accounts wait. */
  guaranteedMs: number;
  idleMs: number;
}

export interface Pool<Task> {
  send(task: Task): void;
  /** Drops a task that nobody waits for any more. If it runs already, it has a moment to finish. */
  drop(task: Task): void;
  /** Resolves when the last process has ended. */
  close(): Promise<void>;
}

interface PoolMember<Task> {
  worker: Worker<Task>;
  task?: Task;
  since: number;
  lastAccount?: string;
  /** The process is being killed, so that another account gets its turn. */
  isEnding?: boolean;
  timer?: NodeJS.Timeout;
}

/** Killing a process costs more than letting a short task finish. */
const GRACE_MS = 1_000;

export function startPool<Task extends { account: string }>(
  options: PoolOptions<Task>,
): Pool<Task> {
  const members = new Set<PoolMember<Task>>();
  const waiting = new Set<Task>();
  /** The number of each account's last turn. */
  const served = new Map<string, number>();
  let turns = 0;
  let timer: NodeJS.Timeout | undefined;
  let isClosed = false;

  function startNext(): void {
    clearTimeout(timer);
    while (!isClosed && waiting.size > 0) {
      const busy = [...members].filter(({ task }) => task);
      const running = Map.groupBy(busy, ({ task }) => task?.account);
      const task = nextTask((account) => running.get(account)?.length ?? 0);
      if (!task) return;
      if (busy.length >= options.maxWorkers) {
        if (!running.has(task.account)) makeRoom(busy);
        return;
      }
      waiting.delete(task);
      const free = [...members].filter((member) => !member.task);
      try {
        begin(
          free.find((member) => member.lastAccount === task.account) ?? free[0] ?? addMember(),
          task,
        );
      } catch (error) {
        // For example, the system can't start another process.
        console.error("[service]", error);
        options.fail(task, notNow());
      }
    }
  }

  /**
   * Returns a task of the account with the fewest running tasks. Among equals, the account whose last turn is oldest
   * goes first.
   */
  function nextTask(runningOf: (account: string) => number): Task | undefined {
    let first: Task | undefined;
    let lowest = Number.POSITIVE_INFINITY;
    for (const task of waiting) {
      const running = runningOf(task.account);
      const rank = running * (turns + 1) + (served.get(task.account) ?? 0);
      if (running >= options.maxPerAccount || rank >= lowest) continue;
      first = task;
      lowest = rank;
    }
    return first;
  }

  /** Kills the process that has worked longest, as soon as its guaranteed time is over. */
  function makeRoom(busy: PoolMember<Task>[]): void {
    if (busy.some(({ isEnding }) => isEnding)) return;
    const longest = busy.reduce((oldest, member) =>
      member.since < oldest.since ? member : oldest,
    );
    const remaining = longest.since + options.guaranteedMs - performance.now();
    if (remaining > 0) {
      timer = setTimeout(startNext, remaining).unref();
      return;
    }
    longest.isEnding = true;
    longest.worker.process.kill("SIGKILL");
  }

  function begin(member: PoolMember<Task>, task: Task): void {
    clearTimeout(member.timer);
    member.task = task;
    member.since = performance.now();
    member.lastAccount = task.account;
    served.set(task.account, ++turns);
    member.worker.begin(task);
  }

  function addMember(): PoolMember<Task> {
    const worker = options.startWorker((isFit = true) => {
      member.task = undefined;
      clearTimeout(member.timer);
      if (isFit) member.timer = setTimeout(dismiss, options.idleMs, member).unref();
      else dismiss(member);
      startNext();
    });
    const member: PoolMember<Task> = { worker, since: 0 };
    members.add(member);
    worker.process.on("error", (error) => console.error("[service]", error));
    worker.process.on("close", () => {
      members.delete(member);
      clearTimeout(member.timer);
      if (member.task) options.fail(member.task, whyItEnded(member));
      startNext();
    });
    // Gives the service itself priority, for example when it saves.
    if (worker.process.pid) setPriority(worker.process.pid, 5);
    return member;
  }

  function whyItEnded({ isEnding, worker }: PoolMember<Task>): Refusal {
    if (isEnding) return takesLong();
    const hasBegun = worker.process.pid !== undefined && !isClosed;
    return hasBegun ? refuse("STOPPED", options.stoppedMessage) : notNow();
  }

  function dismiss(member: PoolMember<Task>): void {
    members.delete(member);
    member.worker.dismiss();
  }

  return {
    send(task) {
      waiting.add(task);
      startNext();
    },
    drop(task) {
      if (waiting.delete(task)) return;
      const member = [...members].find((member) => member.task === task);
      if (!member) return;
      member.timer = setTimeout(() => member.worker.process.kill("SIGKILL"), GRACE_MS).unref();
    },
    async close() {
      isClosed = true;
      clearTimeout(timer);
      for (const task of waiting) options.fail(task, notNow());
      waiting.clear();
      const ended = [...members].map(({ worker, timer }) => {
        clearTimeout(timer);
        worker.process.kill("SIGKILL");
        return new Promise((resolve) => worker.process.once("close", resolve));
      });
      await Promise.all(ended);
    },
  };
}

const takesLong = () =>
  refuse("RATE_LIMITED", "Others are waiting, and this takes long. Try again in a few minutes.");
const notNow = () => refuse("RATE_LIMITED", "The service can't do this just now. Try again.");
