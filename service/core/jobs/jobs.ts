/**
 * Jobs are work for later. They are stored as rows with a due time, so they survive a restart. An area declares its kinds of
 * jobs, and schedules a job in the transaction that makes it necessary:
 *
 *   schedule(tx, { kind: "texts.send", key: text.id, dueAt: text.scheduled_at, payload: { id: text.id } });
 *
 *   jobs: {
 *     "texts.send": {
 *       perMinute: 60,
 *       async run({ service, account, payload: { id }, handOver }) {
 *         const text = waitingText(account, id);
 *         if (!text) return;
 *         const receipt = await handOver(() => sendText(service, text));
 *         return (tx) => update(tx, "sms_messages", id, { status: "sent", provider_id: receipt.id });
 *       },
 *       uncertain: (tx, { id }) =>
 *         update(tx, "sms_messages", id, { status: "failed", error: "This text may not have been sent." }),
 *     } satisfies JobHandler<{ id: string }>,
 *   },
 *
 * A job that fails, or during which the service ends, is tried again after ever longer pauses. If a party such as a mail
 * server can't be reached, one job tries every few minutes for all that wait for the same party.
 *
 * Messages are never sent twice: send them within `handOver`. After a refusal the job is tried again. If nobody knows whether
 * the message arrived, `uncertain` runs in place of another try. To give up after some time, check `job.tries`, write that
 * down and return.
 *
 * Two thousand recipients are two thousand jobs: each is one small row.
 */
import { randomUUID } from "node:crypto";
import { refuse } from "../refusal.ts";
import type { Service } from "../service.ts";
import type { Account, Tx } from "../store/account.ts";
import { timeAfter } from "../store/times.ts";

export interface Job {
  id: string;
  kind: string;
  /** There is only one job for each kind and key. Scheduling it again changes its time. */
  key: string;
  due_at: string;
  payload: string;
  /** Jobs with the same lane run one after another. */
  lane: string | null;
  /** "sending" from the call of `handOver` on. */
  state: "waiting" | "running" | "sending";
  /** Counts the tries with the present one, but without those that reached nobody (`attempt.ts`). */
  tries: number;
  /** The party that couldn't be reached, such as the address of a mail server, and since when. */
  party: string | null;
  unreached_since: string | null;
}

export interface JobHandler<Payload = unknown> {
  /** May return a function that writes the result. It runs in the transaction that ends the job: both happen, or neither. */
  run(context: JobContext<Payload>): FinalWrite | Promise<FinalWrite>;
  /** Stores that nobody knows whether the message arrived. Needed for jobs that use `handOver`. */
  uncertain?(tx: Tx, payload: Payload): void;
  /**
   * Runs in place of the job if an old copy of the account was restored after the job fell due. It may have run already, and
   * nobody should get the same message twice. Without this function `uncertain` runs, and without both the job runs again.
   */
  broughtBack?(tx: Tx, payload: Payload): void;
  /** Calculates the job's time again, because the clock was ahead when the job was scheduled. */
  replan?(tx: Tx, payload: Payload): void;
  /** The job waits only so that the user can undo something. When the program is closed, it runs at once. */
  waitsForUndo?: true;
  /** How many jobs of this kind an account may start in a minute, for bulk sends. */
  perMinute?: number;
}

export interface JobContext<Payload = unknown> {
  service: Service;
  account: Account;
  payload: Payload;
  job: Job;
  /**
   * Does something that can't be undone, such as sending, at most once for each job. If `send` throws a refusal
   * (`refuse(…)`), the message wasn't sent, unless the code is MAYBE_SENT. After any other error, or if the service ends,
   * nobody knows.
   */
  handOver<T>(send: () => Promise<T>): Promise<T>;
}

// biome-ignore lint/suspicious/noConfusingVoidType: most jobs return nothing
export type FinalWrite = void | undefined | ((tx: Tx) => unknown);

export type JobHandlers = Record<string, JobHandler>;

export interface JobToDo {
  kind: string;
  key: string;
  /** A time, or milliseconds from now. Use these for regular work, because they stay right when the clock is set back. */
  dueAt: string | number;
  payload?: object;
  /** Jobs with the same lane, such as "mailbox <id>", never run at the same time. */
  lane?: string;
}

/** Adds a job, or changes the waiting one with this kind and key. Refuses while that one is being sent. */
export function schedule(tx: Tx, { kind, key, dueAt, payload = {}, lane }: JobToDo): void {
  const isWait = typeof dueAt === "number";
  const changed = tx.run(
    `INSERT INTO jobs (id, kind, key, due_at, wait, payload, lane, created_at, scheduled_at)
     VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?)
     ON CONFLICT (kind, key) DO UPDATE SET
       due_at = excluded.due_at, wait = excluded.wait, payload = excluded.payload, lane = excluded.lane,
       scheduled_at = excluded.scheduled_at, state = 'waiting', tries = 0, party = NULL
     WHERE state <> 'sending'`,
    randomUUID(),
    kind,
    key,
    isWait ? timeAfter(tx.now, dueAt) : dueAt,
    isWait ? dueAt : null,
    JSON.stringify(payload),
    lane,
    tx.now,
    tx.now,
  );
  if (!changed) throw tooLate();
}

/** Deletes a job, if it exists. Refuses while it is being sent. */
export function unschedule(tx: Tx, kind: string, key: string): void {
  tx.run("DELETE FROM jobs WHERE kind = ? AND key = ? AND state <> 'sending'", kind, key);
  if (tx.get("SELECT id FROM jobs WHERE kind = ? AND key = ?", kind, key)) throw tooLate();
}

const tooLate = () =>
  refuse("CONFLICT", "This is being sent just now. It is too late to change it.");

/**
 * Returns when the account next has something to do. Counts running jobs too, because a crash may have left them so, and
 * events that weren't passed on yet.
 */
export function nextDue(account: Account): string | null {
  const next = account.get<{ due_at: string | null }>(
    `SELECT min(due_at) AS due_at FROM (
       SELECT min(due_at) AS due_at FROM jobs WHERE state = 'waiting'
       UNION ALL SELECT min(due_at) FROM jobs WHERE state = 'running'
       UNION ALL SELECT min(due_at) FROM jobs WHERE state = 'sending'
       UNION ALL SELECT min(created_at) FROM events WHERE listeners IS NULL)`,
  );
  return next?.due_at ?? null;
}
