/** Updates scheduled emails right before they are sent, and keeps those back whose time has long passed. */
import type { EmailAddress } from "../../domain/api/email.ts";
import type { Job } from "../core/jobs/jobs.ts";
import { type Account, type Tx, update } from "../core/store/account.ts";
import { isTooLate } from "../sending/missed-times.ts";
import { recheckMessage } from "../sending/recheck.ts";
import { nextAllowedTime, releasePlace } from "../sending/workflow-times.ts";
import { mailboxes } from "./mailboxes.ts";
import { isFromMailbox, type OutgoingEmail, outgoingById } from "./outgoing.ts";
import { ownAddressIn, presentAddress, sameAddress } from "./partner.ts";
import { type QueuedEmail, queue, waitingFields } from "./queue.ts";

/**
 * Replaces the contact's former address by the present one. Returns a reason instead if the email must not be sent any
 * more. For automatic emails their area decides that (`recheckedAs`), until the user presses "Send now".
 */
export function toPresentAddress(
  tx: Tx,
  message: OutgoingEmail,
  { isAwaited }: QueuedEmail,
): OutgoingEmail | string {
  const { id, own_address: formerAddress, contact_id, about } = message;
  if (!formerAddress || (about && !isAwaited)) return message;
  const presentOwn = presentAddress(tx, contact_id);
  if (presentOwn === undefined) return "Not sent: the contact was deleted.";
  if (sameAddress(presentOwn, formerAddress)) return message;
  const to: EmailAddress[] = JSON.parse(message.to_json);
  const present = to.flatMap((address) => {
    if (!sameAddress(address.email, formerAddress)) return address;
    return presentOwn ? { ...address, email: presentOwn } : [];
  });
  if (present.length === 0) return "Not sent: the contact has no email address any more.";
  update(tx, "email_messages", id, { to_json: JSON.stringify(present), own_address: presentOwn });
  return outgoingById(tx, id) as OutgoingEmail;
}

const MAILBOX_GONE =
  "Not sent: its mailbox is no longer connected. Send it now to send it from another one, or remove it.";

/**
 * If the mailbox was disconnected, uses the first one instead. But an email that the user has scheduled waits until
 * they press "Send now", because the customer may not know the other address.
 */
export function fromPresentMailbox(
  tx: Tx,
  message: OutgoingEmail,
  { isPlanned, isAwaited }: QueuedEmail,
): OutgoingEmail | string {
  const { id, account_id } = message;
  const all = mailboxes(tx);
  const [first] = all;
  if (!first || !isFromMailbox(message) || all.some((address) => address.id === account_id))
    return message;
  if (isPlanned && !isAwaited) return MAILBOX_GONE;
  const { email_address: from_address, display_name: from_name } = first;
  update(tx, "email_messages", id, { account_id: first.id, from_address, from_name });
  return outgoingById(tx, id) as OutgoingEmail;
}

/** Asks the area of an automatic email whether and to whom it still has to be sent. Returns a reason if it doesn't. */
export function recheckRecipients(
  tx: Tx,
  message: OutgoingEmail,
  payload: QueuedEmail,
): OutgoingEmail | string {
  const to: EmailAddress[] = JSON.parse(message.to_json);
  const present = recheckMessage(tx, {
    channel: "email",
    to: to.map(({ email }) => email),
    about: message.about,
    isByWorkflow: payload.isByWorkflow,
  });
  if (typeof present === "string") {
    releasePlace(tx, "email", { ...message, ...payload });
    return present;
  }
  const to_json = JSON.stringify(
    to.flatMap((address, i) => (present[i] ? { ...address, email: present[i] } : [])),
  );
  if (to_json === message.to_json) return message;
  const own_address = ownAddressIn(tx, message.contact_id, JSON.parse(to_json));
  update(tx, "email_messages", message.id, { to_json, own_address });
  return { ...message, to_json, own_address };
}

export function laterOpenTime(tx: Tx, message: OutgoingEmail, payload: QueuedEmail) {
  const [first]: EmailAddress[] = JSON.parse(message.to_json);
  return nextAllowedTime(tx, "email", first?.email ?? "", { ...message, ...payload });
}

export function postpone(tx: Tx, { kind }: Job, payload: QueuedEmail, dueAt: string): void {
  update(tx, "email_messages", payload.id, { scheduled_send_at: dueAt });
  queue(tx, { ...payload, dueAt, isBulk: kind === "email.bulk" });
}

/**
 * The emails of a bulk send take their turn, which may take hours. They aren't late while others of them are being
 * sent.
 */
export function isLate(account: Account, { bulk_id, scheduled_send_at }: OutgoingEmail): boolean {
  if (!isTooLate(account, scheduled_send_at)) return false;
  const bulk = account.get<{ updated_at: string }>(
    "SELECT updated_at FROM email_bulks WHERE id = ?",
    bulk_id,
  );
  return !bulk || isTooLate(account, bulk.updated_at);
}

/** Sends the other late emails of the same bulk send, too. Returns how many. */
export function sendOthersOfBulk(tx: Tx, { id, bulk_id }: OutgoingEmail): number {
  const selectIfLate = "SELECT id FROM email_messages WHERE id = ? AND problem_code = 'TOO_LATE'";
  if (!bulk_id || !tx.get(selectIfLate, id)) return 0;
  const others = tx.all<{ id: string }>(
    `SELECT id FROM email_messages INDEXED BY email_messages_unsent
     WHERE folder IN ('drafts', 'scheduled', 'outbox-failed') AND deleted_at IS NULL
       AND bulk_id = ? AND problem_code = 'TOO_LATE' AND id <> ?`,
    bulk_id,
    id,
  );
  for (const other of others) {
    update(tx, "email_messages", other.id, waitingFields(tx));
    queue(tx, { id: other.id, dueAt: tx.now, isBulk: true });
  }
  return others.length;
}
