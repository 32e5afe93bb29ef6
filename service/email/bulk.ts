/** Sends an email to each of many contacts. The text is filled in for each one right before sending. */
import { setImmediate } from "node:timers/promises";
import type { BulkEmailBody, BulkEmailResult } from "../../domain/api/email.ts";
import { escapeHtml, isEmailAddress } from "../../domain/email-text.ts";
import { fillTemplateVariables, templateContactOf } from "../../domain/placeholders.ts";
import { contactName } from "../../domain/rows/sql.ts";
import { accountCurrency } from "../billing/settings.ts";
import { loadContact } from "../contacts/contacts.ts";
import { claim } from "../core/jobs/claims.ts";
import { type Job, type JobHandler, schedule } from "../core/jobs/jobs.ts";
import { accountCountry } from "../core/settings/country.ts";
import { type Account, insert, type Tx, update } from "../core/store/account.ts";
import { mapWithPauses } from "../core/store/chunks.ts";
import { runOnce } from "../core/store/once.ts";
import type { Db } from "../core/store/sqlite.ts";
import { timeAfter } from "../core/store/times.ts";
import { writeWhenFree } from "../core/store/wait-until-free.ts";
import { uneditedPeople } from "../onboarding/example-people.ts";
import { isSuppressed, suppressedAddresses } from "../sending/do-not-contact.ts";
import { admitBulk } from "../sending/gate.ts";
import { addUnsent, withSignature } from "./compose.ts";
import { mailboxById, mailboxes, senderOf } from "./mailboxes.ts";
import { type OutgoingEmail, outgoingById } from "./outgoing.ts";
import { presentAddress } from "./partner.ts";
import { BULK_PER_MINUTE, queue } from "./queue.ts";
import { PARTNER } from "./schema.ts";
import { storeHtml } from "./store-message.ts";

interface BulkText {
  subject: string;
  body_text: string;
  body_html: string | null;
}

interface Bulk extends BulkText {
  id: string;
  account_id: string;
  from_email: string | null;
  reply_to: string | null;
  created_at: string;
  scheduled_send_at: string;
  recipients_json: string;
}

/** Messages in one transaction. */
const BATCH_SIZE = 25;

/**
 * Creates only the first messages now. A job creates the others, because two thousand would delay all other requests.
 */
export async function sendBulk(
  account: Account,
  { request_id, ...body }: BulkEmailBody & { request_id?: string },
): Promise<BulkEmailResult> {
  const recipients = await sortRecipients(account, body.contact_ids);
  return writeWhenFree(account, (tx) =>
    runOnce(tx, request_id, () => startBulk(tx, body, recipients)),
  );
}

function startBulk(tx: Tx, body: BulkEmailBody, { reached, skipped }: Recipients): BulkEmailResult {
  admitBulk(tx, "email");
  const { subject, body_text, body_html } = body;
  const mailbox = mailboxById(tx, body.account_id);
  const { address: from_email } = senderOf(tx, mailbox, body.from_email);
  if (reached.length === 0) return { queued: 0, skipped, finishes_at: null };

  const scheduled_send_at = body.scheduled_send_at ?? tx.now;
  const id = insert(tx, "email_bulks", {
    account_id: mailbox.id,
    from_email,
    reply_to: body.reply_to,
    subject,
    body_text,
    body_html,
    scheduled_send_at,
    recipients_json: JSON.stringify(reached),
  });
  if (createMessages(tx, id))
    schedule(tx, { kind: "email.spread", key: id, dueAt: 0, payload: { id } });
  const minutes = reached.length / BULK_PER_MINUTE;
  const finishes_at = timeAfter(scheduled_send_at, minutes * 60_000);
  return { queued: reached.length, skipped, finishes_at };
}

export const createMessagesJob: JobHandler<{ id: string }> = {
  async run({ account, payload: { id } }) {
    do await setImmediate();
    while (account.write((tx) => createMessages(tx, id)));
  },
  broughtBack(tx, { id }) {
    while (createMessages(tx, id));
    // Messages without a job are marked as failed (`failEmailsWithoutJob`), because they may have been sent already.
    tx.run(
      `DELETE FROM jobs WHERE kind = 'email.bulk' AND due_at <= ?
         AND key IN (SELECT id FROM email_messages WHERE bulk_id = ?)`,
      tx.now,
      id,
    );
  },
};

interface Recipients {
  reached: string[];
  skipped: BulkEmailResult["skipped"];
}

