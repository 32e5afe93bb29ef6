/**
 * Numbers invoices, quotes, credit notes and receipts. Call `takeNumber` in the transaction that issues the document, so
 * that no number is used twice or skipped, even after a crash.
 */
import type { InvoiceNumbering } from "../../domain/api/billing/settings.ts";
import { schedule } from "../core/jobs/jobs.ts";
import { refuse } from "../core/refusal.ts";
import { insert, type Tx, update } from "../core/store/account.ts";
import { numbersSetBackAt } from "../core/store/restored.ts";
import type { Db } from "../core/store/sqlite.ts";

const SERIES = {
  invoice: { prefix: "INV-", isTaken: "SELECT 1 FROM invoices WHERE number = ?" },
  quote: { prefix: "QT-", isTaken: "SELECT 1 FROM quotes WHERE number = ?" },
  credit_note: { prefix: "CN-", isTaken: "SELECT 1 FROM credit_notes WHERE number = ?" },
  receipt: { prefix: "RC-", isTaken: "SELECT 1 FROM invoice_payments WHERE receipt_number = ?" },
};

export type Series = keyof typeof SERIES;

const PADDING = 4;
/** More numbers than anybody uses between two backups. A gap does no harm, but using a number twice does. */
const SKIPPED_NUMBERS = 100;

/** Returns the next number. Skips used ones, because a restored backup may contain later documents. */
export function numbering(db: Db, series: Series): InvoiceNumbering {
  const { updated_at = "", ...stored } =
    db.get<InvoiceNumbering & { updated_at: string }>(
      `SELECT prefix, padding, next_number, updated_at FROM document_numbers
       WHERE name = ? AND deleted_at IS NULL`,
      series,
    ) ?? {};
  const { prefix, isTaken } = SERIES[series];
  const is_unsure = updated_at < (numbersSetBackAt(db) ?? "");
  const next = { prefix, padding: PADDING, next_number: 1, ...stored, is_unsure };
  if (is_unsure && series !== "invoice") next.next_number += SKIPPED_NUMBERS;
  while (db.get(isTaken, formatNumber(next))) next.next_number++;
  return next;
}

/** Invoice numbers must not have gaps. So after a restore, the user has to confirm the next one. */
export function takeNumber(tx: Tx, series: Series): string {
  const next = numbering(tx, series);
  if (next.is_unsure && series === "invoice") {
    throw refuse(
      "CONFLICT",
      `Older records were brought back, so ${formatNumber(next)} may be on another invoice already. Confirm the next number under Settings → Invoicing → Numbering & defaults.`,
    );
  }
  save(tx, series, { ...next, next_number: next.next_number + 1 });
  tx.run(
    "UPDATE document_numbers SET given = json_patch(given, ?) WHERE name = ?",
    JSON.stringify({ [next.prefix]: next.next_number }),
    series,
  );
  return formatNumber(next);
}

/** Returns the last used number. It isn't read from the documents, because a reset deletes them. */
function lastGiven(db: Db, series: Series, prefix: string): number {
  const row = db.get<{ given: string }>(
    "SELECT given FROM document_numbers WHERE name = ?",
    series,
  );
  return new Map<string, number>(Object.entries(JSON.parse(row?.given ?? "{}"))).get(prefix) ?? 0;
}

export function changeNumbering(tx: Tx, series: Series, changes: Partial<InvoiceNumbering>): void {
  const before = numbering(tx, series);
  const after = { ...before, ...changes };
  const lowest = lastGiven(tx, series, after.prefix) + 1;
  after.next_number = changes.next_number ?? Math.max(before.next_number, lowest);
  if (after.next_number < lowest) {
    throw refuse(
      "CONFLICT",
      `The next number can't be lower than ${lowest}: it would be given out twice.`,
    );
  }
  save(tx, series, after);
  // Repeating invoices may have waited for the number.
  if (before.is_unsure) schedule(tx, { kind: "billing.repeat", key: "", dueAt: tx.now });
}

const formatNumber = ({
  prefix,
  padding,
  next_number,
}: Omit<InvoiceNumbering, "is_unsure">): string =>
  prefix + String(next_number).padStart(padding, "0");

function save(tx: Tx, name: Series, numbers: InvoiceNumbering): void {
  const { prefix, padding, next_number } = numbers;
  const row = tx.get<{ id: string }>("SELECT id FROM document_numbers WHERE name = ?", name);
  if (row) update(tx, "document_numbers", row.id, { prefix, padding, next_number });
  else insert(tx, "document_numbers", { name, prefix, padding, next_number });
}
