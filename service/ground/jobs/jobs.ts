/**
 * Work for later: rows with a due time that survive a restart. An area names what it does in its declaration, and
 * schedules it in the transaction that makes it necessary:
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
 * What fails is tried again, ever more rarely, and so is what the service died in. Where nobody could be reached, as without
 * a network, one job asks every few minutes for all that wait for the same party. Only what was handed over to the
 * outside isn't: whether it arrived is known (a reply, or a refusal, after which it is tried again), or nobody knows,
 * and then `uncertain` says so. Who wants to give up after some time looks at `job.tries`, writes that down and returns.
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
  /** One waiting job a kind and key; scheduling it again moves it. */
  key: string;
  due_at: string;
  payload: string;
  /** Of the jobs that share a lane, one runs at a time. */
  lane: string | null;
  /** "sending" from when it was handed over. */
  state: "waiting" | "running" | "sending";
  /** This one included. Where nobody was reached it wasn't one (`attempt.ts`). */
  tries: number;
  /** Who couldn't be reached, and since when. */
  party: string | null;
  unreached_since: string | null;
}

export interface JobHandler<Payload = unknown> {
  /** What it answers is written in the transaction that ends the job: both happen, or neither. */
  run(work: JobContext<Payload>): FinalWrite | Promise<FinalWrite>;
  /** Says that nobody knows whether it arrived. Who hands over needs it. */
  uncertain?(tx: Tx, payload: Payload): void;
  /**
   * In place of running, where a copy of the account's file was brought back after it fell due: it may have been done, and
   * people mustn't hear of it twice. Else `uncertain` is told; who has neither runs once more.
   */
  broughtBack?(tx: Tx, payload: Payload): void;
  /** Schedules anew what was planned while the clock was ahead, where its time follows from that. */
  replan?(tx: Tx, payload: Payload): void;
  /** Waits only so that the user can undo something. Before the service ends with the program, it is done at once. */
  waitsForUndo?: true;
  /** How many of the kind an account may begin in a minute, for bulk sends. */
  perMinute?: number;
}

export interface JobContext<Payload = unknown> {
  service: Service;
  account: Account;
  payload: Payload;
  job: Job;
  /**
   * Does what can't be taken back, such as sending, at most once a job. A refusal (`refuse(…)`) says that nobody took
   * it, unless its code is MAYBE_SENT; any other failure, or the end of the service, leaves open whether somebody did.
   */
  handOver<T>(send: () => Promise<T>): Promise<T>;
}

// biome-ignore lint/suspicious/noConfusingVoidType: most jobs answer nothing
export type FinalWrite = void | undefined | ((tx: Tx) => unknown);

export type JobHandlers = Record<string, JobHandler>;

export interface JobToDo {
  kind: string;
  key: string;
  /** A time, or milliseconds from now for what is done every so often: it stays right when the clock is set back. */
  dueAt: string | number;
  payload?: object;
  /** For what must not run side by side, such as "mailbox <id>". */
  lane?: string;
}

/** Refuses to move a job that is being sent at this moment. */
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

/** Takes back what was scheduled, if it is still there. Refuses when it is being sent at this moment. */
export function unschedule(tx: Tx, kind: string, key: string): void {
  tx.run("DELETE FROM jobs WHERE kind = ? AND key = ? AND state <> 'sending'", kind, key);
  if (tx.get("SELECT id FROM jobs WHERE kind = ? AND key = ?", kind, key)) throw tooLate();
}

const tooLate = () =>
  refuse("CONFLICT", "This is being sent just now. It is too late to change it.");

/**
 * When the account's next job is due. One that is under way counts too, since it may have been left so, and an event
 * that nobody was told of yet.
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
