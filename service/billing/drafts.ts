/** Updates drafts when the user edits them, or when the customer's tax status changes. */
import { changesOf } from "../core/records/changes.ts";
import { refuse } from "../core/refusal.ts";
import { type Tx, update } from "../core/store/account.ts";
import { customerOf } from "./customers.ts";
import { calculateTotals } from "./reckoning.ts";
import { type BilledTo, type DocumentFields, type RowOf, readRow, toColumns } from "./rows.ts";

/** Returns whether anything changed. If somebody else has changed the draft, refuses with its present values. */
export function changeDraft<Row extends DocumentFields>(
  tx: Tx,
  table: "invoices" | "quotes",
  before: Row,
  draft: Partial<Row>,
  { updated_at }: { updated_at?: string },
  present: () => object,
): boolean {
  const changes = changesOf(toColumns(before), toColumns(draft));
  if (!changes) return false;
  if (updated_at && updated_at !== before.updated_at) {
    throw refuse("CHANGED", "Somebody else has changed this draft in the meantime.", {
      present: present(),
    });
  }
  update(tx, table, before.id, changes);
  return true;
}

/** Recalculates the drafts of a customer, because the customer may be tax exempt now, or no longer. */
export function recalculateDrafts(tx: Tx, { contact_id, company_id }: BilledTo): void {
  // The plus keeps SQLite from reading all documents without a company, or without a contact.
  const isTheirs = contact_id
    ? "contact_id IS ? AND +company_id IS ?"
    : "+contact_id IS ? AND company_id IS ?";
  for (const table of ["invoices", "quotes"]) {
    const drafts = tx.all<RowOf<DocumentFields>>(
      `SELECT * FROM ${table} WHERE status = 'draft' AND deleted_at IS NULL AND ${isTheirs}`,
      contact_id,
      company_id,
    );
    if (drafts.length === 0) continue;
    const isExempt = customerOf(tx, { contact_id, company_id })?.is_tax_exempt ?? false;
    for (const draft of drafts.map(readRow)) {
      const columns = Object.entries(toColumns(calculateTotals(draft, isExempt)));
      // `updated_at` stays, so that a user who has the draft open can still save it.
      tx.run(
        `UPDATE ${table} SET ${columns.map(([name]) => `${name} = ?`).join(", ")} WHERE id = ?`,
        ...columns.map(([, value]) => value),
        draft.id,
      );
    }
  }
}
