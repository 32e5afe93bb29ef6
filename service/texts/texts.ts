/** Reads and adds texts, and records them in the activity log and as events. */
import type { SmsMessage, TextMedium } from "../../domain/api/texts.ts";
import type { EventPayloads } from "../../domain/events.ts";
import { phoneKey } from "../../domain/phone.ts";
import { columnList, columnsOf, contactName, lastTenDigits } from "../../domain/rows/sql.ts";
import { countSmsSegments } from "../../domain/segments.ts";
import { findContact, partnerDetails } from "../contacts/contacts.ts";
import { listen } from "../core/jobs/events.ts";
import { refuse } from "../core/refusal.ts";
import { typedPhone } from "../core/settings/country.ts";
import { deletionStamp, insert, restamp, type Tx } from "../core/store/account.ts";
import { recordChange } from "../core/store/change.ts";
import type { Db } from "../core/store/sqlite.ts";

/**
 * Texts that wait for their time, or for their turn in a bulk send. The plus makes SQLite use the small index of
 * waiting texts.
 */
export const WAITING = "status IN ('scheduled', 'queued') AND +twilio_sid IS NULL";

const COLUMNS = columnList<SmsMessage>(
  columnsOf("sms_messages", [
    "id",
    "user_id",
    "thread_key",
    "contact_id",
    "direction",
    "body",
    "from_number",
    "to_number",
    "twilio_sid",
    "status",
    "error_code",
    "error_message",
    "problem_code",
    "segments",
    "sent_at",
    "scheduled_send_at",
    "media_json",
    "created_at",
    "updated_at",
  ]),
);

export function findText(db: Db, id: string): SmsMessage | undefined {
  return textsWhere(db, "id = ?", id)[0];
}

export function textById(db: Db, id: string): SmsMessage {
  const text = findText(db, id);
  if (!text) throw refuse("NOT_FOUND", "This text is no longer there.");
  return text;
}

export function textsWhere(db: Db, condition: string, ...args: (string | number)[]): SmsMessage[] {
  return db.all(
    `SELECT ${COLUMNS} FROM sms_messages WHERE deleted_at IS NULL AND ${condition}`,
    ...args,
  );
}

type NewRow = Pick<SmsMessage, "contact_id" | "direction" | "body" | "from_number" | "to_number"> &
  Partial<
    Pick<
      SmsMessage,
      | "id"
      | "status"
      | "twilio_sid"
      | "sent_at"
      | "scheduled_send_at"
      | "created_at"
      | "error_message"
    >
  > & {
    template?: string;
    about?: string | null;
    media?: readonly Pick<TextMedium, "content_type">[];
  };

export function addText(tx: Tx, { media = [], ...text }: NewRow): string {
  const { contact_id, direction, from_number, to_number, body } = text;
  const partner = direction === "inbound" ? from_number : to_number;
  return insert(tx, "sms_messages", {
    sent_at: tx.now,
    created_at: tx.now,
    segments: countSmsSegments(body).segments,
    ...text,
    thread_key: contact_id ? `c:${contact_id}` : `p:${partner}`,
    media_json:
      media.length > 0 ? JSON.stringify(media.map(({ content_type }) => ({ content_type }))) : null,
  });
}

/** `seen` is the newest text that the user has seen. Later ones stay, because nobody has read them. */
export function deleteConversation(tx: Tx, thread: string, seen?: string): void {
  const texts = tx.all<{ id: string }>(
    `SELECT id FROM sms_messages WHERE thread_key = ? AND deleted_at IS NULL
       AND created_at <= coalesce((SELECT created_at FROM sms_messages WHERE id = ?), created_at)`,
    thread,
    seen,
  );
  const ids = texts.map(({ id }) => id);
  restamp(tx, "sms_messages", "id", ids, { from: null, to: deletionStamp(tx) });
}

export function markRead(tx: Tx, thread: string): void {
  tx.run(
    `UPDATE sms_messages SET status = 'read', updated_at = ?
     WHERE thread_key = ? AND direction = 'inbound' AND status IS NOT 'read' AND deleted_at IS NULL`,
    tx.now,
    thread,
  );
}

export interface NamedContact {
  id: string;
  name: string;
}

/**
 * If several contacts share the number, returns the one who was texted last, because the reply is probably theirs.
 * Otherwise returns the oldest.
 */
export const contactByPhone = (db: Db, phone: string | null): NamedContact | undefined =>
  contactsByPhone(db, phone)[0];

