/**
 * Checks an automatic message again right before it is sent, because it may be wrong by then: the invoice is paid, the
 * appointment is cancelled, or it is too late. Each automatic message names the record that it is about:
 *
 *   writeText(tx, { to, body, about: { table: "tasks", id, until: task.due_at } }, remindAt);
 *
 * The area of that record decides whether the message is still right (`messages`, beside its tables):
 *
 *   tasks: {
 *     …
 *     messages: { recheck: (tx, { id }) => (isCancelled(tx, id) ? { leftOut: "The appointment was cancelled." } : {}) },
 *   }
 *
 * If a reply makes the message wrong, as with "You haven't answered", the area also says so (`waitsForReplies`). People who
 * want no messages get none, whatever the area decides.
 */
import { type Refusal, refuse } from "../core/refusal.ts";
import type { Account, Tx } from "../core/store/account.ts";
import type { About, Recheck } from "../core/store/messages.ts";
import { isNumberOptedOut, isSuppressed, STOPPED } from "./do-not-contact.ts";
import { assertRepliesFetched } from "./replies-fetched.ts";
import type { Channel } from "./suspended.ts";

interface WaitingMessage {
  channel: Channel;
  to: string[];
  /** The record, as the JSON stored with the message. */
  about: string | null;
  /** Only workflows skip suppressed email addresses. An invoice, for example, is sent to them too. */
  isByWorkflow?: boolean;
}

const TOO_LATE = "Left out: by the time it could go, it was too late for it.";
const GONE = "Left out: what it was about was deleted.";

/**
 * Call this before `recheckMessage`. Refuses while replies may not be fetched yet, if the message depends on them. They may come
 * by text and by email, whichever way the message is sent.
 */
export async function assertNoReplyMissed(account: Account, stored: string | null): Promise<void> {
  const about: About | null = stored === null ? null : JSON.parse(stored);
  const maxWait = about && account.tables[about.table]?.messages?.waitsForReplies?.(account, about);
  if (maxWait) await assertRepliesFetched(account, maxWait);
}

/**
 * Returns the address of each recipient, with null for those who must not get the message any more. If nobody should get it,
 * returns the reason.
 */
export function recheckMessage(
  tx: Tx,
  { channel, to, about: stored, isByWorkflow }: WaitingMessage,
): (string | null)[] | string {
  const about: About | null = stored === null ? null : JSON.parse(stored);
  const check = about ? recheckRecord(tx, about, to[0] ?? "") : {};
  const recipients = check.to ? [check.to, ...to.slice(1)] : to;
  const refusals = recipients.map((to) => optOutRefusal(tx, { channel, to, isByWorkflow }));
  const leftOut = check.leftOut ?? (refusals.every(Boolean) ? refusals[0]?.message : undefined);
  if (leftOut === undefined) return recipients.map((to, i) => (refusals[i] ? null : to));
  noteLeftOut(tx, stored, leftOut);
  return leftOut;
}

/** Tells the area of an automatic message why it wasn't sent. */
export function noteLeftOut(tx: Tx, stored: string | null, reason: string): void {
  const about: About | null = stored === null ? null : JSON.parse(stored);
  if (about) tx.tables[about.table]?.messages?.leftOut?.(tx, about, reason);
}

function recheckRecord(tx: Tx, about: About, to: string): Recheck {
  if (about.until && about.until <= tx.now) return { leftOut: TOO_LATE };
  const row = `SELECT 1 FROM ${about.table} WHERE id = ? AND deleted_at IS NULL`;
  if (!tx.get(row, about.id)) return { leftOut: GONE };
  return tx.tables[about.table]?.messages?.recheck(tx, about, to) ?? {};
}

/** Returns a refusal if the person wants no such messages. */
export function optOutRefusal(
  tx: Tx,
  { channel, to, isByWorkflow }: { channel: Channel; to: string; isByWorkflow?: boolean },
): Refusal | undefined {
  if (channel === "text" && isNumberOptedOut(tx, to)) return refuse("CONTACT_OPTED_OUT", STOPPED);
  // People who unsubscribed from newsletters still get their invoices, even automatic ones.
  if (isByWorkflow && channel === "email" && isSuppressed(tx, to)) {
    return refuse("CONTACT_OPTED_OUT", "This address is on the do-not-email list.");
  }
  return undefined;
}
