/** Finds the contact at the other end of a message. */
import { domainToASCII, domainToUnicode } from "node:url";
import type { EmailAddress } from "../../domain/api/email.ts";
import { foldWords } from "../../domain/text.ts";
import { partnerDetails } from "../contacts/contacts.ts";
import { listen, listenAsync } from "../core/jobs/events.ts";
import type { Account, Tx } from "../core/store/account.ts";
import { mapWithPauses, writeInChunks } from "../core/store/chunks.ts";
import type { Db } from "../core/store/sqlite.ts";
import { logOnContact } from "./contact-log.ts";
import type { ReceivedMail } from "./read-mail.ts";
import { PARTNER, REPLY_TO } from "./schema.ts";

const EXCHANGED = "folder IN ('inbox', 'sent', 'archive')";

/**
 * SQL for emails without a contact that were sent to or from an address, or have it as Reply-To. The plus keeps SQLite
 * from reading all emails without a contact.
 */
const SELECT_UNLINKED = `
  SELECT id, iif(direction = 'inbound', from_name, to_json ->> '$[0].name') AS name FROM email_messages WHERE ${PARTNER} IN (SELECT value FROM json_each(?1))
    AND +contact_id IS NULL AND deleted_at IS NULL AND ${EXCHANGED}
  UNION ALL
  SELECT id, reply_to_json ->> '$[0].name' FROM email_messages WHERE ${REPLY_TO} IN (SELECT value FROM json_each(?1))
    AND direction = 'inbound' AND reply_to_json <> '[]' AND +contact_id IS NULL AND deleted_at IS NULL`;

/** Links earlier emails with these addresses to their contacts. Returns how many. */
export async function linkOldEmails(account: Account, emails: string[]): Promise<number> {
  const found = await mapWithPauses(emails, (email) => {
    if (!contactWith(account, email.trim())) return [];
    const messages = account.all<{ id: string; name: string | null }>(
      SELECT_UNLINKED,
      spellingsOf(email),
    );
    return messages.map((message) => ({ ...message, email }));
  });
  // In the order of the file, which makes writing faster.
  const messages = found.flat().sort((a, b) => (a.id < b.id ? -1 : 1));
  const linked = await writeInChunks(account, messages, (tx, some) =>
    some.filter(({ id, email, name }) =>
      linkEmail(tx, id, contactWith(tx, email.trim(), { name })),
    ),
  );
  return linked.flat().length;
}

function linkEmail(tx: Tx, id: string, contact: string | null): boolean {
  const link = "UPDATE email_messages SET contact_id = ? WHERE id = ? AND contact_id IS NULL";
  if (!contact || tx.run(link, contact, id) === 0) return false;
  logOnContact(tx, id);
  return true;
}

/** Addresses of programs. Nobody reads replies there. */
export const AUTOMATIC_SENDER =
  /^(no|do-?not|never)[-_.]?reply|^(mailer-daemon|postmaster|bounces?|notifications?)\b/i;

export interface Correspondence {
  /** The header id of the email that this one answers. */
  answered?: string | null;
  /** The name beside the address. */
  name?: string | null;
}

/**
 * Returns the contact with an address. If several share it, this is the one whose email was answered, or otherwise the
 * one whose first name stands beside the address, or otherwise the oldest. If nobody has the address, it is the contact
 * who got or wrote the answered email alone.
 */
export function contactWith(
  db: Db,
  address: string | undefined,
  { answered = null, name }: Correspondence = {},
): string | null {
  if (!address) return null;
  const found = db.get<{ id: string }>(
    `SELECT id, nullif(instr(?3, ' ' || replace(folded(trim(first_name)), '-', ' ') || ' '), 0) AS named FROM contacts
     WHERE lower(email) IN (SELECT value FROM json_each(?1)) AND deleted_at IS NULL
     ORDER BY id IN (SELECT contact_id FROM email_messages WHERE header_id = ?2) DESC,
       named NULLS LAST, created_at, id LIMIT 1`,
    spellingsOf(address),
    answered,
    foldWords(name) && ` ${foldWords(name)} `,
  );
  if (found || !answered || AUTOMATIC_SENDER.test(address)) return found?.id ?? null;
  const other = db.get<{ id: string }>(
    `SELECT c.id FROM email_messages m JOIN contacts c ON c.id = m.contact_id AND c.deleted_at IS NULL
     WHERE m.header_id = ?1 AND m.deleted_at IS NULL AND (${PARTNER} = lower(?2) OR (m.direction = 'outbound'
       AND json_array_length(m.to_json) + json_array_length(m.cc_json) + json_array_length(m.bcc_json) = 1))`,
    answered,
    address,
  );
  return other?.id ?? null;
}

const MAX_REPLIES = 200;

/**
 * Links replies that were stored before the email that they answer. They may come from an unknown address, and only
 * this email shows whose it is.
 */
export function linkEarlierReplies(tx: Tx, threadId: string, since: string): void {
  const answers = tx.all<Record<"id" | "from_address" | "from_name" | "answered", string>>(
    `SELECT id, from_address, from_name, answered FROM (
       SELECT id, from_address, from_name, coalesce(in_reply_to, reference_ids) AS answered, contact_id, direction, deleted_at
       FROM email_messages INDEXED BY email_messages_thread
       WHERE thread_id = ? AND received_at >= ? ORDER BY received_at, id LIMIT ${MAX_REPLIES})
     WHERE contact_id IS NULL AND direction = 'inbound' AND answered <> '' AND deleted_at IS NULL`,
    threadId,
    since,
  );
  for (const { id, from_address, from_name, answered } of answers) {
    const contact_id = contactWith(tx, from_address, {
      answered: answered.split(" ").at(-1),
      name: from_name,
    });
    if (!contact_id) continue;
    tx.run("UPDATE email_messages SET contact_id = ? WHERE id = ?", contact_id, id);
    logOnContact(tx, id);
  }
}