async function sortRecipients(db: Db, contactIds: string[]): Promise<Recipients> {
  const ids = new Set(contactIds);
  const found = await mapWithPauses(ids, (id) =>
    db.get<{ id: string; name: string; email: string }>(
      `SELECT id, ${contactName("contacts")} AS name, coalesce(trim(email), '') AS email
       FROM contacts WHERE id = ? AND deleted_at IS NULL`,
      id,
    ),
  );
  const contacts = new Map(found.flatMap((contact) => (contact ? [[contact.id, contact]] : [])));
  const suppressed = suppressedAddresses(db);
  const usedAddresses = new Set<string>();
  const examples = uneditedPeople(db);
  const reasonToSkip = (id: string, email: string | undefined): string | null => {
    if (email === undefined) return "No longer there";
    if (examples.has(id)) return "An example, and no real person";
    if (!email) return "No email address";
    if (!isEmailAddress(email)) return "Not a valid email address";
    if (suppressed.has(email.toLowerCase())) return "On the do-not-email list";
    return usedAddresses.has(email.toLowerCase()) ? "Same address as another recipient" : null;
  };

  const reached: string[] = [];
  const skipped: Recipients["skipped"] = [];
  for (const contact_id of ids) {
    const { email, name = "" } = contacts.get(contact_id) ?? {};
    const reason = reasonToSkip(contact_id, email);
    if (reason) skipped.push({ contact_id, name: name || email || "(no name)", reason });
    else reached.push(contact_id);
    if (email) usedAddresses.add(email.toLowerCase());
  }
  return { reached, skipped };
}

/** Creates the next messages of a bulk send. Returns whether there are more. */
function createMessages(tx: Tx, id: string): boolean {
  const bulk = tx.get<Bulk>("SELECT * FROM email_bulks WHERE id = ?", id);
  const mailbox = mailboxes(tx).find((candidate) => candidate.id === bulk?.account_id);
  if (!bulk || !mailbox) return false;
  const remaining: string[] = JSON.parse(bulk.recipients_json);
  const dueAt = bulk.scheduled_send_at;
  for (const contact_id of remaining.splice(0, BATCH_SIZE)) {
    const contact = tx.get<{ email: string }>(
      "SELECT trim(email) AS email FROM contacts WHERE id = ? AND email <> '' AND deleted_at IS NULL",
      contact_id,
    );
    if (!contact) continue;
    const message = addUnsent(tx, mailbox, "scheduled", {
      ...fillText(tx, bulk, contact_id),
      to: [contact],
      contact_id,
      bulk_id: id,
      from_email: bulk.from_email,
      reply_to: bulk.reply_to,
      scheduled_send_at: dueAt,
    });
    queue(tx, { id: message, dueAt, isBulk: true, isPlanned: true });
  }
  // `update` would change `updated_at`, which must show when one of the messages was last sent (`isLate`).
  const rest = JSON.stringify(remaining);
  tx.run("UPDATE email_bulks SET recipients_json = ? WHERE id = ?", rest, id);
  return remaining.length > 0;
}

/** Values are escaped in HTML, because strangers may have typed their name. */
function fillText(
  db: Db,
  { subject, body_text, body_html }: BulkText,
  contactId: string,
): BulkText {
  const contact = templateContactOf(loadContact(db, contactId));
  const profile = db.get<{ display_name: string | null }>("SELECT display_name FROM users");
  const options = {
    my_name: profile?.display_name,
    currency: accountCurrency(db),
    country: accountCountry(db),
  };
  const encode = (value: string) => escapeHtml(value).replace(/\r?\n/g, "<br>");
  return {
    subject: fillTemplateVariables(subject, contact, options).replace(/\s+/g, " ").trim(),
    body_text: fillTemplateVariables(body_text, contact, options),
    body_html: body_html && fillTemplateVariables(body_html, contact, { ...options, encode }),
  };
}

/** Returns false while another message of the bulk send goes to the same address, for example after a merge. */
export const isFirstOfBulk = (tx: Tx, job: Job, { bulk_id, contact_id }: OutgoingEmail): boolean =>
  !bulk_id || claim(tx, job, `${bulk_id} ${presentAddress(tx, contact_id)?.toLowerCase()}`);

/**
 * Fills in a message again, with the present data and address of its contact. Returns a reason instead if it must not
 * be sent any more.
 */
export function refillText(tx: Tx, message: OutgoingEmail): OutgoingEmail | string {
  const { id, bulk_id, contact_id, account_id } = message;
  const email = presentAddress(tx, contact_id);
  if (!contact_id || email === undefined) return "Not sent: the contact was deleted.";
  if (!email) return "Not sent: the contact has no email address any more.";
  if (isSuppressed(tx, email)) {
    return "Not sent: the address is on the do-not-email list.";
  }
  // This can happen after a merge, or if two contacts have the same address now.
  const hasIt = tx.get(
    `SELECT id FROM email_messages
     WHERE ${PARTNER} = lower(?) AND bulk_id = ? AND folder = 'sent' AND deleted_at IS NULL`,
    email,
    bulk_id,
  );
  if (hasIt) return "Not sent: the same address has got it already.";

  update(tx, "email_messages", id, { to_json: JSON.stringify([{ email }]) });
  const text = tx.get<BulkText>(
    "SELECT subject, body_text, body_html FROM email_bulks WHERE id = ?",
    bulk_id,
  );
  const mailbox = mailboxes(tx).find((candidate) => candidate.id === account_id);
  if (text && mailbox) {
    const written = fillText(tx, text, contact_id);
    const signed = withSignature(mailbox, written);
    update(tx, "email_messages", id, { subject: written.subject, body_text: signed.text });
    storeHtml(tx, id, signed.html ?? "");
  }
  return outgoingById(tx, id) as OutgoingEmail;
}
