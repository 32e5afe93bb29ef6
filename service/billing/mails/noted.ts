/** A document counts as sent once a server has taken the mail that brings it, whoever wrote it and however long that took. */
import { unqueue } from "../../email/queue.ts";
import { eraseMessages } from "../../email/reading.ts";
import { listen } from "../../ground/jobs/events.ts";
import { Refusal } from "../../ground/refusal.ts";
import { accountDay } from "../../ground/settings/zone.ts";
import {
  type Account,
  type Actor,
  insert,
  softDelete,
  type Tx,
  update,
} from "../../ground/store/account.ts";
import { actingAs } from "../../ground/store/acting.ts";
import { change } from "../../ground/store/change.ts";
import type { Db } from "../../ground/store/sqlite.ts";
import { askOwner } from "../ask-owner.ts";
import { creditNoteById } from "../credit-notes.ts";
import { aboutDocument, invoiceById } from "../invoices.ts";
import { billedBy, type Kind, TABLES } from "../papers.ts";

export interface Brought {
  document: Kind;
  id: string;
  /** A reminder or a receipt doesn't make its invoice sent. */
  kind: "document" | "reminder" | "receipt";
}

interface Row extends Brought {
  row: string;
  by: string | null;
  sent_to: string;
  send_error: string | null;
}

export function noteMail(tx: Tx, message_id: string, { document, id, kind }: Brought): void {
  const by = tx.by ? JSON.stringify(tx.by) : null;
  insert(tx, "document_mails", { message_id, kind, by, [`${document}_id`]: id });
}

const WAITING = `
  SELECT d.id AS row, d.kind, d.by, m.send_error,
    iif(d.invoice_id IS NOT NULL, 'invoice', iif(d.quote_id IS NOT NULL, 'quote', 'credit_note')) AS document,
    coalesce(d.invoice_id, d.quote_id, d.credit_note_id) AS id,
    (SELECT group_concat(value ->> 'email', ', ') FROM json_each(m.to_json)) AS sent_to
  FROM document_mails d JOIN email_messages m ON m.id = d.message_id
  WHERE d.deleted_at IS NULL AND d.state <> 'sent'`;

/** Once, however often it is told. */
export function noteSent(tx: Tx, messageId: string): void {
  const found = tx.get<Row>(`${WAITING} AND m.id = ? AND m.folder = 'sent'`, messageId);
  if (!found) return;
  update(tx, "document_mails", found.row, { state: "sent" });
  const { document, id, kind, sent_to } = found;
  if (kind === "document") update(tx, TABLES[document], id, { sent_at: tx.now });
  if (kind === "receipt") return;
  const refused = refusedOf(tx, messageId)?.to_json;
  const got = sent_to.split(", ").filter((one) => !refused?.includes(JSON.stringify(one)));
  const action = kind === "reminder" ? "reminder_sent" : `${document}_sent`;
  log(tx, found, action, { sent_to: got.join(", "), to: got.join(", ") });
}

/** Of several recipients, those whom the server has refused while the others got the mail. */
export const refusedOf = (db: Db, messageId: string) =>
  db.get<{ to_json: string; send_error: string }>(
    "SELECT to_json, send_error FROM email_messages WHERE thread_id = ?",
    `${messageId}-refused`,
  );

export const notingSent = listen(["email.sent"], (tx, { payload }) => noteSent(tx, payload.id), {
  wants: ({ payload }, db) =>
    db.get("SELECT 1 FROM document_mails WHERE message_id = ? AND state <> 'sent'", payload.id) !==
    undefined,
});

/**
 * Reminders that still wait for the mail server, in whose place a newer one goes: else all would arrive at once. Answers
 * whether none is being sent just now, or has gone out since that time.
 */
export function takeBackReminders(tx: Tx, invoiceId: string, since: string): boolean {
  const mails = mailsOf(tx, "invoice", invoiceId, "reminder");
  return mails.every(({ sent_at }) => !sent_at || sent_at < since) && takeBack(tx, mails);
}

/** The user sends by hand what still waits to go out by itself. */
export function takeBackAutomatic(tx: Tx, document: Kind, id: string): void {
  const mails = mailsOf(tx, document, id, "document");
  takeBack(
    tx,
    mails.filter(({ by }) => by !== null),
  );
}

interface Mail {
  id: string;
  message_id: string;
  by: string | null;
  folder: string;
  sent_at: string | null;
}

const mailsOf = (db: Db, document: Kind, id: string, kind: Brought["kind"]) =>
  db.all<Mail>(
    `SELECT d.id, d.message_id, d.by, m.folder, m.sent_at
     FROM document_mails d JOIN email_messages m ON m.id = d.message_id
     WHERE d.${document}_id = ? AND d.kind = ? AND d.deleted_at IS NULL`,
    id,
    kind,
  );

/** Answers false where one is being sent at this moment. */
function takeBack(tx: Tx, mails: Mail[]): boolean {
  for (const { id, message_id } of mails.filter(({ folder }) => folder === "scheduled")) {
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

/** What went out by itself and was never taken has nobody else who looks. */
export function noteFailures(account: Account): void {
  const failed = account.all<Row>(
    `${WAITING} AND d.state = 'waiting' AND m.folder = 'outbox-failed'`,
  );
  if (failed.length === 0) return;
  account.write((tx) => {
    for (const found of failed) {
      update(tx, "document_mails", found.row, { state: "failed" });
      const error = found.send_error ?? "";
      const by = found.by && (JSON.parse(found.by) as Actor);
      if (found.kind !== "document") log(tx, found, `${found.kind}_failed`, { error });
      else if (by && by.kind === "schedule") {
        tellUnsent(tx, by.id, found.id, error);
      }
    }
  });
}

/** Nobody sits before an invoice that a schedule sends, and its page forgets the reason with the next one. */
export function tellUnsent(tx: Tx, scheduleId: string, invoiceId: string, why: string): void {
  const invoice = invoiceById(tx, invoiceId);
  const { number, customer, sent_at, status } = invoice;
  update(tx, "invoice_schedules", scheduleId, {
    last_error: `${number} was issued, but not sent: ${why}`,
  });
  if (sent_at || status === "void") return;
  askOwner(tx, invoice, {
    title: `Send invoice ${number} to ${customer.name}`,
    description: `It was issued by itself, but couldn't be sent. ${why}`,
  });
}

function log(tx: Tx, { document, id, by }: Row, action: string, more: object): void {
  const billed = billedBy(tx, document, id);
  const number = document === "credit_note" ? creditNoteById(tx, id).number : billed.number;
  const late = action.startsWith("reminder") && {
    days_overdue: Temporal.PlainDate.from(invoiceById(tx, id).due_date).until(accountDay(tx)).days,
  };
  const metadata = { ...aboutDocument(billed), number, ...late, ...more };
  const entity = document === "quote" ? "quote" : "invoice";
  change(actingAs(tx, by ? JSON.parse(by) : undefined), {
    entity,
    id: billed.id,
    action,
    metadata,
  });
}
