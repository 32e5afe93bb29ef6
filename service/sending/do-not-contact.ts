/**
 * Finds the people who want no messages. The user sees and changes these lists on the pages for email and texts. "Suppressed"
 * email addresses include those that bounced.
 */
import { phoneKey } from "../../domain/phone.ts";
import { optedOut } from "../../domain/rows/sql.ts";
import { permanentRows } from "../core/records/undo.ts";
import { insert, type Tx } from "../core/store/account.ts";
import type { Db } from "../core/store/sqlite.ts";

export const STOPPED = "This person asked to get no more texts.";

/**
 * SQL for all suppressed email addresses, in lower case, each with its reason. An address may be listed more than once.
 * `by_contact` is 1 if the reason is noted at a contact with this address, and 0 if the address itself is on the list.
 */
export const SUPPRESSED_ADDRESSES = `
  SELECT lower(email) AS email, source, created_at AS since, 0 AS by_contact
  FROM email_suppressions WHERE deleted_at IS NULL
  UNION ALL
  SELECT lower(c.email), 'bounced', NULL, 1 FROM tags t
  CROSS JOIN contact_tags l ON l.tag_id = t.id AND l.deleted_at IS NULL
  JOIN contacts c ON c.id = l.contact_id AND c.deleted_at IS NULL AND c.email <> ''
  WHERE t.deleted_at IS NULL AND lower(t.name) = 'bounced'
  UNION ALL
  SELECT lower(c.email), 'unsubscribed', u.created_at, 1 FROM campaign_unsubscribes u
  JOIN contacts c ON c.id = u.contact_id AND c.deleted_at IS NULL AND c.email <> ''
  WHERE u.channel = 'email' AND u.deleted_at IS NULL`;

/**
 * Notes that a contact wants no campaigns by email or text. This is deleted with the contact, so also add the address or
 * number to its own list.
 */
export function unsubscribe(tx: Tx, contact_id: string, channel: "email" | "sms"): void {
  const known = tx.all<{ id: string }>(
    "SELECT id FROM campaign_unsubscribes WHERE contact_id = ? AND channel = ? AND deleted_at IS NULL",
    contact_id,
    channel,
  );
  if (permanentRows(tx, "campaign_unsubscribes", known).length > 0) return;
  insert(tx, "campaign_unsubscribes", { contact_id, channel });
}

export const isSuppressed = (db: Db, email: string): boolean =>
  db.get(`SELECT 1 FROM (${SUPPRESSED_ADDRESSES}) WHERE email = lower(?) LIMIT 1`, email) !==
  undefined;

/** Returns all suppressed addresses in lower case, for a check of many contacts. */
export function suppressedAddresses(db: Db): Set<string> {
  return new Set(db.all<{ email: string }>(SUPPRESSED_ADDRESSES).map(({ email }) => email));
}

/** Returns the keys (`phoneKey`) of all numbers that must get no texts. */
export function optedOutNumbers(db: Db): Set<string> {
  const rows = db.all<{ phone: string }>(
    `SELECT phone_number AS phone FROM comm_optout_contacts WHERE deleted_at IS NULL
     UNION ALL SELECT p.value AS phone ${UNSUBSCRIBED}`,
  );
  return new Set(rows.map(({ phone }) => phoneKey(phone)));
}

export const isNumberOptedOut = (db: Db, phone: string | null): boolean =>
  optedOutNumbers(db).has(phoneKey(phone));

/** True if the contact has opted out with any of their numbers. Use this for messages to many people. */
export const hasOptedOutOfTexts = (db: Db, contactId: string): boolean =>
  db.get(`SELECT 1 FROM contacts c WHERE c.id = ? AND ${optedOut("c", "sms")}`, contactId) !==
  undefined;

/** SQL for the numbers of contacts who unsubscribed from campaigns by text. They get no other texts either. */
export const UNSUBSCRIBED = `
  FROM campaign_unsubscribes u
  JOIN contacts c ON c.id = u.contact_id AND c.deleted_at IS NULL
  JOIN json_each(json_array(c.phone, c.phone_secondary)) p ON p.value <> ''
  WHERE u.channel = 'sms' AND u.deleted_at IS NULL`;