export const sameAddress = (address: string, other: string): boolean =>
  address.toLowerCase() === other.toLowerCase();

/** Returns an empty text if the contact has no address, and undefined if the contact was deleted. */
export const presentAddress = (db: Db, contactId: string | null): string | undefined =>
  db.get<{ email: string }>(
    "SELECT trim(coalesce(email, '')) AS email FROM contacts WHERE id = ? AND deleted_at IS NULL",
    contactId,
  )?.email;

/**
 * Returns the contact's address if the message goes there. If the contact gets another one before the message is sent,
 * the message follows.
 */
export function ownAddressIn(db: Db, contactId: string | null, to: EmailAddress[]): string | null {
  const contactAddress = presentAddress(db, contactId);
  return contactAddress && to.some(({ email }) => sameAddress(email, contactAddress))
    ? contactAddress
    : null;
}

/**
 * Returns the spellings of an address as JSON, because people write "müller.de", and mail programs "xn--mller-kva.de".
 * Only A to Z become lower case, as in SQLite.
 */
function spellingsOf(address: string): string {
  const plain = address.trim().replace(/[A-Z]+/g, (letters) => letters.toLowerCase());
  const at = plain.lastIndexOf("@") + 1;
  const host = plain.slice(at);
  const hosts = new Set([host, domainToASCII(host), domainToUnicode(host)]);
  return JSON.stringify(
    [...hosts].flatMap((spelling) => (spelling ? plain.slice(0, at) + spelling : [])),
  );
}

/**
 * Returns the customer who wrote by a form on the shop's own website. Such emails go from the shop's address to itself,
 * and name the customer only as Reply-To.
 */
export function customerOfForm(
  { from, to, replyTo }: Pick<ReceivedMail, "from" | "to" | "replyTo">,
  own: ReadonlySet<string>,
): EmailAddress | undefined {
  const isOwn = ({ email }: EmailAddress) => own.has(email.toLowerCase());
  const isToItself = from !== null && isOwn(from) && to.some(isOwn);
  return isToItself ? replyTo.find((address) => !isOwn(address)) : undefined;
}

/**
 * If several contacts have the same address, the oldest has its emails. While that one is deleted, the next one has
 * them. The log entries remember the former contact.
 */
export const onContactDeletedOrRestored = listen(
  ["contact.deleted", "contact.restored"],
  (tx, { name, entity_id: id }) => {
    const email = addressOf(tx, id);
    const isGone = name === "contact.deleted";
    const holder = isGone ? contactWith(tx, email) : id;
    if (!holder) return;
    const lent = tx.all<{ id: string }>(
      `SELECT m.id FROM email_messages m CROSS JOIN activity a ON a.entity_type = 'email' AND a.entity_id = m.id
       WHERE ${PARTNER} IN (SELECT value FROM json_each(?1))
         AND ${isGone ? "m.contact_id" : "a.metadata ->> '$.lent_by'"} = ?2`,
      spellingsOf(email),
      id,
    );
    const ids = JSON.stringify(lent.map((message) => message.id));
    const isListed = "IN (SELECT value FROM json_each(?2))";
    tx.run(`UPDATE email_messages SET contact_id = ?1 WHERE id ${isListed}`, holder, ids);
    const details = { ...partnerDetails(tx, holder), lent_by: isGone ? id : null };
    tx.run(
      `UPDATE activity SET metadata = json_patch(metadata, ?1) WHERE entity_type = 'email' AND entity_id ${isListed}`,
      JSON.stringify(details),
      ids,
    );
  },
  {
    wants: ({ entity_id }, db) =>
      db.get(
        `SELECT 1 FROM contacts WHERE lower(email) IN (SELECT value FROM json_each(?)) AND id <> ?
           AND deleted_at IS NULL LIMIT 1`,
        spellingsOf(addressOf(db, entity_id)),
        entity_id,
      ),
  },
);

const addressOf = (db: Db, contactId: string): string =>
  db.get<{ email: string | null }>("SELECT email FROM contacts WHERE id = ?", contactId)?.email ??
  "";

/** Links earlier emails when an address becomes a contact. */
export const onContactSaved = listenAsync(
  ["contact.created", "contact.updated", "contact.restored", "contact.imported"],
  async ({ payload: { email } }, { account }) => {
    await linkOldEmails(account, email ? [email] : []);
  },
  {
    wants: ({ payload: { email } }, db) =>
      db.get(`${SELECT_UNLINKED} LIMIT 1`, spellingsOf(email ?? "")),
  },
);

export function unlinkEmails(tx: Tx, contactIds: string[], email?: string): void {
  const condition = `contact_id IN (SELECT value FROM json_each(?1)) AND ${EXCHANGED}
    AND (?2 IS NULL OR lower(?2) IS ${PARTNER} OR lower(?2) IS ${REPLY_TO})`;
  const args = [JSON.stringify(contactIds), email];
  // If another contact gets the emails, new log entries are added.
  tx.run(
    `DELETE FROM activity WHERE entity_type = 'email'
       AND entity_id IN (SELECT id FROM email_messages WHERE ${condition})`,
    ...args,
  );
  tx.run(`UPDATE email_messages SET contact_id = NULL WHERE ${condition}`, ...args);
}
