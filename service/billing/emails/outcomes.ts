/** Follows the emails that bring documents. A document counts as sent when a mail server has taken its email. */

import { listen } from "../../core/jobs/events.ts";
import { Refusal } from "../../core/refusal.ts";
import { accountDay } from "../../core/settings/zone.ts";
import {
  type Account,
  type Actor,
  insert,
  softDelete,
  type Tx,
  update,
} from "../../core/store/account.ts";
import { actingAs } from "../../core/store/acting.ts";
import { recordChange } from "../../core/store/change.ts";
import type { Db } from "../../core/store/sqlite.ts";
import { eraseMessages } from "../../email/conversation.ts";
import { unqueue } from "../../email/queue.ts";
import { createOwnerTask } from "../../tasks/owner-tasks.ts";
import { creditNoteById } from "../credit-notes.ts";
import { documentLogFields, invoiceById } from "../invoices.ts";
import { billedDocument, type DocumentKind, TABLES } from "../papers.ts";

export interface EmailedDocument {
  document: DocumentKind;
  id: string;
  /** Reminders and receipts don't mark the invoice as sent. */
  kind: "document" | "reminder" | "receipt";
}

interface EmailRow extends EmailedDocument {
  row: string;
  by: string | null;
  sent_to: string;
  send_error: string | null;
}

export function linkEmail(
  tx: Tx,
  message_id: string,
  { document, id, kind }: EmailedDocument,
): void {
  const by = tx.by ? JSON.stringify(tx.by) : null;
  insert(tx, "document_mails", { message_id, kind, by, [`${document}_id`]: id });
}

const SELECT_UNSENT = `
  SELECT d.id AS row, d.kind, d.by, m.send_error,
    iif(d.invoice_id IS NOT NULL, 'invoice', iif(d.quote_id IS NOT NULL, 'quote', 'credit_note')) AS document,
    coalesce(d.invoice_id, d.quote_id, d.credit_note_id) AS id,
    (SELECT group_concat(value ->> 'email', ', ') FROM json_each(m.to_json)) AS sent_to
  FROM document_mails d JOIN email_messages m ON m.id = d.message_id
  WHERE d.deleted_at IS NULL AND d.state <> 'sent'`;

/** Marks the document as sent, once. */
export function markSent(tx: Tx, messageId: string): void {
  const found = tx.get<EmailRow>(`${SELECT_UNSENT} AND m.id = ? AND m.folder = 'sent'`, messageId);
  if (!found) return;
  update(tx, "document_mails", found.row, { state: "sent" });
  const { document, id, kind, sent_to } = found;
  if (kind === "document") update(tx, TABLES[document], id, { sent_at: tx.now });
  if (kind === "receipt") return;
  const refused = refusedRecipients(tx, messageId)?.to_json;
  const recipients = sent_to
    .split(", ")
    .filter((email) => !refused?.includes(JSON.stringify(email)));
  const action = kind === "reminder" ? "reminder_sent" : `${document}_sent`;
  logEmail(tx, found, action, { sent_to: recipients.join(", "), to: recipients.join(", ") });
}

/** Returns the recipients that the server has refused, while others got the email. */
export const refusedRecipients = (db: Db, messageId: string) =>
  db.get<{ to_json: string; send_error: string }>(
    "SELECT to_json, send_error FROM email_messages WHERE thread_id = ?",
    `${messageId}-refused`,
  );

export const onEmailSent = listen(["email.sent"], (tx, { payload }) => markSent(tx, payload.id), {
  wants: ({ payload }, db) =>
    db.get("SELECT 1 FROM document_mails WHERE message_id = ? AND state <> 'sent'", payload.id) !==
    undefined,
});

/**
 * Cancels reminders that still wait for the mail server, because a newer one replaces them. Returns false if one is
 * being sent at this moment, or was sent after `since`.
 */
export function cancelReminders(tx: Tx, invoiceId: string, since: string): boolean {
  const emails = emailsOf(tx, "invoice", invoiceId, "reminder");
  return emails.every(({ sent_at }) => !sent_at || sent_at < since) && cancelEmails(tx, emails);
}

/** Cancels automatic emails that still wait, because the user sends the document by hand. */
export function cancelAutomaticEmails(tx: Tx, document: DocumentKind, id: string): void {
  const emails = emailsOf(tx, document, id, "document");
  cancelEmails(
    tx,
    emails.filter(({ by }) => by !== null),
  );
}

interface DocumentEmail {
  id: string;
  message_id: string;
  by: string | null;
  folder: string;
  sent_at: string | null;
}

const emailsOf = (db: Db, document: DocumentKind, id: string, kind: EmailedDocument["kind"]) =>
  db.all<DocumentEmail>(
    `SELECT d.id, d.message_id, d.by, m.folder, m.sent_at
     FROM document_mails d JOIN email_messages m ON m.id = d.message_id
     WHERE d.${document}_id = ? AND d.kind = ? AND d.deleted_at IS NULL`,
    id,
    kind,
  );

/** Returns false if one of them is being sent at this moment. */
function cancelEmails(tx: Tx, emails: DocumentEmail[]): boolean {
  for (const { id, message_id } of emails.filter(({ folder }) => folder === "scheduled")) {
    try {
      unqueue(tx, message_id);
    } catch (error) {
      if (error instanceof Refusal) return false;
      throw error;
    }
    eraseMessages(tx, [message_id]);
    softDelete(tx, "document_mails", id);
  }
  return true;
}

/** Logs automatic emails that have failed, because no user was waiting for them. */
export function logFailures(account: Account): void {
  const failed = account.all<EmailRow>(
    `${SELECT_UNSENT} AND d.state = 'waiting' AND m.folder = 'outbox-failed'`,
  );
  if (failed.length === 0) return;
  account.write((tx) => {
    for (const found of failed) {
      update(tx, "document_mails", found.row, { state: "failed" });
      const error = found.send_error ?? "";
      const by = found.by && (JSON.parse(found.by) as Actor);
      if (found.kind !== "document") logEmail(tx, found, `${found.kind}_failed`, { error });
      else if (by && by.kind === "schedule") {
        reportUnsent(tx, by.id, found.id, error);
      }
    }
  });
}

/**
 * Nobody sees when a scheduled invoice fails, and the schedule shows the reason only until its next one. So creates a
 * task, too.
 */
export function reportUnsent(tx: Tx, scheduleId: string, invoiceId: string, why: string): void {
  const invoice = invoiceById(tx, invoiceId);
  const { number, customer, sent_at, status } = invoice;
  update(tx, "invoice_schedules", scheduleId, {
    last_error: `${number} was issued, but not sent: ${why}`,
  });
  if (sent_at || status === "void") return;
  createOwnerTask(tx, invoice, {
    title: `Send invoice ${number} to ${customer.name}`,
    notes: `It was issued by itself, but couldn't be sent. ${why}`,
  });
}

function logEmail(tx: Tx, { document, id, by }: EmailRow, action: string, more: object): void {
  const billed = billedDocument(tx, document, id);
  const number = document === "credit_note" ? creditNoteById(tx, id).number : billed.number;
  const late = action.startsWith("reminder") && {
    days_overdue: Temporal.PlainDate.from(invoiceById(tx, id).due_date).until(accountDay(tx)).days,
  };
  const metadata = { ...documentLogFields(billed), number, ...late, ...more };
  const entity = document === "quote" ? "quote" : "invoice";
  recordChange(actingAs(tx, by ? JSON.parse(by) : undefined), {
    entity,
    id: billed.id,
    action,
    metadata,
  });
}
