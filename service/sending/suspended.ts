/**
 * The administrator of a service can suspend the sending of an account. People get an error at once. Automatic messages wait,
 * and their jobs try again until sending is allowed.
 */
import { type JobContext, schedule } from "../core/jobs/jobs.ts";
import { refuse } from "../core/refusal.ts";
import type { Tx } from "../core/store/account.ts";
import type { Db } from "../core/store/sqlite.ts";

export type Channel = "text" | "email" | "call";

const KEY = "suspended";

export function isSuspended(db: Db, channel: Channel): boolean {
  const row = db.get<{ value: string }>("SELECT value FROM meta WHERE key = ?", KEY);
  return (row?.value.split(" ") ?? []).includes(channel);
}

export function suspend(tx: Tx, channels: Channel[]): void {
  tx.run("DELETE FROM meta WHERE key = ?", KEY);
  if (channels.length > 0) tx.run("INSERT INTO meta VALUES (?, ?)", KEY, channels.join(" "));
}

const RETRY_MS = 10 * 60_000;

/** Call this in jobs that send. If it returns a function, return that from the job, which then runs again later. */
export function waitIfSuspended(
  { account, job, payload }: Pick<JobContext<object>, "account" | "job" | "payload">,
  channel: Channel,
): ((tx: Tx) => void) | undefined {
  if (!isSuspended(account, channel)) return undefined;
  const { kind, key, lane } = job;
  return (tx) => schedule(tx, { kind, key, dueAt: RETRY_MS, payload, lane: lane ?? undefined });
}

/** True unless the user acts, or an assistant that the user told to. */
const isAutomatic = ({ by }: Tx): boolean => by !== undefined && by.kind !== "assistant";

/** Refuses people and assistants. Workflows and campaigns may go on, because their messages wait. */
export function assertNotSuspended(tx: Tx, channel: Channel): void {
  if (isAutomatic(tx) || !isSuspended(tx, channel)) return;
  const what = { text: "send texts", email: "send emails", call: "place calls" }[channel];
  throw refuse(
    "SUSPENDED",
    `This account can't ${what} at the moment. Ask whoever runs your service.`,
  );
}
