/**
 * Whoever runs the service can suspend what an account sends. People are refused at once; what goes out by itself stays
 * where it is, and the jobs that send it ask again until it may.
 */
import { type JobContext, schedule } from "../ground/jobs/jobs.ts";
import { refuse } from "../ground/refusal.ts";
import type { Tx } from "../ground/store/account.ts";
import type { Db } from "../ground/store/sqlite.ts";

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

const A_WHILE = 10 * 60_000;

/** For jobs that send: what ends them while they may not, until they are asked again. */
export function heldBack(
  { account, job, payload }: Pick<JobContext<object>, "account" | "job" | "payload">,
  channel: Channel,
): ((tx: Tx) => void) | undefined {
  if (!isSuspended(account, channel)) return undefined;
  const { kind, key, lane } = job;
  return (tx) => schedule(tx, { kind, key, dueAt: A_WHILE, payload, lane: lane ?? undefined });
}

/** Whether nobody waits for it: a person acts, or an assistant on their word, or else it goes out by itself. */
const isAutomatic = ({ by }: Tx): boolean => by !== undefined && by.kind !== "assistant";

/** For people; workflows and campaigns write on, and their messages wait. */
export function assertNotSuspended(tx: Tx, channel: Channel): void {
  if (isAutomatic(tx) || !isSuspended(tx, channel)) return;
  const what = { text: "send texts", email: "send emails", call: "place calls" }[channel];
  throw refuse(
    "SUSPENDED",
    `This account can't ${what} at the moment. Ask whoever runs your service.`,
  );
}
