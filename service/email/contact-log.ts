/** How a message becomes known: in its contact's history, and to workflows and webhooks. */
import type { EmailEvent } from "../../domain/events.ts";
import { noteContacted, partnerDetails } from "../contacts/contacts.ts";
import { insert, type Tx } from "../ground/store/account.ts";
import { change } from "../ground/store/change.ts";
import type { Db } from "../ground/store/sqlite.ts";

const PREVIEW = 200;

interface Told extends Omit<EmailEvent, "to" | "preview"> {
  direction: "inbound" | "outbound";
  to_json: string;
  body_text: string | null;
}

function messageToTell(db: Db, id: string): Told {
  return db.get<Told>(
    `SELECT id, account_id, thread_id, contact_id, direction, from_address, from_name, to_json, subject,
       received_at, body_text FROM email_messages WHERE id = ?`,
    id,
  ) as Told;
}

/** A line in the history of the contact and their company, at the time of the message. */
export function logOnContact(tx: Tx, id: string): void {
  const { contact_id, direction, subject, received_at } = messageToTell(tx, id);
  const isSent = direction === "outbound";
  insert(tx, "activity", {
    entity_type: "email",
    entity_id: id,
    action: isSent ? "sent" : "received",
    metadata: JSON.stringify({ subject, ...partnerDetails(tx, contact_id) }),
    occurred_at: received_at,
  });
  if (isSent && contact_id) noteContacted(tx, contact_id, received_at);
}

/** For what nobody waited to see sent. */
export function logUndelivered(
  tx: Tx,
  { contact_id, to_json }: Pick<Told, "contact_id" | "to_json">,
  reason: string,
): void {
  if (!contact_id) return;
  const metadata = { email: firstOf(to_json), reason };
  change(tx, { entity: "contact", id: contact_id, action: "email_delivery_failed", metadata });
}

/** The contact that a message is about is the first whom it goes to. */
export const firstOf = (to_json: string): string | undefined => JSON.parse(to_json)[0]?.email;

export function tell(tx: Tx, id: string, event: "email.sent" | "email.received"): void {
  const { to_json, body_text, direction: _, ...told } = messageToTell(tx, id);
  const to = (JSON.parse(to_json) as { email: string }[]).map(({ email }) => email);
  const preview = previewOf(body_text);
  change(tx, {
    entity: "email",
    id,
    action: event,
    logged: false,
    event,
    payload: { ...told, to, preview },
  });
}

/** The beginning of a text in one line. */
export function previewOf(text: string | null): string {
  return (text ?? "")
    .slice(0, PREVIEW * 10)
    .replace(/\s+/g, " ")
    .trim()
    .slice(0, PREVIEW);
}
