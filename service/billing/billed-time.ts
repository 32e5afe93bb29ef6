/** Worked time on invoices: an entry is billed once, and can't change as long as its invoice holds it. */
import { refuse } from "../refusal.ts";
import type { Tx } from "../store/account.ts";
import type { Line } from "./rows.ts";

/** The invoice bills the time that its lines name, and no other. */
export function holdTime(tx: Tx, invoiceId: string, lines: Pick<Line, "time_entry_id">[]): void {
  const ids = lines.flatMap(({ time_entry_id }) => time_entry_id ?? []);
  const wanted = JSON.stringify(ids);
  tx.run(
    `UPDATE time_entries SET invoice_id = NULL
     WHERE invoice_id = ? AND id NOT IN (SELECT value FROM json_each(?))`,
    invoiceId,
    wanted,
  );
  const held = tx.run(
    `UPDATE time_entries SET invoice_id = ? WHERE id IN (SELECT value FROM json_each(?))
     AND coalesce(invoice_id, ?) = ? AND duration_sec IS NOT NULL AND deleted_at IS NULL`,
    invoiceId,
    wanted,
    invoiceId,
    invoiceId,
  );
  if (held < ids.length)
    throw refuse("CONFLICT", "Some of this time is on another invoice already, or gone.");
}

export function releaseTime(tx: Tx, invoiceId: string): void {
  holdTime(tx, invoiceId, []);
}
