/** Which mails about money still go out when they have waited: reminders to whoever owes something, and nothing of what is void. */
import type { Messages } from "../../ground/sending/again.ts";

/** Of an invoice `i`. */
export const IS_OWED = `i.status IN ('issued', 'partially_paid') AND i.balance_minor > 0
  -- Who had paid all and got some of it back isn't asked for that.
  AND i.total_minor > (
    SELECT coalesce(max(paid), 0) FROM (
      SELECT sum(p.amount_minor) OVER (ORDER BY p.created_at, p.rowid) AS paid
      FROM invoice_payments p
      WHERE p.invoice_id = i.id AND p.reversed_at IS NULL AND p.deleted_at IS NULL))`;

export const REMINDER = "reminder";

export const invoiceMessages: Messages = {
  again(tx, { id, as }) {
    if (tx.get("SELECT 1 FROM invoices WHERE id = ? AND status = 'void'", id)) {
      return { leftOut: "Left out: this invoice is void." };
    }
    if (as !== REMINDER || tx.get(`SELECT 1 FROM invoices i WHERE i.id = ? AND ${IS_OWED}`, id)) {
      return {};
    }
    return { leftOut: "Left out: nothing is owed on this invoice any more." };
  },
};

/** Of receipts. */
export const paymentMessages: Messages = {
  again: (tx, { id }) =>
    tx.get("SELECT 1 FROM invoice_payments WHERE id = ? AND reversed_at IS NOT NULL", id)
      ? { leftOut: "Left out: this payment was reversed." }
      : {},
};
