/** One e-mail to each of many contacts, filled in for everyone when it goes out. */
import { setImmediate } from "node:timers/promises";
import type { BulkEmailBody, BulkEmailResult } from "../../domain/api/email.ts";
import { escapeHtml, isEmailAddress } from "../../domain/email-text.ts";
import { fillTemplateVariables, templateContactOf } from "../../domain/placeholders.ts";
import { contactName } from "../../domain/rows/sql.ts";
import { ownCurrency } from "../billing/settings.ts";
import { shownContact } from "../contacts/contacts.ts";
import { claim } from "../ground/jobs/claims.ts";
import { type Job, type JobHandler, schedule } from "../ground/jobs/jobs.ts";
import { type Account, insert, type Tx, update } from "../ground/store/account.ts";
import { once } from "../ground/store/once.ts";
import { lookThrough } from "../ground/store/parts.ts";
import type { Db } from "../ground/store/sqlite.ts";
import { timeAfter } from "../ground/store/times.ts";
import { writeUnlocked } from "../ground/store/unlocked.ts";
import { examplePeople } from "../onboarding/example-people.ts";
import { admitBulk } from "../sending/gate.ts";
import { isSuppressed, suppressedAddresses } from "../sending/unwanted.ts";
import { addUnsent, withSignature } from "./compose.ts";
import { storeHtml } from "./file-message.ts";
import { mailboxById, mailboxes, senderOf } from "./mailboxes.ts";
import { type Outgoing, outgoingById } from "./outgoing.ts";
import { presentAddress } from "./partner.ts";
import { BULK_PER_MINUTE, queue } from "./queue.ts";
import { PARTNER } from "./schema.ts";

interface Text {
  subject: string;
  body_text: string;
  body_html: string | null;
}

interface Bulk extends Text {
  id: string;
  account_id: string;
  from_email: string | null;
  reply_to: string | null;
  created_at: string;
  scheduled_send_at: string;
  recipients_json: string;
}

/** Messages that are made in one transaction. */
const AT_ONCE = 25;

/** The first messages are made at once, the others by a job: two thousand would hold everybody else up. */
export async function sendBulk(
  account: Account,
  { request_id, ...body }: BulkEmailBody & { request_id?: string },
): Promise<BulkEmailResult> {
  const recipients = await sortRecipients(account, body.contact_ids);
  return writeUnlocked(account, (tx) => once(tx, request_id, () => begin(tx, body, recipients)));
}

function begin(tx: Tx, body: BulkEmailBody, { reached, skipped }: Recipients): BulkEmailResult {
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
  if (makeSome(tx, id)) schedule(tx, { kind: "email.spread", key: id, dueAt: 0, payload: { id } });
  const minutes = reached.length / BULK_PER_MINUTE;
  const finishes_at = timeAfter(scheduled_send_at, minutes * 60_000);
  return { queued: reached.length, skipped, finishes_at };
}

