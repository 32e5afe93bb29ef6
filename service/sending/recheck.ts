/**
 * What was right when it was written may be wrong by the time it leaves: paid, cancelled, moved, or too late to make
 * sense. Whatever goes out by itself, now or later, names the record that it is about:
 *
 *   writeText(tx, { to, body, about: { table: "tasks", id, until: task.due_at } }, remindAt);
 *
 * Right before it is handed over, the area of that record is asked again (`messages`, beside its tables):
 *
 *   tasks: {
 *     …
 *     messages: { again: (tx, { id }) => (isCancelled(tx, id) ? { leftOut: "The appointment was cancelled." } : {}) },
 *   }
 *
 * Who wants no messages isn't written to, whatever the area says.
 */
import { type Refusal, refuse } from "../ground/refusal.ts";
import type { Tx } from "../ground/store/account.ts";
import type { About, Recheck } from "../ground/store/messages.ts";
import { isNumberOptedOut, isSuppressed, STOPPED } from "./do-not-contact.ts";
import type { Channel } from "./suspended.ts";

interface Leaving {
  channel: Channel;
  to: string[];
  /** As it is stored with the message. */
  about: string | null;
  /** Workflows write to nobody who wants no mail; others do, such as with an invoice. */
  isByWorkflow?: boolean;
}

const TOO_LATE = "Left out: by the time it could go, it was too late for it.";
const GONE = "Left out: what it was about was deleted.";

/** Answers the address of each who gets it, null for who doesn't any more, or why nobody does. */
export function recheckMessage(
  tx: Tx,
  { channel, to, about: stored, isByWorkflow }: Leaving,
): (string | null)[] | string {
  const about: About | null = stored === null ? null : JSON.parse(stored);
  const answer = about ? answerOf(tx, about, to[0] ?? "") : {};
  const present = answer.to ? [answer.to, ...to.slice(1)] : to;
  const refusals = present.map((one) => whyUnwanted(tx, { channel, to: one, isByWorkflow }));
  const leftOut = answer.leftOut ?? (refusals.every(Boolean) ? refusals[0]?.message : undefined);
  if (leftOut === undefined) return present.map((one, i) => (refusals[i] ? null : one));
  if (about) tx.tables[about.table]?.messages?.leftOut?.(tx, about, leftOut);
  return leftOut;
}

function answerOf(tx: Tx, about: About, to: string): Recheck {
  if (about.until && about.until <= tx.now) return { leftOut: TOO_LATE };
  const row = `SELECT 1 FROM ${about.table} WHERE id = ? AND deleted_at IS NULL`;
  if (!tx.get(row, about.id)) return { leftOut: GONE };
  return tx.tables[about.table]?.messages?.recheck(tx, about, to) ?? {};
}

/** The refusal for who asked not to be written to. */
export function whyUnwanted(
  tx: Tx,
  { channel, to, isByWorkflow }: { channel: Channel; to: string; isByWorkflow?: boolean },
): Refusal | undefined {
  if (channel === "text" && isNumberOptedOut(tx, to)) return refuse("CONTACT_OPTED_OUT", STOPPED);
  // Who wants no newsletter still gets their invoices, also those that go out by themselves.
  if (isByWorkflow && channel === "email" && isSuppressed(tx, to)) {
    return refuse("CONTACT_OPTED_OUT", "This address is on the do-not-email list.");
  }
  return undefined;
}
