/**
 * Updates balances, drafts and time entries after a merge, because payments, time or billing details from the backup
 * may be newer than the existing invoices.
 */
import type { Tx } from "../core/store/account.ts";
import { recalculateDrafts } from "./drafts.ts";
import { invoiceById, updateBalanceSilently } from "./invoices.ts";
import type { BilledTo } from "./rows.ts";

export function updateMergedBilling(tx: Tx): void {
  const invoices = tx.all<{ id: string }>(
    `SELECT i.id FROM invoices i LEFT JOIN (
       SELECT invoice_id, sum(amount_minor) AS paid FROM invoice_payments
       WHERE reversed_at IS NULL AND deleted_at IS NULL GROUP BY invoice_id
     ) p ON p.invoice_id = i.id
     WHERE i.deleted_at IS NULL AND i.paid_minor <> coalesce(p.paid, 0)`,
  );
  for (const { id } of invoices) updateBalanceSilently(tx, invoiceById(tx, id));

  const drafts = (table: string) =>
    `SELECT contact_id, company_id FROM ${table} WHERE status = 'draft' AND deleted_at IS NULL`;
  const customers = tx.all<BilledTo>(`${drafts("invoices")} UNION ${drafts("quotes")}`);
  for (const customer of customers) recalculateDrafts(tx, customer);

  for (const sql of RELINK_TIME) tx.run(sql);
}

/**
 * Links time entries to the invoice whose lines contain them. An issued invoice comes before a draft, because SQLite takes
 * the columns beside `min(…)` from the row with the lowest value.
 */
const RELINK_TIME = [
  "SET invoice_id = NULL WHERE invoice_id IS NOT NULL AND (id, invoice_id) NOT IN (SELECT entry, invoice FROM billed)",
  "SET invoice_id = billed.invoice FROM billed WHERE billed.entry = time_entries.id AND time_entries.invoice_id IS NULL",
].map(
  (change) => `
  WITH billed AS MATERIALIZED (
    SELECT line.value ->> 'time_entry_id' AS entry, i.id AS invoice, min(i.status = 'draft')
    FROM invoices i, json_each(i.lines) line
    WHERE i.deleted_at IS NULL AND i.status <> 'void' AND entry IS NOT NULL
    GROUP BY entry)
  UPDATE time_entries ${change}`,
);
