/** Drafts change with what their users type, and with what was changed about their customer. */
import { changesOf } from "../ground/records/changes.ts";
import { refuse } from "../ground/refusal.ts";
import { type Tx, update } from "../ground/store/account.ts";
import { customerOf } from "./customers.ts";
import { reckon } from "./reckoning.ts";
import { type BilledTo, columnsFor, type DocumentFields, type RowOf, readRow } from "./rows.ts";

/** Answers whether anything changed. What somebody else has changed since is refused with the present values. */
export function changeDraft<Row extends DocumentFields>(
  tx: Tx,
  table: "invoices" | "quotes",
  before: Row,
  draft: Partial<Row>,
  { updated_at }: { updated_at?: string },
  present: () => object,
): boolean {
  const changes = changesOf(columnsFor(before), columnsFor(draft));
  if (!changes) return false;
  if (updated_at && updated_at !== before.updated_at) {
    throw refuse("CHANGED", "Somebody else has changed this draft in the meantime.", {
      present: present(),
    });
  }
  update(tx, table, before.id, changes);
  return true;
}

/** Charges their taxes, or none, as it holds for the customer now. */
export function reckonDrafts(tx: Tx, { contact_id, company_id }: BilledTo): void {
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
      const columns = Object.entries(columnsFor(reckon(draft, isExempt)));
      // Who has it open just now has changed the same: `updated_at` stays.
      tx.run(
        `UPDATE ${table} SET ${columns.map(([name]) => `${name} = ?`).join(", ")} WHERE id = ?`,
        ...columns.map(([, value]) => value),
        draft.id,
      );
    }
  }
}