/** Returns all contacts with the number, in the same order. */
export function contactsByPhone(db: Db, phone: string | null): NamedContact[] {
  const key = phoneKey((phone && typedPhone(db, phone)) || phone);
  // Short codes belong to no contact.
  if (key.length < 7) return [];
  // One search by each index; a single condition with OR would read every contact.
  const reachedBy = (column: string) =>
    `SELECT id, ${contactName("contacts")} AS name, created_at FROM contacts
     WHERE deleted_at IS NULL AND substr(${column}, -10) = ?1`;
  return db.all(
    `SELECT id, name FROM (${reachedBy("phone_digits")} UNION ${reachedBy("phone_secondary_digits")}) c
     ORDER BY (
       SELECT sent_at FROM sms_messages
       WHERE contact_id = c.id AND direction = 'outbound' AND twilio_sid IS NOT NULL AND deleted_at IS NULL
       ORDER BY sent_at DESC LIMIT 1) DESC, created_at, id`,
    key,
  );
}

const PARTNER_NUMBER = "iif(direction = 'inbound', from_number, to_number)";

/**
 * Takes texts away from contacts that an undone import has created or given a wrong number. The next contact with the
 * number gets them. Texts that wait to be sent stay.
 */
export function unlinkTexts(tx: Tx, contactIds: string[], phone?: string): void {
  const condition = `contact_id IN (SELECT value FROM json_each(?1)) AND deleted_at IS NULL
    AND (${WAITING}) IS NOT TRUE AND ${lastTenDigits(PARTNER_NUMBER)} IS coalesce(?2, ${lastTenDigits(PARTNER_NUMBER)})`;
  const args = [JSON.stringify(contactIds), phone && phoneKey(phone)];
  tx.run(
    `UPDATE activity SET metadata = json_patch(metadata, ?3)
     WHERE entity_type = 'sms' AND entity_id IN (SELECT id FROM sms_messages WHERE ${condition})`,
    ...args,
    JSON.stringify(partnerDetails(tx, null)),
  );
  tx.run(
    `UPDATE sms_messages SET contact_id = NULL, thread_key = 'p:' || ${PARTNER_NUMBER}, updated_at = ?3
     WHERE ${condition}`,
    ...args,
    tx.now,
  );
}

/** Gives a contact the texts that were exchanged with its number before. */
export const onContactSaved = listen(
  ["contact.created", "contact.updated", "contact.restored", "contact.imported"],
  (tx, { entity_id: id }) => {
    const contact = findContact(tx, id);
    const keys = [contact?.phone, contact?.phone_secondary].flatMap((phone) =>
      phone && contactByPhone(tx, phone)?.id === id ? [`p:${phone}`] : [],
    );
    const isStranger = "thread_key = ? AND +contact_id IS NULL";
    for (const key of keys) {
      tx.run(
        `UPDATE activity SET metadata = json_patch(metadata, ?)
         WHERE entity_type = 'sms' AND entity_id IN (SELECT id FROM sms_messages WHERE ${isStranger})`,
        JSON.stringify(partnerDetails(tx, id)),
        key,
      );
      tx.run(
        `UPDATE sms_messages SET contact_id = ?, thread_key = ?, updated_at = ? WHERE ${isStranger}`,
        id,
        `c:${id}`,
        tx.now,
        key,
      );
    }
  },
  {
    wants: ({ payload: { phone, phone_secondary } }, db) =>
      db.get(
        "SELECT 1 FROM sms_messages WHERE thread_key IN (?, ?) AND +contact_id IS NULL LIMIT 1",
        `p:${phone}`,
        `p:${phone_secondary}`,
      ),
  },
);

type TextEvent = Extract<keyof EventPayloads, `sms.${string}`>;

/** The log shows only texts that were sent or received. Their status is shown with the text itself. */
export function logText(tx: Tx, id: string, event: TextEvent): void {
  const { problem_code: _, ...text } = textById(tx, id);
  const partner = partnerDetails(tx, text.contact_id);
  const action = event.slice("sms.".length);
  const { body, from_number, to_number } = text;
  recordChange(tx, {
    entity: "sms",
    id,
    action,
    logged: action === "sent" || action === "received",
    metadata: {
      ...partner,
      from: from_number,
      to: to_number,
      preview: body.slice(0, 200),
    },
    event,
    payload: { ...text, contact_name: partner.contact_name },
  });
}
