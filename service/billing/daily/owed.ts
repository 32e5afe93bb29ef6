/**
 * Checks waiting emails again: reminders only go to customers who still owe something, and nothing is sent for void
 * invoices.
 */
import type { Tx } from "../../core/store/account.ts";
import type { Messages, Recheck } from "../../core/store/messages.ts";
import { customerOf } from "../customers.ts";
import { type Billed, findBillingAddresses } from "../emails/billing-addresses.ts";
import type { DocumentKind } from "../papers.ts";

/** Whether the customer of an invoice `i` owes something. */
export const IS_OWED = `i.status IN ('issued', 'partially_paid') AND i.balance_minor > 0
  -- If a paid invoice was partly refunded, the customer isn't asked for that money. Entries from before this invoice,
  -- such as a refunded deposit, count as one sum, because the invoice asks for the rest.
  AND i.total_minor > (
    SELECT coalesce(max(paid), 0) FROM (
      SELECT sum(p.amount_minor) OVER (
        ORDER BY max(p.created_at, i.created_at), iif(p.created_at < i.created_at, 0, p.rowid)) AS paid
      FROM invoice_payments p
      WHERE p.invoice_id = i.id AND p.reversed_at IS NULL AND p.deleted_at IS NULL))`;

/** Marks a reminder with the amount that it names. */
export const reminderKey = (minor: number): string => `reminder ${minor}`;

export const invoiceMessages: Messages = {
  recheck(tx, { id, as = "" }) {
    const invoice = tx.get<Billed & { status: string; balance_minor: number }>(
      "SELECT id, contact_id, company_id, first_invoice_id, status, balance_minor FROM invoices WHERE id = ?",
      id,
    );
    if (!invoice || invoice.status === "void") {
      return { leftOut: "Left out: this invoice is void." };
    }
    if (as.startsWith("reminder")) {
      if (!tx.get(`SELECT 1 FROM invoices i WHERE i.id = ? AND ${IS_OWED}`, id)) {
        return { leftOut: "Left out: nothing is owed on this invoice any more." };
      }
      // Older versions stored no amount.
      if (as !== "reminder" && as !== reminderKey(invoice.balance_minor)) {
        return { leftOut: "Left out: another amount is open by now. The next reminder names it." };
      }
    }
    return presentRecipient(tx, "invoice", invoice);
  },
  /** Forgets the reminder, so that the next morning sends another one if something is still owed. */
  leftOut(tx, { id, as = "" }) {
    if (!as.startsWith("reminder")) return;
    tx.run(
      `DELETE FROM invoice_reminders WHERE id =
         (SELECT id FROM invoice_reminders WHERE invoice_id = ? ORDER BY sent_on DESC, created_at DESC LIMIT 1)`,
      id,
    );
  },
};

/** Checks receipts. */
export const paymentMessages: Messages = {
  recheck(tx, { id }) {
    const payment = tx.get<Billed & { document: DocumentKind; reversed_at: string | null }>(
      `SELECT p.reversed_at, coalesce(i.id, q.id) AS id, i.first_invoice_id,
         iif(i.id IS NULL, 'quote', 'invoice') AS document,
         iif(i.id IS NULL, q.contact_id, i.contact_id) AS contact_id,
         iif(i.id IS NULL, q.company_id, i.company_id) AS company_id
       FROM invoice_payments p
       LEFT JOIN invoices i ON i.id = p.invoice_id AND (i.number IS NOT NULL OR p.quote_id IS NULL)
       LEFT JOIN quotes q ON q.id = p.quote_id WHERE p.id = ?`,
      id,
    );
    if (!payment || payment.reversed_at) return { leftOut: "Left out: this payment was reversed." };
    return presentRecipient(tx, payment.document, payment);
  },
};

/** The address may have been corrected or removed since. */
function presentRecipient(tx: Tx, document: DocumentKind, billed: Billed): Recheck {
  const [first] = findBillingAddresses(tx, document, billed) ?? [];
  if (first) return { to: first.email };
  const isGone = !customerOf(tx, billed);
  return {
    leftOut: `Left out: the customer ${isGone ? "was deleted" : "has no email address any more"}.`,
  };
}
