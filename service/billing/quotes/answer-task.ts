import type { Quote } from "../../../domain/api/billing/quotes.ts";
import { withCurrency } from "../../../domain/papers.ts";
import type { Tx } from "../../core/store/account.ts";
import { createOwnerTask, reasonOf } from "../../tasks/owner-tasks.ts";

/**
 * Creates a task with what a customer has answered online. The owner knows the answers that they have entered, and those
 * from before a restore.
 */
export function reportAnswer(tx: Tx, quote: Quote): void {
  if (tx.by?.kind !== "guest" || tx.quiet) return;
  const { status, number, customer_name, accepted_by_name, deposit_paid, declined_reason } = quote;
  const about = `quote ${number} for ${withCurrency(quote, quote.total)}`;
  if (status === "declined") {
    createOwnerTask(tx, quote, {
      title: `${customer_name} declined ${about}`,
      notes: reasonOf(declined_reason),
    });
    return;
  }
  const deposit =
    deposit_paid.minor > 0 ? ` and paid the deposit of ${withCurrency(quote, deposit_paid)}` : "";
  createOwnerTask(tx, quote, {
    title: `${customer_name} accepted ${about}`,
    notes: `${accepted_by_name} accepted it online${deposit}. Create the invoice on the quote's page when you are ready to bill.`,
  });
}
