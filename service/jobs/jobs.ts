/**
 * Work for later: rows with a due time that survive a restart.
 *
 *   schedule(tx, { kind: "reminder", key: taskId, dueAt, payload: {} });
 *
 * A kind that reaches people outside is marked `once`: it is never run a second time, and what was under way when the
 * service died is given to `interrupted` instead.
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
  tries: number;
}

export interface JobHandler {
  run(account: Account, payload: unknown, job: Job): void | Promise<void>;
  once?: boolean;
  interrupted?(account: Account, payload: unknown): void;
}

export type JobHandlers = Record<string, JobHandler>;

const MOST_TRIES = 8;
const MINUTE = 60_000;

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

export function cancelJob(tx: Tx, kind: string, key: string): void {
  tx.run("DELETE FROM jobs WHERE kind = ? AND key = ? AND state = 'waiting'", kind, key);
}

/** When the account's next job is due. */
export function nextDue(account: Account): string | null {
  const next = account.get<{ due_at: string | null }>(
    "SELECT MIN(due_at) AS due_at FROM jobs WHERE state = 'waiting'",
  );
  return next?.due_at ?? null;
}

/** Runs what is due, one after another. */
export async function runDueJobs(account: Account, handlers: JobHandlers): Promise<void> {
  for (;;) {
    const job = account.write((tx) => {
      const due = tx.get<Job>(
        "SELECT * FROM jobs WHERE state = 'waiting' AND due_at <= ? ORDER BY due_at LIMIT 1",
        tx.now,
      );
      if (due) tx.run("UPDATE jobs SET state = 'running', tries = tries + 1 WHERE id = ?", due.id);
      return due;
    });
    if (!job) return;
    await runJob(account, handlers[job.kind], job);
  }
}

async function runJob(account: Account, handler: JobHandler | undefined, job: Job): Promise<void> {
  try {
    if (!handler) throw new Error(`Nothing runs jobs of the kind ${job.kind}.`);
    await handler.run(account, JSON.parse(job.payload), job);
    // A job may have scheduled itself anew while it ran.
    account.write((tx) => tx.run("DELETE FROM jobs WHERE id = ? AND state = 'running'", job.id));
  } catch (error) {
    console.error(`[jobs] ${job.kind}:`, error);
    const again = !handler?.once && job.tries + 1 < MOST_TRIES;
    const dueAt = new Date(account.now().getTime() + MINUTE * 2 ** job.tries).toISOString();
    account.write((tx) =>
      tx.run(
        "UPDATE jobs SET state = ?, due_at = ?, last_error = ? WHERE id = ? AND state = 'running'",
        again ? "waiting" : "failed",
        dueAt,
        String(error),
        job.id,
      ),
    );
  }
}

/** After a start: what was under way when the service died is run again, or reported when it must not be. */
export function resumeJobs(account: Account, handlers: JobHandlers): void {
  const running = account.all<Job>("SELECT * FROM jobs WHERE state = 'running'");
  for (const job of running) {
    const handler = handlers[job.kind];
    if (handler?.once) handler.interrupted?.(account, JSON.parse(job.payload));
    account.write((tx) =>
      tx.run(
        "UPDATE jobs SET state = ? WHERE id = ?",
        handler?.once ? "failed" : "waiting",
        job.id,
      ),
    );
  }
}
