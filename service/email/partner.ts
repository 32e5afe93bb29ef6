/** Whom a message was exchanged with, and the contact that they are. */
import { domainToASCII, domainToUnicode } from "node:url";
import type { EmailAddress } from "../../domain/api/email.ts";
import { partnerDetails } from "../contacts/contacts.ts";
import { listen, listenAsync } from "../ground/jobs/events.ts";
import type { Account, Tx } from "../ground/store/account.ts";
import { inParts, lookThrough } from "../ground/store/parts.ts";
import type { Db } from "../ground/store/sqlite.ts";
import { logOnContact } from "./contact-log.ts";
import type { ReceivedMail } from "./read-mail.ts";
import { PARTNER, REPLY_TO } from "./schema.ts";

const EXCHANGED = "folder IN ('inbox', 'sent', 'archive')";

/**
 * E-mails that are nobody's yet, and were exchanged with an address or ask to be answered there. The plus keeps SQLite from
 * going through all letters of strangers.
 */
const NOBODYS = `
  SELECT id FROM email_messages WHERE ${PARTNER} IN (SELECT value FROM json_each(?1))
    AND +contact_id IS NULL AND deleted_at IS NULL AND ${EXCHANGED}
  UNION
  SELECT id FROM email_messages WHERE ${REPLY_TO} IN (SELECT value FROM json_each(?1))
    AND direction = 'inbound' AND reply_to_json <> '[]' AND +contact_id IS NULL AND deleted_at IS NULL`;

/** Puts past e-mails with these addresses on the pages of their contacts. Answers how many. */
export async function linkPast(account: Account, emails: string[]): Promise<number> {
  const found = await lookThrough(emails, (email) => {
    if (!contactWith(account, email.trim())) return [];
    const messages = account.all<{ id: string }>(NOBODYS, spellingsOf(email));
    return messages.map(({ id }) => ({ id, email }));
  });
  // As they stand in the file: neighbours are written together.
  const messages = found.flat().sort((a, b) => (a.id < b.id ? -1 : 1));
  const linked = await inParts(account, messages, (tx, some) =>
    some.filter(({ id, email }) => linkOne(tx, id, contactWith(tx, email.trim()))),
  );
  return linked.flat().length;
}

function linkOne(tx: Tx, id: string, contact: string | null): boolean {
  const link = "UPDATE email_messages SET contact_id = ? WHERE id = ? AND contact_id IS NULL";
  if (!contact || tx.run(link, contact, id) === 0) return false;
  logOnContact(tx, id);
  return true;
}

/** Nobody reads these. */
export const ROBOT =
  /^(no|do-?not|never)[-_.]?reply|^(mailer-daemon|postmaster|bounces?|notifications?)\b/i;

/**
 * Of a family with one address, whose mail is answered; else the oldest contact with it. One that nobody has is theirs who
 * got the answered letter alone, or had written it from there.
 */
export function contactWith(
  db: Db,
  address: string | undefined,
  answered: string | null = null,
): string | null {
  if (!address) return null;
  const found = db.get<{ id: string }>(
    `SELECT id FROM contacts WHERE lower(email) IN (SELECT value FROM json_each(?1)) AND deleted_at IS NULL
     ORDER BY id IN (SELECT contact_id FROM email_messages WHERE header_id = ?2) DESC, created_at, id LIMIT 1`,
    spellingsOf(address),
    answered,
  );
  if (found || !answered || ROBOT.test(address)) return found?.id ?? null;
  const other = db.get<{ id: string }>(
    `SELECT c.id FROM email_messages m JOIN contacts c ON c.id = m.contact_id AND c.deleted_at IS NULL
     WHERE m.header_id = ?1 AND m.deleted_at IS NULL AND (${PARTNER} = lower(?2) OR (m.direction = 'outbound'
       AND json_array_length(m.to_json) + json_array_length(m.cc_json) + json_array_length(m.bcc_json) = 1))`,
    answered,
    address,
  );
  return other?.id ?? null;
}

const MOST_ANSWERS = 200;

