/** Runs a job once, and then deletes it or plans another try. */
import { DAY_MS, MINUTE_MS } from "../../../domain/durations.ts";
import { isDiskFull } from "../../../domain/storage-faults.ts";
import { Refusal } from "../refusal.ts";
import type { Service } from "../service.ts";
import type { Account, Tx } from "../store/account.ts";
import { timeAfter } from "../store/times.ts";
import { waitUntilFree, writeWhenFree } from "../store/wait-until-free.ts";
import type { Job, JobContext, JobHandler, JobHandlers } from "./jobs.ts";

const RETRY_PARTY_MS = 3 * MINUTE_MS;
const GIVE_UP_PARTY_MS = 7 * DAY_MS;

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
    const handOver = makeHandOver(account, handler, job);
    const finish = await handler.run({ service, account, payload, job, handOver });
    // Waits for an import to end. Otherwise the write would fail, and a message that was sent would count as uncertain.
    await writeWhenFree(account, (tx) => {
      // Keeps the job if it was scheduled again while it ran.
      tx.run("DELETE FROM jobs WHERE id = ? AND state <> 'waiting'", job.id);
      releaseJobs(tx, job.party);
      finish?.(tx);
    });
  } catch (error) {
    await waitUntilFree(account);
    handleFailure(account, handlers, job, error);
  }
}

/**
 * Plans another try after one that failed, or during which the service ended. A message that may have been sent isn't sent
 * again.
 */
export function handleFailure(
  account: Account,
  handlers: JobHandlers,
  { id, kind }: Job,
  reason: unknown,
): void {
  const job = account.get<Job>("SELECT * FROM jobs WHERE id = ? AND state <> 'waiting'", id);
  // The job was cancelled or scheduled again meanwhile.
  if (!job) return;
  console.error(`[jobs] ${kind}:`, reason);
  const isOutcomeUnknown = job.state === "sending";
  try {
    if (isOutcomeUnknown) account.write((tx) => endAsUncertain(tx, handlers[kind], job));
    else account.write((tx) => planNextTry(tx, job, reason));
  } catch (error) {
    console.error(`[jobs] ${kind}:`, error);
    account.write((tx) => planNextTry(tx, job, error));
  }
}

function endAsUncertain(tx: Tx, handler: JobHandler | undefined, job: Job): void {
  if (!handler?.uncertain) throw new Error("Nothing tells that it may not have been sent.");
  tx.run("DELETE FROM jobs WHERE id = ?", job.id);
  handler.uncertain(tx, JSON.parse(job.payload));
}

/**
 * Makes a job wait for a party (such as a mail server) that can't be reached. This doesn't count as a failed try. One of all jobs
 * that wait for the party tries every few minutes, and the others follow when it gets through. After a week the party seems to be
 * gone for good, so this returns false and each job fails by itself.
 */
function awaitParty(tx: Tx, job: Job, party: string, reason: unknown): boolean {
  const hasAsked = job.party === party;
  const since = (hasAsked && job.unreached_since) || tx.now;
  if (timeAfter(since, GIVE_UP_PARTY_MS) <= tx.now) return false;
  // Uses the time that the others have already. Thousands of jobs may join one after another, and each would move it.
  const planned = hasAsked
    ? undefined
    : tx.get<{ due_at: string }>(NEXT_TRY_FOR_PARTY, party, tx.now);
  const dueAt = planned?.due_at ?? timeAfter(tx.now, RETRY_PARTY_MS);
  tx.run(
    `UPDATE jobs SET state = 'waiting', tries = tries - 1, party = ?, unreached_since = ?, last_error = ?,
       due_at = ?, wait = ? WHERE id = ?`,
    party,
    since,
    String(reason),
    dueAt,
    RETRY_PARTY_MS,
    job.id,
  );
  if (!planned) {
    tx.run(
      "UPDATE jobs SET due_at = ?, wait = ? WHERE party = ? AND +state = 'waiting'",
      dueAt,
      RETRY_PARTY_MS,
      party,
    );
  }
  return true;
}

const NEXT_TRY_FOR_PARTY = `SELECT due_at FROM jobs WHERE party = ? AND +state = 'waiting' AND due_at > ? LIMIT 1`;

/**
 * Makes all jobs due that wait for a party. Call it after any reply from the party, even a refusal, because it can be reached
 * again.
 */
export function releaseJobs(tx: Tx, party: string | null): void {
  if (!party) return;
  tx.run(
    `UPDATE jobs SET party = NULL, unreached_since = NULL, due_at = ?, wait = NULL
     WHERE party = ? AND +state = 'waiting'`,
    tx.now,
    party,
  );
}

/** Plans the next try. A job in state "sending" keeps it: its message isn't sent again, only the write after it is repeated. */
function planNextTry(tx: Tx, job: Job, reason: unknown): void {
  const { id, tries, state } = job;
  const party = state === "running" ? unreachedParty(reason) : undefined;
  if (party && awaitParty(tx, job, party, reason)) return;
  if (party !== job.party) releaseJobs(tx, job.party);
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

function makeHandOver(account: Account, handler: JobHandler, { id }: Job): JobContext["handOver"] {
  const changeState = (from: Job["state"], to: Job["state"]) =>
    writeWhenFree(
      account,
      (tx) => tx.run("UPDATE jobs SET state = ? WHERE id = ? AND state = ?", to, id, from) > 0,
    );

  return async (send) => {
    if (!handler.uncertain) throw new Error(`A job that hands over needs "uncertain".`);
    // The job was cancelled, scheduled again, or has handed over already.
    if (!(await changeState("running", "sending"))) {
      throw new Error("This job has nothing to hand over any more.");
    }
    try {
      return await send();
    } catch (error) {
      if (isSurelyNotSent(error)) await changeState("sending", "running");
      throw error;
    }
  };
}

/** True if the provider refused the message, or there was no connection to send it over. */
export function isSurelyNotSent(error: unknown): boolean {
  if (error instanceof Refusal) return error.code !== "MAYBE_SENT";
  if (!(error instanceof Error)) return false;
  const { syscall, code, cause } = error as NodeJS.ErrnoException;
  if (syscall === "connect" || syscall === "getaddrinfo") return true;
  if (code === "UND_ERR_CONNECT_TIMEOUT") return true;
  // Such an error holds one for each IP address that was tried.
  if (error instanceof AggregateError) return error.errors.every(isSurelyNotSent);
  return isSurelyNotSent(cause);
}

/**
 * Returns the party that couldn't be reached, if that caused the error. Refusals of providers name it in `unreached`. A full disk
 * is such a party, too, so that its jobs run soon after there is room again.
 */
export function unreachedParty(error: unknown): string | undefined {
  if (isDiskFull(error)) return "disk";
  if (error instanceof Refusal) return (error.details as { unreached?: string }).unreached;
  if (!(error instanceof Error) || !isSurelyNotSent(error)) return undefined;
  const { hostname, address, port, errors } = error as Error & Record<string, unknown>;
  if (hostname || address) return [hostname ?? address, port].filter(Boolean).join(":");
  return unreachedParty(Array.isArray(errors) ? errors[0] : error.cause);
}
