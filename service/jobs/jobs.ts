/**
 * Work for later: rows with a due time that survive a restart.
 *
 *   schedule(tx, { kind: "reminder", key: taskId, dueAt, payload: {} });
 *
 * A job that fails, or that the service died in, is tried again, ever more rarely, until it succeeds. A kind that
 * reaches people outside is marked `once`: it is never run a second time, and goes to `interrupted` instead.
 */
import { randomUUID } from "node:crypto";
import type { Account, Tx } from "../store/account.ts";

export interface Job {
  id: string;
  kind: string;
  /** One waiting job a kind and key; scheduling it again moves it. */
  key: string;
  due_at: string;
  payload: string;
  /** This one included. */
  tries: number;
}

export interface JobHandler {
  run(account: Account, payload: unknown, job: Job): void | Promise<void>;
  once?: boolean;
  /** Nobody knows how far it got. */
  interrupted?(account: Account, payload: unknown): void;
}

export type JobHandlers = Record<string, JobHandler>;

const MINUTE = 60_000;
const DAY = 24 * 60 * MINUTE;

export function schedule(
  tx: Tx,
  { kind, key, dueAt, payload }: { kind: string; key: string; dueAt: string; payload?: object },
): void {
  tx.run(
    `INSERT INTO jobs (id, kind, key, due_at, payload, created_at) VALUES (?, ?, ?, ?, ?, ?)
     ON CONFLICT (kind, key) DO UPDATE SET
       due_at = excluded.due_at, payload = excluded.payload, state = 'waiting', tries = 0`,
    randomUUID(),
    kind,
    key,
    dueAt,
    JSON.stringify(payload ?? {}),
    tx.now,
  );
}

/** When the account's next job is due. One that is under way counts too: it may have been left so. */
export function nextDue(account: Account): string | null {
  const next = account.get<{ due_at: string | null }>(
    `SELECT min(due_at) AS due_at FROM (
       SELECT min(due_at) AS due_at FROM jobs WHERE state = 'waiting'
       UNION ALL SELECT min(due_at) FROM jobs WHERE state = 'running')`,
  );
  return next?.due_at ?? null;
}

/** Runs what is due, one after another, until told to stop. Only one call an account may be under way. */
export async function runDueJobs(
  account: Account,
  handlers: JobHandlers,
  isStopping: () => boolean,
): Promise<void> {
  // Nothing else runs here, so these were left by a service that died, or could not write that they are done.
  for (const job of account.all<Job>("SELECT * FROM jobs WHERE state = 'running'")) {
    giveUp(account, handlers[job.kind], job, "interrupted");
  }
  while (!isStopping()) {
    const job = takeDue(account);
    if (!job) return;
    await runJob(account, handlers[job.kind], job);
  }
}

function takeDue(account: Account): Job | undefined {
  return account.write((tx) =>
    tx.get<Job>(
      `UPDATE jobs SET state = 'running', tries = tries + 1
       WHERE id = (SELECT id FROM jobs WHERE state = 'waiting' AND due_at <= ? ORDER BY due_at LIMIT 1)
       RETURNING *`,
      tx.now,
    ),
  );
}

async function runJob(account: Account, handler: JobHandler | undefined, job: Job): Promise<void> {
  try {
    if (!handler) throw new Error(`Nothing runs jobs of the kind ${job.kind}.`);
    await handler.run(account, JSON.parse(job.payload), job);
  } catch (error) {
    console.error(`[jobs] ${job.kind}:`, error);
    giveUp(account, handler, job, String(error));
    return;
  }
  finish(account, job);
}

/** This try, not the job, unless it must not be repeated. */
function giveUp(account: Account, handler: JobHandler | undefined, job: Job, reason: string): void {
  if (handler?.once) {
    handler.interrupted?.(account, JSON.parse(job.payload));
    finish(account, job);
    return;
  }
  const wait = Math.min(MINUTE * 2 ** (job.tries - 1), DAY);
  account.write((tx) =>
    tx.run(
      "UPDATE jobs SET state = 'waiting', due_at = ?, last_error = ? WHERE id = ? AND state = 'running'",
      new Date(account.now().getTime() + wait).toISOString(),
      reason,
      job.id,
    ),
  );
}

/** A job that was scheduled anew while it ran is waiting again, and stays. */
function finish(account: Account, { id }: Job): void {
  account.write((tx) => tx.run("DELETE FROM jobs WHERE id = ? AND state = 'running'", id));
}
