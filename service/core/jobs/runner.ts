/** Runs the due jobs of one account, several at the same time, so that a slow one doesn't hold up the others. */
import { setImmediate } from "node:timers/promises";
import { MINUTE_MS } from "../../../domain/durations.ts";
import type { Service } from "../service.ts";
import type { Account } from "../store/account.ts";
import { timeAfter } from "../store/times.ts";
import { attempt, handleFailure } from "./attempt.ts";
import type { JobSlots, WaitingAccount } from "./job-slots.ts";
import type { Job, JobHandlers } from "./jobs.ts";

export interface JobRunner {
  /** Starts the due jobs for which there is a free slot. */
  start(service: Service): void;
  isIdle(): boolean;
  /** Resolves when no job is running any more. */
  idle(): Promise<void>;
}

const MAX_RUNNING = 8;
/** Fewer, so that jobs waiting for a silent server can't hold up those of other kinds. */
const MAX_OF_A_KIND = 4;
const SECOND_MS = 1_000;

interface StoredJob extends Job {
  /** Milliseconds, if the job was scheduled for some time from now and not for a time of day. */
  wait: number | null;
  scheduled_at: string;
}

/**
 * True if the job waits for another try of `uncertain`. If it is due later than its `wait` allows, it was started while the clock
 * was ahead, and doesn't wait.
 */
const isWaitingForUncertain = ({ state, due_at, wait }: StoredJob, now: string): boolean =>
  state === "sending" && due_at > now && wait !== null && due_at <= timeAfter(now, wait);

/** Calls `onIdle` whenever the last running job has ended. */
export function jobRunner(
  account: Account,
  handlers: JobHandlers,
  slots: JobSlots,
  onIdle: () => void,
): JobRunner {
  const underWay = new Map<string, { job: Job; ended: Promise<void> }>();
  const pace = pacemaker(handlers);
  /**
   * The time of the last `start`. Only jobs due by then run, because `start` is called only while the clock can be trusted.
   * "later" sorts after every time, so the first `start` assumes that the clock was set back.
   */
  let lastStart = "later";
  let service: Service;
  let failure: unknown;

  const waitingAccount: WaitingAccount = {
    runningJobs: () => underWay.size,
    startNextJob() {
      if (underWay.size >= MAX_RUNNING) return false;
      try {
        // For example by an import. Don't wait, because all requests would wait too. The next round tries again.
        if (account.connection.isLocked()) return false;
        const job = takeDue();
        if (job) underWay.set(job.id, { job, ended: runJob(job) });
        return job !== undefined;
      } catch (error) {
        failure = error;
        return false;
      }
    },
  };

  function startDue(): void {
    failure = undefined;
    slots.addWaiting(waitingAccount);
    if (failure) throw failure;
  }

  async function runJob(job: Job): Promise<void> {
    // For example when the disk is full. The next `start` finds the job as abandoned.
    const report = (error: unknown) => console.error(`[jobs] Account ${account.id}:`, error);
    await attempt(service, account, handlers, job).catch(report);
    // Thousands of jobs may be due at once, so serve other requests in between.
    await setImmediate();
    underWay.delete(job.id);
    slots.endJob();
    try {
      startDue();
      if (underWay.size === 0) onIdle();
    } catch (error) {
      report(error);
    }
  }

  function takeDue(): Job | undefined {
    const now = Date.parse(lastStart);
    const jobs = [...underWay.values()].map(({ job }) => job);
    const busy = jobs.flatMap(({ id, lane, party }) => [id, lane, party].filter(Boolean));
    const full = Map.groupBy(jobs, ({ kind }) => kind).entries();
    const resting = [
      ...pace.resting(now),
      ...full.filter(([, all]) => all.length >= MAX_OF_A_KIND).map(([kind]) => kind),
    ];
    const next = account.get<{ id: string; kind: string }>(
      `WITH busy AS (SELECT value FROM json_each(?))
       SELECT id, kind FROM jobs
       WHERE state = 'waiting' AND due_at <= ? AND kind NOT IN (SELECT value FROM json_each(?))
         AND id NOT IN busy AND (lane IS NULL OR lane NOT IN busy) AND (party IS NULL OR party NOT IN busy)
       ORDER BY due_at, rowid LIMIT 1`,
      JSON.stringify(busy),
      lastStart,
      JSON.stringify(resting),
    );
    if (!next) return undefined;
    pace.begin(next.kind, now);
    return account.write((tx) =>
      tx.get<Job>(
        "UPDATE jobs SET state = 'running', tries = tries + 1 WHERE id = ? RETURNING *",
        next.id,
      ),
    );
  }

  /** Corrects jobs that were scheduled while the clock was ahead. Otherwise they would wait until that time really comes. */
  function correctFutureTimes(): void {
    account.write((tx) => {
      const ahead = tx.all<StoredJob>(
        `SELECT * FROM jobs
         WHERE state = 'waiting' AND due_at > ?1 AND (scheduled_at > ?1 OR wait IS NOT NULL)`,
        tx.now,
      );
      for (const { id, kind, wait, due_at, scheduled_at, payload } of ahead) {
        // Keeps a time that somebody chose. Jobs that were to run at once run now.
        const latest = wait !== null ? timeAfter(tx.now, wait) : tx.now;
        const follows = wait !== null || due_at <= scheduled_at;
        if (follows && due_at > latest) {
          tx.run("UPDATE jobs SET due_at = ?, scheduled_at = ? WHERE id = ?", latest, tx.now, id);
        } else if (!follows) handlers[kind]?.replan?.(tx, JSON.parse(payload));
      }
    });
  }

  return {
    start(of) {
      service = of;
      const now = account.now().toISOString();
      if (now < lastStart) correctFutureTimes();
      lastStart = now;
      // These jobs aren't running. The service ended meanwhile, or couldn't write that they are done.
      const abandoned = account.all<StoredJob>(
        `SELECT * FROM jobs WHERE state IN ('running', 'sending')
           AND id NOT IN (SELECT value FROM json_each(?))`,
        JSON.stringify([...underWay.keys()]),
      );
      for (const job of abandoned) {
        if (!isWaitingForUncertain(job, now))
          handleFailure(account, handlers, job, "The service ended meanwhile.");
      }
      startDue();
    },
    isIdle: () => underWay.size === 0,
    async idle() {
      while (underWay.size > 0) await Promise.all(underWay.values().map(({ ended }) => ended));
    },
  };
}

/** Spreads the jobs of a kind over the minute. Those of one second may start together, because `start` is called each second. */
function pacemaker(handlers: JobHandlers) {
  const next = new Map<string, number>();
  const stepOf = (kind: string) =>
    MINUTE_MS / (handlers[kind]?.perMinute ?? Number.POSITIVE_INFINITY);
  // A time that is further away than a step was set while the clock was ahead.
  const rests = (kind: string, from: number, now: number) =>
    from > now && from <= now + stepOf(kind);
  return {
    resting: (now: number) =>
      [...next].filter(([kind, from]) => rests(kind, from, now)).map(([kind]) => kind),
    begin(kind: string, now: number) {
      const step = stepOf(kind);
      if (step === 0) return;
      const from = next.get(kind) ?? 0;
      next.set(kind, Math.max(from > now ? 0 : from, now - SECOND_MS) + step);
    },
  };
}
