/**
 * Which messages are one conversation. Replies name what they follow; as mail is read from the newest back to the oldest,
 * a reply is often there before what it replies to. Anybody can name anything: what isn't there joins only letters that
 * have somebody in common, beside the shop.
 */
import { randomUUIDv7 } from "node:crypto";
import type { EmailAddress } from "../../domain/api/email.ts";
import type { Tx } from "../ground/store/account.ts";
import { sameAddress } from "./partner.ts";
import type { ReceivedMail } from "./read-mail.ts";
import { PARTNER, REPLY_TO } from "./schema.ts";

export interface Place {
  account_id: string;
  header_id: string | null;
  /** The messages that it follows, the first one first. */
  references: string[];
  /** Who wrote it, or whom the user wrote to. */
  partners: EmailAddress[];
  /** All whom it reached, too, which may be other addresses of the shop. */
  people: EmailAddress[];
}

/** The conversation that a message belongs to. One that connects two makes them one. */
export function threadOf(tx: Tx, place: Place): string {
  const known = [...linked(tx, place), ...sharing(tx, place), ...elsewhere(tx, place)];
  const [first, ...others] = [...new Set(known.map((row) => row.thread_id))].sort();
  if (!first) return randomUUIDv7();
  for (const other of others) {
    tx.run("UPDATE email_messages SET thread_id = ? WHERE thread_id = ?", first, other);
  }
  return first;
}

/**
 * A form elsewhere writes from one address for all who fill it in, and names each as whom to answer. A group that passes
 * messages on may name itself there, and is among those who got them.
 */
export function writerOf({ from, replyTo, to, cc }: ReceivedMail): EmailAddress | null {
  const [asked] = replyTo;
  const isGroup = [...to, ...cc].some(({ email }) => asked && sameAddress(email, asked.email));
  return asked && !isGroup ? asked : from;
}

interface Known {
  thread_id: string;
}

/** Those that it follows, and those that follow it. */
const linked = (tx: Tx, { account_id, header_id, references }: Place): Known[] =>
  tx.all<Known>(
    `SELECT thread_id FROM email_messages WHERE account_id = ?1 AND header_id IN (SELECT value FROM json_each(?2))
     UNION
     SELECT thread_id FROM email_messages WHERE account_id = ?1 AND thread_root = ?3`,
    account_id,
    JSON.stringify([header_id, ...references]),
    header_id,
  );

/** The same of a stored message (`writerOf`). */
const WRITER = `iif(
  direction = 'inbound' AND instr(lower(concat(to_json, cc_json)), concat('"', ${REPLY_TO}, '"')) = 0,
  coalesce(${REPLY_TO}, ${PARTNER}), ${PARTNER})`;

/** Some programs give thousands of mails the same first reference. */
const MOST_SHARING = 200;

/** Those that follow the same message, which isn't there. */
const sharing = (tx: Tx, { account_id, references, partners, people }: Place): Known[] =>
  tx.all<Known>(
    `SELECT thread_id FROM (
       SELECT thread_id, ${WRITER} AS partner, to_json, cc_json FROM email_messages
       WHERE account_id = ? AND thread_root = ? ORDER BY rowid DESC LIMIT ${MOST_SHARING})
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
 * A customer who wrote to one of the user's mailboxes may be answered from another, and who got an invoice from the service
 * answers to the shop. What goes to two mailboxes lies in both, and has a conversation in each.
 */
const elsewhere = (tx: Tx, { account_id, references, people }: Place): Known[] =>
  tx.all<Known>(
    `SELECT m.thread_id FROM email_messages m LEFT JOIN email_accounts a ON a.id = m.account_id
     WHERE m.header_id IN (SELECT value FROM json_each(?1)) AND m.account_id IS NOT ?2
       AND coalesce(lower(a.email_address), '') NOT IN (SELECT value FROM json_each(?3))
       AND NOT EXISTS (
         SELECT 1 FROM email_messages WHERE header_id IN (SELECT value FROM json_each(?1)) AND account_id = ?2)`,
    JSON.stringify(references),
    account_id,
    addressesOf(people),
  );
