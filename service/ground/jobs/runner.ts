/** Runs the jobs of one account as they fall due, several side by side, so that a slow one holds up no other. */
import { setImmediate } from "node:timers/promises";
import type { Service } from "../service.ts";
import type { Account } from "../store/account.ts";
import { timeAfter } from "../store/times.ts";
import { attempt, settle } from "./attempt.ts";
import type { Job, JobHandlers } from "./jobs.ts";

export interface JobRunner {
  /** Starts what is due, as far as there is room. */
  start(service: Service): void;
  isIdle(): boolean;
  /** Resolves when nothing is under way any more. */
  idle(): Promise<void>;
}

/** What the accounts of a service share. */
export interface Room {
  /** How many more jobs may begin. */
  free: number;
  isClosed: boolean;
}

const MOST_IN_AN_ACCOUNT = 8;
const SECOND = 1_000;
const MINUTE = 60 * SECOND;

/** `onIdle` is called whenever the last one under way has ended. */
export function jobRunner(
  account: Account,
  handlers: JobHandlers,
  room: Room,
  onIdle: () => void,
): JobRunner {
  const underWay = new Map<string, { job: Job; ended: Promise<void> }>();
  const pace = pacemaker(handlers);
  /**
   * The time of the last start, by which jobs are due: the clock is only trusted then. At first it isn't known whether
   * it was set back meanwhile.
   */
  let lastStart = "later";

  function startDue(service: Service): void {
    while (!room.isClosed && room.free > 0 && underWay.size < MOST_IN_AN_ACCOUNT) {
      const job = takeDue();
      if (!job) return;
      room.free--;
      underWay.set(job.id, { job, ended: carryOut(service, job) });
    }
  }

  async function carryOut(service: Service, job: Job): Promise<void> {
    // When the disk is full, say. What couldn't be written is found abandoned.
    const report = (error: unknown) => console.error(`[jobs] Account ${account.id}:`, error);
    await attempt(service, account, handlers, job).catch(report);
    // Thousands may be due at once: others are served in between.
    await setImmediate();
    underWay.delete(job.id);
    room.free++;
    try {
      startDue(service);
      if (underWay.size === 0) onIdle();
    } catch (error) {
      report(error);
    }
  }

  function takeDue(): Job | undefined {
    const now = Date.parse(lastStart);
    const busy = underWay.values().flatMap(({ job }) => (job.lane ? [job.id, job.lane] : [job.id]));
    const next = account.get<{ id: string; kind: string }>(
      `WITH busy AS (SELECT value FROM json_each(?))
       SELECT id, kind FROM jobs
       WHERE state = 'waiting' AND due_at <= ? AND kind NOT IN (SELECT value FROM json_each(?))
         AND id NOT IN busy AND (lane IS NULL OR lane NOT IN busy)
       ORDER BY due_at, rowid LIMIT 1`,
      JSON.stringify([...busy]),
      lastStart,
      JSON.stringify(pace.resting(now)),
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

  /** What was to be done after a while, seen from a time that hasn't come, would else wait until it has. */
  function afterSetBack(): void {
    account.write((tx) => {
      const ahead = tx.all<{ id: string; wait: number; due_at: string }>(
        "SELECT id, wait, due_at FROM jobs WHERE wait IS NOT NULL AND due_at > ?",
        tx.now,
      );
      for (const { id, wait, due_at } of ahead) {
        const latest = timeAfter(tx.now, wait);
        if (due_at > latest) tx.run("UPDATE jobs SET due_at = ? WHERE id = ?", latest, id);
      }
    });
  }

  return {
    start(service) {
      const now = account.now().toISOString();
      if (now < lastStart) afterSetBack();
      lastStart = now;
      // Nobody runs these: they were left by a service that died, or could not write that they are done.
      const abandoned = account.all<Job>(
        `SELECT * FROM jobs WHERE state IN ('running', 'sending') AND due_at <= ?
           AND id NOT IN (SELECT value FROM json_each(?))`,
        now,
        JSON.stringify([...underWay.keys()]),
      );
      for (const job of abandoned) settle(account, handlers, job, "The service ended meanwhile.");
      startDue(service);
    },
    isIdle: () => underWay.size === 0,
    async idle() {
      while (underWay.size > 0) await Promise.all(underWay.values().map(({ ended }) => ended));
    },
  };
}

/** Spreads the jobs of a kind over time. Those of one second may begin together, since they are looked for each second. */
function pacemaker(handlers: JobHandlers) {
  const next = new Map<string, number>();
  const stepOf = (kind: string) => MINUTE / (handlers[kind]?.perMinute ?? Number.POSITIVE_INFINITY);
  // A time further off than a step is from when the clock was wrong.
  const rests = (kind: string, from: number, now: number) =>
    from > now && from <= now + stepOf(kind);
  return {
    resting: (now: number) =>
      [...next].filter(([kind, from]) => rests(kind, from, now)).map(([kind]) => kind),
    begin(kind: string, now: number) {
      const step = stepOf(kind);
      if (step === 0) return;
      const from = next.get(kind) ?? 0;
      next.set(kind, Math.max(from > now ? 0 : from, now - SECOND) + step);
    },
  };
}
