/** Whom a message was exchanged with, and the contact that they are. */
import { listen } from "../ground/jobs/events.ts";
import type { Tx } from "../ground/store/account.ts";
import type { Db } from "../ground/store/sqlite.ts";
import { logOnContact } from "./contact-log.ts";
import { PARTNER } from "./schema.ts";

/** Puts past e-mails with these addresses on the pages of their contacts. Answers how many. */
export function linkPast(tx: Tx, emails: string[]): number {
  let linked = 0;
  for (const email of emails) {
    const contact_id = contactWith(tx, email.trim());
    if (!contact_id) continue;
    const messages = tx.all<{ id: string }>(
      `UPDATE email_messages SET contact_id = ? WHERE ${PARTNER} = lower(trim(?))
         AND contact_id IS NULL AND deleted_at IS NULL AND folder IN ('inbox', 'sent', 'archive')
       RETURNING id`,
      contact_id,
      email,
    );
    for (const { id } of messages) logOnContact(tx, id);
    linked += messages.length;
  }
  return linked;
}

/** Of a family with one address, whose mail is answered; else the oldest contact with it. */
export function contactWith(
  db: Db,
  address: string | undefined,
  answered?: string | null,
): string | null {
  const found = db.get<{ id: string }>(
    `SELECT id FROM contacts WHERE lower(email) = lower(?1) AND deleted_at IS NULL
     ORDER BY id IN (SELECT contact_id FROM email_messages WHERE header_id = ?2) DESC, created_at, id LIMIT 1`,
    address,
    answered ?? null,
  );
  return found?.id ?? null;
}

/** Who wrote before they were a contact brings their mail along. */
export const adopting = listen(
  ["contact.created", "contact.updated", "contact.restored"],
  ({ payload: { email } }) =>
    (tx) =>
      linkPast(tx, email ? [email] : []),
  {
    wants: ({ payload: { email } }, db) =>
      db.get(
        `SELECT 1 FROM email_messages WHERE ${PARTNER} = lower(?) AND contact_id IS NULL LIMIT 1`,
        email,
      ),
  },
);