/** Answers are often read before what they answer, and may come from an address that only this tells the owner of. */
export function findAnswers(tx: Tx, threadId: string, since: string): void {
  const answers = tx.all<{ id: string; from_address: string; answered: string }>(
    `SELECT id, from_address, answered FROM (
       SELECT id, from_address, coalesce(in_reply_to, reference_ids) AS answered, contact_id, direction, deleted_at
       FROM email_messages INDEXED BY email_messages_thread
       WHERE thread_id = ? AND received_at >= ? ORDER BY received_at, id LIMIT ${MOST_ANSWERS})
     WHERE contact_id IS NULL AND direction = 'inbound' AND answered <> '' AND deleted_at IS NULL`,
    threadId,
    since,
  );
  for (const { id, from_address, answered } of answers) {
    const contact_id = contactWith(tx, from_address, answered.split(" ").at(-1));
    if (!contact_id) continue;
    tx.run("UPDATE email_messages SET contact_id = ? WHERE id = ?", contact_id, id);
    logOnContact(tx, id);
  }
}

export const sameAddress = (one: string, other: string): boolean =>
  one.toLowerCase() === other.toLowerCase();

/** Empty for a contact without one, undefined where the contact is gone. */
export const presentAddress = (db: Db, contactId: string | null): string | undefined =>
  db.get<{ email: string }>(
    "SELECT trim(coalesce(email, '')) AS email FROM contacts WHERE id = ? AND deleted_at IS NULL",
    contactId,
  )?.email;

/** The contact's own address, where a message goes there: it follows them, however long it waits. */
export function ownAddressIn(db: Db, contactId: string | null, to: EmailAddress[]): string | null {
  const own = presentAddress(db, contactId);
  return own && to.some(({ email }) => sameAddress(email, own)) ? own : null;
}

/** As JSON, and as SQLite lowers them: people write "müller.de", and mail programs "xn--mller-kva.de". */
function spellingsOf(address: string): string {
  const plain = address.trim().replace(/[A-Z]+/g, (letters) => letters.toLowerCase());
  const at = plain.lastIndexOf("@") + 1;
  const host = plain.slice(at);
  const hosts = new Set([host, domainToASCII(host), domainToUnicode(host)]);
  return JSON.stringify([...hosts].flatMap((one) => (one ? plain.slice(0, at) + one : [])));
}

/**
 * A form on the shop's own website writes from the shop's address to itself, and names the customer only as whom to answer:
 * the letter is theirs.
 */
export function customerOfForm(
  { from, to, replyTo }: Pick<ReceivedMail, "from" | "to" | "replyTo">,
  own: ReadonlySet<string>,
): EmailAddress | undefined {
  const isOwn = ({ email }: EmailAddress) => own.has(email.toLowerCase());
  const isToItself = from !== null && isOwn(from) && to.some(isOwn);
  return isToItself ? replyTo.find((one) => !isOwn(one)) : undefined;
}

/**
 * Of several contacts with one address, the oldest has its mail. While that one is deleted the next has it, and the lines
 * in its history remember whose it was.
 */
export const lending = listen(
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
    const named = "IN (SELECT value FROM json_each(?2))";
    tx.run(`UPDATE email_messages SET contact_id = ?1 WHERE id ${named}`, holder, ids);
    const told = { ...partnerDetails(tx, holder), lent_by: isGone ? id : null };
    tx.run(
      `UPDATE activity SET metadata = json_patch(metadata, ?1) WHERE entity_type = 'email' AND entity_id ${named}`,
      JSON.stringify(told),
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

/** Who wrote before they were a contact brings their mail along. */
export const adopting = listenAsync(
  ["contact.created", "contact.updated", "contact.restored", "contact.imported"],
  async ({ payload: { email } }, { account }) => {
    await linkPast(account, email ? [email] : []);
  },
  {
    wants: ({ payload: { email } }, db) => db.get(`${NOBODYS} LIMIT 1`, spellingsOf(email ?? "")),
  },
);

/** As texts are let go (`unlinkTexts`). */
export function letGoOfMails(tx: Tx, contactIds: string[], email?: string): void {
  const theirs = `contact_id IN (SELECT value FROM json_each(?1)) AND ${EXCHANGED}
    AND (?2 IS NULL OR lower(?2) IS ${PARTNER} OR lower(?2) IS ${REPLY_TO})`;
  const whose = [JSON.stringify(contactIds), email];
  // Whoever gets them gets lines of their own.
  tx.run(
    `DELETE FROM activity WHERE entity_type = 'email'
       AND entity_id IN (SELECT id FROM email_messages WHERE ${theirs})`,
    ...whose,
  );
  tx.run(`UPDATE email_messages SET contact_id = NULL WHERE ${theirs}`, ...whose);
}
