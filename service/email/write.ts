/**
 * Writes emails from the user's mailbox for other areas:
 *
 *   const id = writeEmail(tx, { to: [{ email }], subject, body_text }, reminder_at);
 *   cancelEmail(tx, id);
 *
 * The email is sent at its time, even if the service was restarted meanwhile. Until then it is listed under Scheduled.
 */
import type { EmailAddress } from "../../domain/api/email.ts";
import { refuse } from "../core/refusal.ts";
import { type Tx, update } from "../core/store/account.ts";
import type { Db } from "../core/store/sqlite.ts";
import { admitEmail } from "../sending/gate.ts";
import { optOutRefusal } from "../sending/recheck.ts";
import { sendOthersOfBulk } from "./before-sending.ts";
import { addUnsent, type NewEmail } from "./compose.ts";
import { eraseMessages } from "./conversation.ts";
import { mailboxById } from "./mailboxes.ts";
import { outgoingById } from "./outgoing.ts";
import { type QueuedEmail, queue, unqueue, waitingFields } from "./queue.ts";
import { MAYBE_SENT } from "./sending.ts";

/** Uses the first mailbox if none is named. Refuses with EMAIL_NOT_CONFIGURED if none is connected. */
export interface EmailToWrite extends NewEmail {
  account_id?: string | null;
}

export function writeEmail(
  tx: Tx,
  { account_id, ...given }: EmailToWrite,
  sendAt: string = tx.now,
): string {
  const written = tx.by?.kind === "workflow" ? withoutOptedOut(tx, given) : given;
  const dueAt = admitEmail(tx, written, sendAt);
  const planned = { ...written, scheduled_send_at: dueAt };
  const id = addUnsent(tx, mailboxById(tx, account_id), "scheduled", planned);
  const { by, isForStranger } = tx;
  queue(tx, { id, dueAt, isByWorkflow: by?.kind === "workflow", isForStranger });
  return id;
}

/**
 * Leaves out recipients who have opted out, because workflows still write to the others. If nobody is left, the email
 * is refused later.
 */
function withoutOptedOut(tx: Tx, written: NewEmail): NewEmail {
  const wanted = ({ email: to }: EmailAddress) =>
    !optOutRefusal(tx, { channel: "email", to, isByWorkflow: true });
  const to = written.to.filter(wanted);
  if (to.length === 0) return written;
  return { ...written, to, cc: written.cc?.filter(wanted), bcc: written.bcc?.filter(wanted) };
}

function wasSurelyNotSent(db: Db, id: string): boolean {
  const found = db.get(
    `SELECT id FROM email_messages WHERE id = ? AND deleted_at IS NULL
       AND folder IN ('scheduled', 'outbox-failed') AND problem_code IS NOT 'MAYBE_SENT'`,
    id,
  );
  return found !== undefined;
}

interface SendNowResult {
  others: number;
  /** The email was scheduled, so it would have been sent anyway. */
  waited: boolean;
}

/** Afterwards `whyNotSent` returns the result. */
export function sendEmailNow(tx: Tx, id: string): SendNowResult {
  const message = outgoingById(tx, id);
  if (!message) throw refuse("NOT_FOUND", "This email is no longer there.");
  if (!wasSurelyNotSent(tx, id)) {
    const mayHaveArrived = message.folder === "outbox-failed";
    throw refuse("CONFLICT", mayHaveArrived ? MAYBE_SENT : "This email was already sent.");
  }
  admitEmail(tx, { to: JSON.parse(message.to_json) }, tx.now);
  const others = sendOthersOfBulk(tx, message);
  sendAgain(tx, id, { isAwaited: true });
  return { others, waited: message.folder === "scheduled" };
}

/** After "Send now" has failed, the email still waits for its next try. */
export function keepWaiting(tx: Tx, id: string): void {
  const message = outgoingById(tx, id);
  if (!message || !wasSurelyNotSent(tx, id)) return;
  sendAgain(tx, id, { isPlanned: message.about === null });
}

/** Sends an email again even if it may have arrived. The caller decides that twice is better than never. */
export function sendAgain(tx: Tx, id: string, how: Partial<QueuedEmail> = {}): void {
  unqueue(tx, id);
  update(tx, "email_messages", id, waitingFields(tx));
  queue(tx, { ...how, id, dueAt: tx.now });
}

/** Deletes a draft, or an email that waits or has failed. Refuses for emails that were sent or received. */
export function cancelEmail(tx: Tx, id: string): void {
  const stored = tx.get<{ folder: string; deleted_at: string | null }>(
    "SELECT folder, deleted_at FROM email_messages WHERE id = ?",
    id,
  );
  if (!stored) throw refuse("NOT_FOUND", "This email is no longer there.");
  if (!["drafts", "scheduled", "outbox-failed"].includes(stored.folder)) {
    throw refuse("CONFLICT", "This email was already sent.");
  }
  if (stored.deleted_at) return;
  unqueue(tx, id);
  eraseMessages(tx, [id]);
}