export const spreadJob: JobHandler<{ id: string }> = {
  async run({ account, payload: { id } }) {
    do await setImmediate();
    while (account.write((tx) => makeSome(tx, id)));
  },
  broughtBack(tx, { id }) {
    while (makeSome(tx, id));
    // Without a job they say that they may have gone out (`giveUpLost`).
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
  const found = await lookThrough(ids, (id) =>
    db.get<{ id: string; name: string; email: string }>(
      `SELECT id, ${contactName("contacts")} AS name, coalesce(trim(email), '') AS email
       FROM contacts WHERE id = ? AND deleted_at IS NULL`,
      id,
    ),
  );
  const contacts = new Map(found.flatMap((contact) => (contact ? [[contact.id, contact]] : [])));
  const stopped = suppressedAddresses(db);
  const used = new Set<string>();
  const examples = examplePeople(db);
  const reasonToSkip = (id: string, email: string | undefined): string | null => {
    if (email === undefined) return "No longer there";
    if (examples.has(id)) return "An example, and no real person";
    if (!email) return "No email address";
    if (!isEmailAddress(email)) return "Not a valid email address";
    if (stopped.has(email.toLowerCase())) return "On the do-not-email list";
    return used.has(email.toLowerCase()) ? "Same address as another recipient" : null;
  };

  const reached: string[] = [];
  const skipped: Recipients["skipped"] = [];
  for (const contact_id of ids) {
    const { email, name = "" } = contacts.get(contact_id) ?? {};
    const reason = reasonToSkip(contact_id, email);
    if (reason) skipped.push({ contact_id, name: name || email || "(no name)", reason });
    else reached.push(contact_id);
    if (email) used.add(email.toLowerCase());
  }
  return { reached, skipped };
}

/** Makes the next messages of a bulk send. Answers whether there are more. */
function makeSome(tx: Tx, id: string): boolean {
  const bulk = tx.get<Bulk>("SELECT * FROM email_bulks WHERE id = ?", id);
  const mailbox = mailboxes(tx).find((one) => one.id === bulk?.account_id);
  if (!bulk || !mailbox) return false;
  const left: string[] = JSON.parse(bulk.recipients_json);
  const dueAt = bulk.scheduled_send_at;
  for (const contact_id of left.splice(0, AT_ONCE)) {
    const contact = tx.get<{ email: string }>(
      "SELECT trim(email) AS email FROM contacts WHERE id = ? AND email <> '' AND deleted_at IS NULL",
      contact_id,
    );
    if (!contact) continue;
    const message = addUnsent(tx, mailbox, "scheduled", {
      ...filled(tx, bulk, contact_id),
      to: [contact],
      contact_id,
      bulk_id: id,
      from_email: bulk.from_email,
      reply_to: bulk.reply_to,
      scheduled_send_at: dueAt,
    });
    queue(tx, { id: message, dueAt, isBulk: true, isPlanned: true });
  }
  // Its last change is when one of them last went out (`isLate`).
  const rest = JSON.stringify(left);
  tx.run("UPDATE email_bulks SET recipients_json = ? WHERE id = ?", rest, id);
  return left.length > 0;
}

/** What strangers typed as their name stays text, also within HTML. */
function filled(db: Db, { subject, body_text, body_html }: Text, contactId: string): Text {
  const contact = templateContactOf(shownContact(db, contactId));
  const profile = db.get<{ display_name: string | null }>("SELECT display_name FROM users");
  const options = { my_name: profile?.display_name, currency: ownCurrency(db) };
  const encode = (value: string) => escapeHtml(value).replace(/\r?\n/g, "<br>");
  return {
    // A header is one line.
    subject: fillTemplateVariables(subject, contact, options).replace(/\s+/g, " ").trim(),
    body_text: fillTemplateVariables(body_text, contact, options),
    body_html: body_html && fillTemplateVariables(body_html, contact, { ...options, encode }),
  };
}

/** After a merge, or when two have got the same address, the second waits for the first. */
export const isFirstOfBulk = (tx: Tx, job: Job, { bulk_id, contact_id }: Outgoing): boolean =>
  !bulk_id || claim(tx, job, `${bulk_id} ${presentAddress(tx, contact_id)?.toLowerCase()}`);

/**
 * Of a bulk send, the message with what is known of its contact by now, at the address that they have by now. Answers why
 * it doesn't go out any more, where that is so.
 */
export function fillAgain(tx: Tx, message: Outgoing): Outgoing | string {
  const { id, bulk_id, contact_id, account_id } = message;
  const email = presentAddress(tx, contact_id);
  if (!contact_id || email === undefined) return "Not sent: the contact was deleted.";
  if (!email) return "Not sent: the contact has no email address any more.";
  if (isSuppressed(tx, email)) {
    return "Not sent: the address is on the do-not-email list.";
  }
  // After a merge, or when two have got the same address.
  const hasIt = tx.get(
    `SELECT id FROM email_messages
     WHERE ${PARTNER} = lower(?) AND bulk_id = ? AND folder = 'sent' AND deleted_at IS NULL`,
    email,
    bulk_id,
  );
  if (hasIt) return "Not sent: the same address has got it already.";

  update(tx, "email_messages", id, { to_json: JSON.stringify([{ email }]) });
  const text = tx.get<Text>(
    "SELECT subject, body_text, body_html FROM email_bulks WHERE id = ?",
    bulk_id,
  );
  const mailbox = mailboxes(tx).find((one) => one.id === account_id);
  if (text && mailbox) {
    const written = filled(tx, text, contact_id);
    const signed = withSignature(mailbox, written);
    update(tx, "email_messages", id, { subject: written.subject, body_text: signed.text });
    storeHtml(tx, id, signed.html ?? "");
  }
  return outgoingById(tx, id) as Outgoing;
}
