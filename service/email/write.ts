/**
 * E-mails that other areas make necessary, from the user's own mailbox:
 *
 *   const id = writeEmail(tx, { to: [{ email }], subject, body_text }, reminder_at);
 *   takeBackEmail(tx, id);
 *
 * It goes out at its time, however often the service ends in between, and stands under Scheduled until then.
 */
import type { EmailAddress } from "../../domain/api/email.ts";
import { refuse } from "../ground/refusal.ts";
import { type Tx, update } from "../ground/store/account.ts";
import type { Db } from "../ground/store/sqlite.ts";
import { whyUnwanted } from "../sending/again.ts";
import { admitEmail } from "../sending/gate.ts";
import { addUnsent, type Written } from "./compose.ts";
import { mailboxById } from "./mailboxes.ts";
import { outgoingById } from "./outgoing.ts";
import { sendOthersOfBulk } from "./planned.ts";
import { type Queued, queue, unqueue, waitingNow } from "./queue.ts";
import { eraseMessages } from "./reading.ts";
import { MAYBE_SENT } from "./sending.ts";

/** The first mailbox, unless one is named. Refuses with EMAIL_NOT_CONFIGURED where none is connected. */
export interface EmailToWrite extends Written {
  account_id?: string | null;
}

export function writeEmail(
  tx: Tx,
  { account_id, ...given }: EmailToWrite,
  sendAt: string = tx.now,
): string {
  const written = tx.by?.kind === "workflow" ? withoutUnwanted(tx, given) : given;
  const dueAt = admitEmail(tx, written, sendAt);
  const planned = { ...written, scheduled_send_at: dueAt };
  const id = addUnsent(tx, mailboxById(tx, account_id), "scheduled", planned);
  const { by, isForStranger } = tx;
  queue(tx, { id, dueAt, isByWorkflow: by?.kind === "workflow", isForStranger });
  return id;
}

/** Workflows write to nobody who wants no mail, but to the others. When nobody is left, it is refused. */
function withoutUnwanted(tx: Tx, written: Written): Written {
  const wanted = ({ email: to }: EmailAddress) =>
    !whyUnwanted(tx, { channel: "email", to, isByWorkflow: true });
  const to = written.to.filter(wanted);
  if (to.length === 0) return written;
  return { ...written, to, cc: written.cc?.filter(wanted), bcc: written.bcc?.filter(wanted) };
}

/** It waits or has failed, and nobody can have got it. */
function wasSurelyNotSent(db: Db, id: string): boolean {
  const found = db.get(
    `SELECT id FROM email_messages WHERE id = ? AND deleted_at IS NULL
       AND folder IN ('scheduled', 'outbox-failed') AND problem_code IS NOT 'MAYBE_SENT'`,
    id,
  );
  return found !== undefined;
}

interface SentNow {
  /** How many others go along. */
  others: number;
  /** It would have gone by itself. */
  waited: boolean;
}

/** What waits or has failed is tried at once. `whyNotSent` tells how that went. */
export function sendEmailNow(tx: Tx, id: string): SentNow {
  const message = outgoingById(tx, id);
  if (!message) throw refuse("NOT_FOUND", "This email is no longer there.");
  if (!wasSurelyNotSent(tx, id)) {
    const isOpen = message.folder === "outbox-failed";
    throw refuse("CONFLICT", isOpen ? MAYBE_SENT : "This email was already sent.");
  }
  admitEmail(tx, { to: JSON.parse(message.to_json) }, tx.now);
  const others = sendOthersOfBulk(tx, message);
  sendAgain(tx, id, { isAwaited: true });
  return { others, waited: message.folder === "scheduled" };
}

/** Who pressed "Send now" in vain doesn't keep it from going by itself later. */
export function waitOn(tx: Tx, id: string): void {
  const message = outgoingById(tx, id);
  if (!message || !wasSurelyNotSent(tx, id)) return;
  sendAgain(tx, id, { isPlanned: message.about === null });
}

/** Also what may have arrived already: the caller decides that twice is better than never. */
export function sendAgain(tx: Tx, id: string, how: Partial<Queued> = {}): void {
  unqueue(tx, id);
  update(tx, "email_messages", id, waitingNow(tx));
  queue(tx, { ...how, id, dueAt: tx.now });
}

/** Drafts, and what waits or has failed. What was sent or received is no longer the user's to take back. */
export function takeBackEmail(tx: Tx, id: string): void {
  const known = tx.get<{ folder: string; deleted_at: string | null }>(
    "SELECT folder, deleted_at FROM email_messages WHERE id = ?",
    id,
  );
  if (!known) throw refuse("NOT_FOUND", "This email is no longer there.");
  if (!["drafts", "scheduled", "outbox-failed"].includes(known.folder)) {
    throw refuse("CONFLICT", "This email was already sent.");
  }
  if (known.deleted_at) return;
  unqueue(tx, id);
  eraseMessages(tx, [id]);
}
