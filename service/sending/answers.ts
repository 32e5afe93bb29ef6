/** Finds out whether a contact has answered, or made an appointment, since a message to them. */
import type { Db } from "../core/store/sqlite.ts";

/** Counts meetings that the guest has booked, and those that the shop has entered. */
export const hasMeetingSince = (db: Db, contactId: string | null, since: string): boolean =>
  db.get(
    `SELECT 1 FROM tasks
     WHERE contact_id = ? AND kind = 'meeting' AND created_at > ? AND deleted_at IS NULL LIMIT 1`,
    contactId,
    since,
  ) !== undefined;

/**
 * Finds any text or email from the contact, except automatic replies. Uses the time at which it was written, because it may
 * be fetched much later. A message from a number or address that several contacts share counts for all of them.
 */
export const hasWrittenSince = (db: Db, contactId: string | null, since: string): boolean =>
  [TEXT_SINCE, EMAIL_SINCE].some((written) => db.get(written, contactId, since) !== undefined);

const OWN_NUMBERS = `SELECT substr(n.value, -10) FROM contacts c, json_each(json_array(phone_digits, phone_secondary_digits)) n
  WHERE c.id = ?1 AND length(n.value) >= 7`;
const withNumber = (column: string) =>
  `SELECT id FROM contacts WHERE deleted_at IS NULL AND substr(${column}, -10) IN (${OWN_NUMBERS})`;

const TEXT_SINCE = `SELECT 1 FROM sms_messages
  WHERE contact_id IN (
      SELECT ?1 UNION ALL ${withNumber("phone_digits")} UNION ALL ${withNumber("phone_secondary_digits")})
    AND direction = 'inbound' AND coalesce(sent_at, created_at) > ?2
  LIMIT 1`;

const INBOUND_EMAIL = "direction = 'inbound' AND received_at > ?2 AND NOT is_automatic";
const EMAIL_SINCE = `SELECT 1 FROM email_messages WHERE contact_id = ?1 AND ${INBOUND_EMAIL}
  UNION ALL
  SELECT 1 FROM email_messages
  WHERE lower(from_address) = (SELECT lower(trim(email)) FROM contacts WHERE id = ?1 AND email <> '')
    AND deleted_at IS NULL AND ${INBOUND_EMAIL}
  LIMIT 1`;
