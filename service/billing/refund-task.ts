/** Manages the task about money that a customer paid but doesn't owe, because the owner has to decide about it. */
import { moneyValue } from "../../domain/money.ts";
import { withCurrency } from "../../domain/papers.ts";
import type { Tx } from "../core/store/account.ts";
import { createOwnerTask, updateOwnerTask } from "../tasks/owner-tasks.ts";
import type { DocumentFields } from "./rows.ts";

type Paid = Pick<DocumentFields, "customer" | "currency" | "contact_id" | "company_id">;

const amountOf = (document: Paid, minor: number): string =>
  withCurrency(document, moneyValue(minor, document.currency));

const titleOf = (document: Paid, minor: number): string =>
  `Give ${amountOf(document, minor)} back, or settle it with ${document.customer.name}`;

/** `explain` gets the customer's name with the amount, as in "Ada Tessier paid USD 400.00". */
export function createRefundTask(
  tx: Tx,
  document: Paid,
  minor: number,
  explain: (paid: string) => string,
): void {
  createOwnerTask(tx, document, {
    title: titleOf(document, minor),
    notes: explain(`${document.customer.name} paid ${amountOf(document, minor)}`),
  });
}

/** Marks the task as done once the money was refunded, or counts on another invoice, so that nobody gives it back again. */
export const completeRefundTask = (tx: Tx, document: Paid, minor: number): void =>
  updateOwnerTask(tx, document, { title: titleOf(document, minor), notes: "" }, false);

/** Opens the task again, or creates it, because the customer's bank has sent the refund back. */
export function reopenRefundTask(tx: Tx, document: Paid, minor: number): void {
  const notes = `The refund of ${amountOf(document, minor)} didn't reach ${document.customer.name}: their bank has sent it back to Stripe.`;
  updateOwnerTask(tx, document, { title: titleOf(document, minor), notes }, true);
}
