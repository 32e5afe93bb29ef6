/** Runs the jobs of one account as they fall due, several side by side, so that a slow one holds up no other. */

import { setImmediate } from "node:timers/promises";
import { MINUTE_MS } from "../../../domain/durations.ts";
import type { Service } from "../service.ts";
import type { Account } from "../store/account.ts";
import { timeAfter } from "../store/times.ts";
import { attempt, settle } from "./attempt.ts";
import type { InLine, Room } from "./job-slots.ts";
import type { Job, JobHandlers } from "./jobs.ts";

export interface JobRunner {
  /** Starts what is due, as far as there is room. */
  start(service: Service): void;
  isIdle(): boolean;
  /** Resolves when nothing is under way any more. */
  idle(): Promise<void>;
}

const MOST_IN_AN_ACCOUNT = 8;
/** Eight that wait for a silent server would else hold up all others. */
const MOST_OF_A_KIND = 4;
const SECOND_MS = 1_000;

interface Timed extends Job {
  /** Milliseconds, where it is due after a while rather than at a time. */
  wait: number | null;
  scheduled_at: string;
}

/**
 * Whether it waits for another try to tell that nobody knows whether it was sent. One that is due later than that has begun
 * while the clock was ahead.
 */
const isPutOff = ({ state, due_at, wait }: Timed, now: string): boolean =>
  state === "sending" && due_at > now && wait !== null && due_at <= timeAfter(now, wait);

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
  let service: Service;
  let failure: unknown;

  const inLine: InLine = {
    underWay: () => underWay.size,
    beginOne() {
      if (underWay.size >= MOST_IN_AN_ACCOUNT) return false;
      try {
        // By an import, for one. The next round goes on; to wait here would keep everybody waiting.
        if (account.connection.isLocked()) return false;
        const job = takeDue();
        if (job) underWay.set(job.id, { job, ended: carryOut(job) });
        return job !== undefined;
      } catch (error) {
        failure = error;
        return false;
      }
    },
  };

  function startDue(): void {
    failure = undefined;
    room.lineUp(inLine);
    if (failure) throw failure;
  }

  async function carryOut(job: Job): Promise<void> {
    // When the disk is full, say. What couldn't be written is found abandoned.
    const report = (error: unknown) => console.error(`[jobs] Account ${account.id}:`, error);
    await attempt(service, account, handlers, job).catch(report);
    // Thousands may be due at once: others are served in between.
    await setImmediate();
    underWay.delete(job.id);
    room.leave();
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
      ...full.filter(([, all]) => all.length >= MOST_OF_A_KIND).map(([kind]) => kind),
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

  /** What was scheduled at a time that hasn't come, while the clock was ahead, would else wait until it has. */
  function afterSetBack(): void {
    account.write((tx) => {
      const ahead = tx.all<Timed>(
        `SELECT * FROM jobs
         WHERE state = 'waiting' AND due_at > ?1 AND (scheduled_at > ?1 OR wait IS NOT NULL)`,
        tx.now,
      );
      for (const { id, kind, wait, due_at, scheduled_at, payload } of ahead) {
        // A time that somebody chose stays. What was to be done at once is done now.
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
      if (now < lastStart) afterSetBack();
      lastStart = now;
      // Nobody runs these: they were left by a service that died, or could not write that they are done.
      const abandoned = account.all<Timed>(
        `SELECT * FROM jobs WHERE state IN ('running', 'sending')
           AND id NOT IN (SELECT value FROM json_each(?))`,
        JSON.stringify([...underWay.keys()]),
      );
      for (const job of abandoned) {
        if (!isPutOff(job, now)) settle(account, handlers, job, "The service ended meanwhile.");
      }
      startDue();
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
  const stepOf = (kind: string) =>
    MINUTE_MS / (handlers[kind]?.perMinute ?? Number.POSITIVE_INFINITY);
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
      next.set(kind, Math.max(from > now ? 0 : from, now - SECOND_MS) + step);
    },
  };
}
