/**
 * Groups messages into conversations. Replies name the messages that they follow. These may be read later, because old
 * emails are read from the newest to the oldest. Since anybody can name anything, an unknown reference only joins
 * emails that also have a person in common, besides the shop.
 */
import { randomUUIDv7 } from "node:crypto";
import type { EmailAddress } from "../../domain/api/email.ts";
import type { Tx } from "../core/store/account.ts";
import { sameAddress } from "./partner.ts";
import type { ReceivedMail } from "./read-mail.ts";
import { PARTNER, REPLY_TO } from "./schema.ts";

export interface ThreadKeys {
  account_id: string;
  header_id: string | null;
  /** The ids of the messages that it follows, oldest first. */
  references: string[];
  /** The sender, or the people whom the user wrote to. */
  partners: EmailAddress[];
  /** All recipients, among them maybe other addresses of the shop. */
  people: EmailAddress[];
}

/** If the message connects several conversations, these become one. */
export function threadOf(tx: Tx, keys: ThreadKeys): string {
  const rows = [...byReference(tx, keys), ...byCommonRoot(tx, keys), ...inOtherMailboxes(tx, keys)];
  const [first, ...others] = [...new Set(rows.map((row) => row.thread_id))].sort();
  if (!first) return randomUUIDv7();
  for (const other of others) {
    tx.run("UPDATE email_messages SET thread_id = ? WHERE thread_id = ?", first, other);
  }
  return first;
}

/**
 * Forms on other websites use the same sender for everybody, and name the person as Reply-To. A mailing list may name
 * itself there, and is then also among the recipients.
 */
export function writerOf({ from, replyTo, to, cc }: ReceivedMail): EmailAddress | null {
  const [asked] = replyTo;
  const isGroup = [...to, ...cc].some(({ email }) => asked && sameAddress(email, asked.email));
  return asked && !isGroup ? asked : from;
}

interface ThreadRow {
  thread_id: string;
}

const byReference = (tx: Tx, { account_id, header_id, references }: ThreadKeys): ThreadRow[] =>
  tx.all<ThreadRow>(
    `SELECT thread_id FROM email_messages WHERE account_id = ?1 AND header_id IN (SELECT value FROM json_each(?2))
     UNION
     SELECT thread_id FROM email_messages WHERE account_id = ?1 AND thread_root = ?3`,
    account_id,
    JSON.stringify([header_id, ...references]),
    header_id,
  );

/** SQL that does the same for stored messages (`writerOf`). */
const WRITER = `iif(
  direction = 'inbound' AND instr(lower(concat(to_json, cc_json)), concat('"', ${REPLY_TO}, '"')) = 0,
  coalesce(${REPLY_TO}, ${PARTNER}), ${PARTNER})`;

/** Some programs give thousands of emails the same first reference. */
const MAX_WITH_SAME_ROOT = 200;

/** Finds messages that follow the same unknown message and have a person in common. */
const byCommonRoot = (
  tx: Tx,
  { account_id, references, partners, people }: ThreadKeys,
): ThreadRow[] =>
  tx.all<ThreadRow>(
    `SELECT thread_id FROM (
       SELECT thread_id, ${WRITER} AS partner, to_json, cc_json FROM email_messages
       WHERE account_id = ? AND thread_root = ? ORDER BY rowid DESC LIMIT ${MAX_WITH_SAME_ROOT})
     WHERE partner IN (SELECT value FROM json_each(?)) OR EXISTS (
       SELECT lower(value ->> 'email') FROM json_each(to_json)
       UNION ALL SELECT lower(value ->> 'email') FROM json_each(cc_json)
       INTERSECT SELECT value FROM json_each(?))`,
    account_id,
    references[0] ?? null,
    addressesOf([...partners, ...people]),
    addressesOf(partners),
  );

const addressesOf = (people: EmailAddress[]): string =>
  JSON.stringify(people.map(({ email }) => email.toLowerCase()));

/**
 * Finds the conversation in other mailboxes. The user may reply from another mailbox than the customer wrote to, and
 * customers reply to invoices that the service has sent. A message to two mailboxes has a conversation in each.
 */
const inOtherMailboxes = (tx: Tx, { account_id, references, people }: ThreadKeys): ThreadRow[] =>
  tx.all<ThreadRow>(
    `SELECT m.thread_id FROM email_messages m LEFT JOIN email_accounts a ON a.id = m.account_id
     WHERE m.header_id IN (SELECT value FROM json_each(?1)) AND m.account_id IS NOT ?2
       AND coalesce(lower(a.email_address), '') NOT IN (SELECT value FROM json_each(?3))
       AND NOT EXISTS (
         SELECT 1 FROM email_messages WHERE header_id IN (SELECT value FROM json_each(?1)) AND account_id = ?2)`,
    JSON.stringify(references),
    account_id,
    addressesOf(people),
  );
