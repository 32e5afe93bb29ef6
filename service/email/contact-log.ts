/** Adds messages to the history of their contact, and publishes their events to workflows and webhooks. */
import type { EmailEvent } from "../../domain/events.ts";
import { noteContacted, partnerDetails } from "../contacts/contacts.ts";
import { insert, type Tx } from "../core/store/account.ts";
import { recordChange } from "../core/store/change.ts";
import type { Db } from "../core/store/sqlite.ts";

const PREVIEW_LENGTH = 200;

interface MessageToLog extends Omit<EmailEvent, "to" | "preview"> {
  direction: "inbound" | "outbound";
  to_json: string;
  body_text: string | null;
}

function messageToLog(db: Db, id: string): MessageToLog {
  return db.get<MessageToLog>(
    `SELECT id, account_id, thread_id, contact_id, direction, from_address, from_name, to_json, subject,
       received_at, body_text FROM email_messages WHERE id = ?`,
    id,
  ) as MessageToLog;
}

/** Adds an entry for the contact and their company, at the time of the message. */
export function logOnContact(tx: Tx, id: string): void {
  const { contact_id, direction, subject, received_at } = messageToLog(tx, id);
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

/** Logs an email that failed while no user waited for it. */
export function logUndelivered(
  tx: Tx,
  { contact_id, to_json }: Pick<MessageToLog, "contact_id" | "to_json">,
  reason: string,
): void {
  if (!contact_id) return;
  const metadata = { email: firstRecipient(to_json), reason };
  recordChange(tx, {
    entity: "contact",
    id: contact_id,
    action: "email_delivery_failed",
    metadata,
  });
}

/** The contact of a sent message is its first recipient. */
export const firstRecipient = (to_json: string): string | undefined =>
  JSON.parse(to_json)[0]?.email;

export function publishEmailEvent(
  tx: Tx,
  id: string,
  event: "email.sent" | "email.received",
): void {
  const { to_json, body_text, direction: _, ...payload } = messageToLog(tx, id);
  const to = (JSON.parse(to_json) as { email: string }[]).map(({ email }) => email);
  const preview = previewOf(body_text);
  recordChange(tx, {
    entity: "email",
    id,
    action: event,
    logged: false,
    event,
    payload: { ...payload, to, preview },
  });
}

export function previewOf(text: string | null): string {
  return (text ?? "")
    .slice(0, PREVIEW_LENGTH * 10)
    .replace(/\s+/g, " ")
    .trim()
    .slice(0, PREVIEW_LENGTH);
}
