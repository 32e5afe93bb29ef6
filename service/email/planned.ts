/** What a person has planned for later: it goes to whom it concerns then, and not unasked when its time has long passed. */
import type { EmailAddress } from "../../domain/api/email.ts";
import type { Job } from "../ground/jobs/jobs.ts";
import { type Account, type Tx, update } from "../ground/store/account.ts";
import { askAgain } from "../sending/again.ts";
import { isTooLate } from "../sending/late.ts";
import { nextHours } from "../sending/placing.ts";
import { mailboxes } from "./mailboxes.ts";
import { isFromMailbox, type Outgoing, outgoingById } from "./outgoing.ts";
import { ownAddressIn, presentAddress, sameAddress } from "./partner.ts";
import { type Queued, queue, waitingNow } from "./queue.ts";

/**
 * The message as its contact gets it by now. Answers why it doesn't go out any more, where that is so. Of what goes out by
 * itself its area decides (`recheckedAs`), until somebody presses "Send now".
 */
export function toPresentAddress(
  tx: Tx,
  message: Outgoing,
  { isAwaited }: Queued,
): Outgoing | string {
  const { id, own_address: known, contact_id, about } = message;
  if (!known || (about && !isAwaited)) return message;
  const own = presentAddress(tx, contact_id);
  if (own === undefined) return "Not sent: the contact was deleted.";
  if (!own || sameAddress(own, known)) return message;
  const to: EmailAddress[] = JSON.parse(message.to_json);
  const present = to.map((one) => (sameAddress(one.email, known) ? { ...one, email: own } : one));
  update(tx, "email_messages", id, { to_json: JSON.stringify(present), own_address: own });
  return outgoingById(tx, id) as Outgoing;
}

const MAILBOX_GONE =
  "Not sent: its mailbox is no longer connected. Send it now to send it from another one, or remove it.";

/**
 * Where its mailbox is no longer connected, the first one takes over. What a person planned waits for their press: the
 * customer would get it from an address that they may not know.
 */
export function fromPresentMailbox(
  tx: Tx,
  message: Outgoing,
  { isPlanned, isAwaited }: Queued,
): Outgoing | string {
  const { id, account_id } = message;
  const all = mailboxes(tx);
  const [first] = all;
  if (!first || !isFromMailbox(message) || all.some((one) => one.id === account_id)) return message;
  if (isPlanned && !isAwaited) return MAILBOX_GONE;
  const { email_address: from_address, display_name: from_name } = first;
  update(tx, "email_messages", id, { account_id: first.id, from_address, from_name });
  return outgoingById(tx, id) as Outgoing;
}

/** What goes out by itself, as it is and to whom it goes by now. Answers why it doesn't any more, where that is so. */
export function askedAgain(tx: Tx, message: Outgoing, { isByWorkflow }: Queued): Outgoing | string {
  const to: EmailAddress[] = JSON.parse(message.to_json);
  const present = askAgain(tx, {
    channel: "email",
    to: to.map(({ email }) => email),
    about: message.about,
    isByWorkflow,
  });
  if (typeof present === "string") return present;
  const to_json = JSON.stringify(
    to.flatMap((one, i) => (present[i] ? { ...one, email: present[i] } : [])),
  );
  if (to_json === message.to_json) return message;
  const own_address = ownAddressIn(tx, message.contact_id, JSON.parse(to_json));
  update(tx, "email_messages", message.id, { to_json, own_address });
  return { ...message, to_json, own_address };
}

export function laterHours(tx: Tx, message: Outgoing, payload: Queued) {
  const [first]: EmailAddress[] = JSON.parse(message.to_json);
  return nextHours(tx, "email", first?.email ?? "", { ...message, ...payload });
}

export function putOff(tx: Tx, { kind }: Job, payload: Queued, dueAt: string): void {
  update(tx, "email_messages", payload.id, { scheduled_send_at: dueAt });
  queue(tx, { ...payload, dueAt, isBulk: kind === "email.bulk" });
}

/** Of a bulk send, each one leaves in its turn, which may be hours later. So long as others do, it isn't late. */
export function isLate(account: Account, { bulk_id, scheduled_send_at }: Outgoing): boolean {
  if (!isTooLate(account, scheduled_send_at)) return false;
  const bulk = account.get<{ updated_at: string }>(
    "SELECT updated_at FROM email_bulks WHERE id = ?",
    bulk_id,
  );
  return !bulk || isTooLate(account, bulk.updated_at);
}

/** What was late together is sent together: answers how many others of the same bulk send go along. */
export function sendOthersOfBulk(tx: Tx, { id, bulk_id }: Outgoing): number {
  const late = "SELECT id FROM email_messages WHERE id = ? AND problem_code = 'TOO_LATE'";
  if (!bulk_id || !tx.get(late, id)) return 0;
  const others = tx.all<{ id: string }>(
    `SELECT id FROM email_messages INDEXED BY email_messages_unsent
     WHERE folder IN ('drafts', 'scheduled', 'outbox-failed') AND deleted_at IS NULL
       AND bulk_id = ? AND problem_code = 'TOO_LATE' AND id <> ?`,
    bulk_id,
    id,
  );
  for (const other of others) {
    update(tx, "email_messages", other.id, waitingNow(tx));
    queue(tx, { id: other.id, dueAt: tx.now, isBulk: true });
  }
  return others.length;
}
