/**
 * The series of numbers. One is taken in the transaction that issues its document, so that each is given out once and none
 * is missing, however many issue at the same moment and whenever the service ends.
 */
import type { InvoiceNumbering } from "../../domain/api/billing/settings.ts";
import { schedule } from "../ground/jobs/jobs.ts";
import { refuse } from "../ground/refusal.ts";
import { insert, type Tx, update } from "../ground/store/account.ts";
import { numbersSetBackAt } from "../ground/store/restored.ts";
import type { Db } from "../ground/store/sqlite.ts";

const SERIES = {
  invoice: { prefix: "INV-", taken: "SELECT 1 FROM invoices WHERE number = ?" },
  quote: { prefix: "QT-", taken: "SELECT 1 FROM quotes WHERE number = ?" },
  credit_note: { prefix: "CN-", taken: "SELECT 1 FROM credit_notes WHERE number = ?" },
  receipt: { prefix: "RC-", taken: "SELECT 1 FROM invoice_payments WHERE receipt_number = ?" },
};

export type Series = keyof typeof SERIES;

const PADDING = 4;
/** More than anybody issues between two copies. A gap does no harm; the same number twice does. */
const LEFT_OUT = 100;

/** The next number is one that is free: a backup may have brought documents that are ahead of the series. */
export function numbering(db: Db, series: Series): InvoiceNumbering {
  const { updated_at = "", ...stored } =
    db.get<InvoiceNumbering & { updated_at: string }>(
      `SELECT prefix, padding, next_number, updated_at FROM document_numbers
       WHERE name = ? AND deleted_at IS NULL`,
      series,
    ) ?? {};
  const { prefix, taken } = SERIES[series];
  const is_unsure = updated_at < (numbersSetBackAt(db) ?? "");
  const next = { prefix, padding: PADDING, next_number: 1, ...stored, is_unsure };
  if (is_unsure && series !== "invoice") next.next_number += LEFT_OUT;
  while (db.get(taken, numberOf(next))) next.next_number++;
  return next;
}

/** Invoices have to be numbered without gaps, so there a person says where to go on. */
export function takeNumber(tx: Tx, series: Series): string {
  const next = numbering(tx, series);
  if (next.is_unsure && series === "invoice") {
    throw refuse(
      "CONFLICT",
      `Older records were brought back, so ${numberOf(next)} may be on another invoice already. Confirm the next number under Settings → Invoicing → Numbering & defaults.`,
    );
  }
  save(tx, series, { ...next, next_number: next.next_number + 1 });
  tx.run(
    "UPDATE document_numbers SET given = json_patch(given, ?) WHERE name = ?",
    JSON.stringify({ [next.prefix]: next.next_number }),
    series,
  );
  return numberOf(next);
}

/** The documents themselves may be gone, as after a reset. */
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
  const least = lastGiven(tx, series, after.prefix) + 1;
  after.next_number = changes.next_number ?? Math.max(before.next_number, least);
  if (after.next_number < least) {
    throw refuse(
      "CONFLICT",
      `The next number can't be lower than ${least}: it would be given out twice.`,
    );
  }
  save(tx, series, after);
  // Invoices that repeat have waited for it.
  if (before.is_unsure) schedule(tx, { kind: "billing.repeat", key: "", dueAt: tx.now });
}

const numberOf = ({ prefix, padding, next_number }: Omit<InvoiceNumbering, "is_unsure">): string =>
  prefix + String(next_number).padStart(padding, "0");

function save(tx: Tx, name: Series, numbers: InvoiceNumbering): void {
  const { prefix, padding, next_number } = numbers;
  const row = tx.get<{ id: string }>("SELECT id FROM document_numbers WHERE name = ?", name);
  if (row) update(tx, "document_numbers", row.id, { prefix, padding, next_number });
  else insert(tx, "document_numbers", { name, prefix, padding, next_number });
}
