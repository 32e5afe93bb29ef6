/**
 * Restores card payments that are missing in a restored backup, or in an older copy of the account. Otherwise customers
 * would have to pay again.
 */
import { currencyDigits } from "../../../domain/money.ts";
import { fromStripeAmount, type PaidPage } from "../../core/providers/stripe.ts";
import type { Tx } from "../../core/store/account.ts";
import { type CheckoutRow, recordCardPayment } from "./checkout-results.ts";
import { checkStripeSoon } from "./connection.ts";

const DOCUMENT_EXISTS = `(invoice_id IN (SELECT id FROM invoices WHERE deleted_at IS NULL)
  OR quote_id IN (SELECT id FROM quotes WHERE deleted_at IS NULL))`;

/**
 * The payment pages are still there, because no backup replaces them. Refunds since the backup was made are fetched
 * from Stripe.
 */
export function restorePayments(tx: Tx, madeAt: string | undefined): void {
  const paid = tx.all<CheckoutRow & { session: string; updated_at: string }>(
    `SELECT * FROM card_checkouts WHERE state = 'paid' AND ${DOCUMENT_EXISTS}
       AND session NOT IN (SELECT outside_id FROM invoice_payments WHERE outside_id IS NOT NULL)`,
  );
  for (const row of paid) recordCardPayment(tx, row, row.session, row.updated_at);
  if (!madeAt) return;
  const since = BigInt(Math.floor(Date.parse(madeAt) / 1000));
  if (tx.run("UPDATE stripe_accounts SET heard_until = min(heard_until, ?)", since))
    checkStripeSoon(tx);
}

/** Restores a page that was opened after the copy was made. Returns whether the page is one of ours. */
export function restoreCheckout(tx: Tx, session: string, { amount, ...page }: PaidPage): boolean {
  const { id, invoice_id = null, quote_id = null, accepted_by_name = null, currency } = page;
  const amount_minor = fromStripeAmount(amount, currency, currencyDigits(currency));
  return (
    tx.run(
      `INSERT OR IGNORE INTO card_checkouts
         (id, user_id, invoice_id, quote_id, accepted_by_name, amount_minor, currency, session, created_at, updated_at)
       SELECT ?1, ?2, invoice_id, quote_id, ?5, ?6, ?7, ?8, ?9, ?9 FROM (SELECT ?3 AS invoice_id, ?4 AS quote_id)
       WHERE ${DOCUMENT_EXISTS}`,
      id,
      tx.userId,
      invoice_id,
      quote_id,
      accepted_by_name,
      amount_minor,
      currency,
      session,
      tx.now,
    ) > 0
  );
}
