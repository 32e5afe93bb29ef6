/** One try of one job, and what becomes of the job after it. */
import { DAY_MS, MINUTE_MS } from "../../../domain/durations.ts";
import { Refusal } from "../refusal.ts";
import type { Service } from "../service.ts";
import type { Account, Tx } from "../store/account.ts";
import { timeAfter } from "../store/times.ts";
import { waitUntilFree, writeWhenFree } from "../store/wait-until-free.ts";
import type { Job, JobContext, JobHandler, JobHandlers } from "./jobs.ts";

const ASKED_EVERY = 3 * MINUTE_MS;
const GIVEN_UP = 7 * DAY_MS;

export async function attempt(
  service: Service,
  account: Account,
  handlers: JobHandlers,
  job: Job,
): Promise<void> {
  try {
    const handler = handlers[job.kind];
    if (!handler) throw new Error("Nothing runs jobs of this kind.");
    const payload = JSON.parse(job.payload);
    const handOver = handingOver(account, handler, job);
    const finish = await handler.run({ service, account, payload, job, handOver });
    // What was taken must not seem uncertain because an import is under way.
    await writeWhenFree(account, (tx) => {
      // One that was scheduled anew while it ran is waiting again, and stays.
      tx.run("DELETE FROM jobs WHERE id = ? AND state <> 'waiting'", job.id);
      release(tx, job.party);
      finish?.(tx);
    });
  } catch (error) {
    await waitUntilFree(account);
    settle(account, handlers, job, error);
  }
}

/** After a try that failed, or that the service died in. */
export function settle(
  account: Account,
  handlers: JobHandlers,
  { id, kind }: Job,
  reason: unknown,
): void {
  const job = account.get<Job>("SELECT * FROM jobs WHERE id = ? AND state <> 'waiting'", id);
  // It was taken back or scheduled anew meanwhile.
  if (!job) return;
  console.error(`[jobs] ${kind}:`, reason);
  const isOpen = job.state === "sending";
  try {
    if (isOpen) account.write((tx) => tellUncertain(tx, handlers[kind], job));
    else account.write((tx) => putOff(tx, job, reason));
  } catch (error) {
    console.error(`[jobs] ${kind}:`, error);
    account.write((tx) => putOff(tx, job, error));
  }
}

function tellUncertain(tx: Tx, handler: JobHandler | undefined, job: Job): void {
  if (!handler?.uncertain) throw new Error("Nothing tells that it may not have been sent.");
  tx.run("DELETE FROM jobs WHERE id = ?", job.id);
  handler.uncertain(tx, JSON.parse(job.payload));
}

/**
 * A missing connection is no failed try. Of all that wait for the same party one asks every few minutes, and when it gets
 * through the others follow. After a week the party seems to be gone, and each fails by itself.
 */
function awaitParty(tx: Tx, job: Job, party: string, reason: unknown): boolean {
  const hasAsked = job.party === party;
  const since = (hasAsked && job.unreached_since) || tx.now;
  if (timeAfter(since, GIVEN_UP) <= tx.now) return false;
  // Keep the time at which the others ask, because thousands may join one after another.
  const planned = hasAsked ? undefined : tx.get<{ due_at: string }>(NEXT_ASKED, party, tx.now);
  const dueAt = planned?.due_at ?? timeAfter(tx.now, ASKED_EVERY);
  tx.run(
    `UPDATE jobs SET state = 'waiting', tries = tries - 1, party = ?, unreached_since = ?, last_error = ?,
       due_at = ?, wait = ? WHERE id = ?`,
    party,
    since,
    String(reason),
    dueAt,
    ASKED_EVERY,
    job.id,
  );
  if (!planned) {
    tx.run(
      "UPDATE jobs SET due_at = ?, wait = ? WHERE party = ? AND +state = 'waiting'",
      dueAt,
      ASKED_EVERY,
      party,
    );
  }
  return true;
}

const NEXT_ASKED = `SELECT due_at FROM jobs WHERE party = ? AND +state = 'waiting' AND due_at > ? LIMIT 1`;

/** Makes all jobs due that wait for the party. Whoever has an answer from it, even a refusal, has reached it. */
export function release(tx: Tx, party: string | null): void {
  if (!party) return;
  tx.run(
    `UPDATE jobs SET party = NULL, unreached_since = NULL, due_at = ?, wait = NULL
     WHERE party = ? AND +state = 'waiting'`,
    tx.now,
    party,
  );
}

/** What was handed over stays so: only the telling of it is tried again. */
function putOff(tx: Tx, job: Job, reason: unknown): void {
  const { id, tries, state } = job;
  const party = state === "running" ? unreachedBy(reason) : undefined;
  if (party && awaitParty(tx, job, party, reason)) return;
  if (party !== job.party) release(tx, job.party);
  const wait = Math.min(MINUTE_MS * 2 ** (tries - 1), DAY_MS);
  tx.run(
    `UPDATE jobs SET state = iif(state = 'sending', state, 'waiting'), due_at = ?, wait = ?, last_error = ?
     WHERE id = ?`,
    timeAfter(tx.now, wait),
    wait,
    String(reason),
    id,
  );
}

function handingOver(account: Account, handler: JobHandler, { id }: Job): JobContext["handOver"] {
  const turn = (from: Job["state"], to: Job["state"]) =>
    account.write((tx) =>
      tx.run("UPDATE jobs SET state = ? WHERE id = ? AND state = ?", to, id, from),
    ) > 0;

  return async (send) => {
    if (!handler.uncertain) throw new Error(`A job that hands over needs "uncertain".`);
    // Taken back, scheduled anew, or handed over already.
    if (!turn("running", "sending")) throw new Error("This job has nothing to hand over any more.");
    try {
      return await send();
    } catch (error) {
      await waitUntilFree(account);
      if (isSurelyNotSent(error)) turn("sending", "running");
      throw error;
    }
  };
}

/** Somebody said no, or there was no connection over which it could have left. */
export function isSurelyNotSent(error: unknown): boolean {
  if (error instanceof Refusal) return error.code !== "MAYBE_SENT";
  if (!(error instanceof Error)) return false;
  const { syscall, code, cause } = error as NodeJS.ErrnoException;
  if (syscall === "connect" || syscall === "getaddrinfo") return true;
  if (code === "UND_ERR_CONNECT_TIMEOUT") return true;
  // One for each address that was tried.
  if (error instanceof AggregateError) return error.errors.every(isSurelyNotSent);
  return isSurelyNotSent(cause);
}

/** Whom a failure didn't reach, where it was that: a provider names itself in its refusal (`unreached`). */
export function unreachedBy(error: unknown): string | undefined {
  if (error instanceof Refusal) return (error.details as { unreached?: string }).unreached;
  if (!(error instanceof Error) || !isSurelyNotSent(error)) return undefined;
  const { hostname, address, port, errors } = error as Error & Record<string, unknown>;
  if (hostname || address) return [hostname ?? address, port].filter(Boolean).join(":");
  return unreachedBy(Array.isArray(errors) ? errors[0] : error.cause);
}
