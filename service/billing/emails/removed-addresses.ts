/** Remembers addresses that were removed from a customer, so that they get no invoices any more (`billing-addresses.ts`). */
import { insert, type Tx } from "../../core/store/account.ts";
import type { BilledTo } from "../rows.ts";

/** Call this when the address of a customer changes, on their page or in their billing details. */
export function noteRemovedAddress(
  tx: Tx,
  { contact_id = null, company_id = null }: Partial<BilledTo>,
  before: string | null,
  after: string | null,
): void {
  if (!before || before.toLowerCase() === after?.toLowerCase()) return;
  insert(tx, "removed_addresses", { contact_id, company_id, email: before });
}
