/** Creates a task about money that a customer paid but doesn't owe, because the owner has to decide about it. */
import { moneyValue } from "../../domain/money.ts";
import { withCurrency } from "../../domain/papers.ts";
import type { Tx } from "../core/store/account.ts";
import { createOwnerTask } from "../tasks/owner-tasks.ts";
import type { DocumentFields } from "./rows.ts";

/** `explain` gets the customer's name with the amount, as in "Ada Tessier paid USD 400.00". */
export function createRefundTask(
  tx: Tx,
  document: Pick<DocumentFields, "customer" | "currency" | "contact_id" | "company_id">,
  minor: number,
  explain: (paid: string) => string,
): void {
  const { name } = document.customer;
  const amount = withCurrency(document, moneyValue(minor, document.currency));
  createOwnerTask(tx, document, {
    title: `Give ${amount} back, or settle it with ${name}`,
    notes: explain(`${name} paid ${amount}`),
  });
}
