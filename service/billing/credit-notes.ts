/** Issues credit notes. They lower what is owed on an issued invoice, together with its taxes. */
import type { CreditNote, CreditNoteBody } from "../../domain/api/billing/payments.ts";
import { moneyValue, percentOfMinor } from "../../domain/money.ts";
import { taxLabel } from "../../domain/papers.ts";
import { refuse, refuseField } from "../core/refusal.ts";
import { accountDay } from "../core/settings/zone.ts";
import { insert, type Tx, update } from "../core/store/account.ts";
import { recordChange } from "../core/store/change.ts";
import type { Db } from "../core/store/sqlite.ts";
import { minorOf } from "./documents.ts";
import { documentLogFields, invoiceById, updateBalance } from "./invoices.ts";
import { takeNumber } from "./numbers.ts";
import { assertPayable, recordPayment } from "./payments.ts";
import { calculateTotals } from "./reckoning.ts";
import type { StoredInvoice, Tax, TaxedAmount, Totals } from "./rows.ts";

export interface StoredCreditNote {
  id: string;
  invoice_id: string;
  number: string;
  issue_date: string;
  reason: string;
  currency: string;
  total_minor: number;
  taxed: TaxedAmount[];
  voided_at: string | null;
  sent_at: string | null;
  pdf_problem: string | null;
}

export function creditNoteById(db: Db, id: string): StoredCreditNote {
  const [row] = creditNotes(db, "id = ?", id);
  if (!row) throw refuse("NOT_FOUND", "This credit note is no longer there.");
  return row;
}

/** Returns the newest first. */
export const creditNotesOf = (db: Db, invoiceId: string): CreditNote[] =>
  creditNotes(db, "invoice_id = ?", invoiceId).map(toCreditNote);

function creditNotes(db: Db, condition: string, id: string): StoredCreditNote[] {
  const rows = db.all<Omit<StoredCreditNote, "taxed"> & { taxed: string }>(
    `SELECT * FROM credit_notes WHERE ${condition} AND deleted_at IS NULL ORDER BY created_at DESC, rowid DESC`,
    id,
  );
  return rows.map((row) => ({ ...row, taxed: JSON.parse(row.taxed) }));
}

export function issueCreditNote(tx: Tx, invoiceId: string, body: CreditNoteBody): string {
  const invoice = invoiceById(tx, invoiceId);
  assertPayable(tx, invoiceId);
  const { currency, balance_minor } = invoice;
  const price = minorOf(body.amount, currency, "amount");
  if (price <= 0) throw refuseField("amount", "is not above 0");
  const { total_minor, taxed } = creditTotals(tx, invoice, body, price);
  if (total_minor > balance_minor) {
    const { display } = moneyValue(balance_minor, currency);
    throw refuse(
      "CONFLICT",
      `With its tax this is more than is owed, which is ${currency} ${display}.`,
    );
  }
  const number = takeNumber(tx, "credit_note");
  const issue_date = accountDay(tx);
  const id = insert(tx, "credit_notes", {
    invoice_id: invoiceId,
    number,
    issue_date,
    reason: body.reason,
    currency,
    total_minor,
    taxed: JSON.stringify(taxed),
  });
  recordPayment(tx, invoiceId, {
    method: "credit_note",
    reference: number,
    received_at: issue_date,
    amount_minor: total_minor,
    credit_note_id: id,
  });
  logCreditNote(tx, id, "credit_note_issued");
  return id;
}

/** The number stays taken, and the invoice's balance goes up again. */
export function voidCreditNote(tx: Tx, id: string): void {
  const { voided_at, invoice_id } = creditNoteById(tx, id);
  if (voided_at) return;
  update(tx, "credit_notes", id, { voided_at: tx.now });
  tx.run("UPDATE invoice_payments SET reversed_at = ? WHERE credit_note_id = ?", tx.now, id);
  updateBalance(tx, invoice_id);
  logCreditNote(tx, id, "credit_note_voided");
}

export const toCreditNote = (row: StoredCreditNote): CreditNote => ({
  id: row.id,
  number: row.number,
  total: moneyValue(row.total_minor, row.currency).display,
  issue_date: row.issue_date,
  reason: row.reason,
  voided: row.voided_at !== null,
  sent_at: row.sent_at,
  tax_breakdown: row.taxed.flatMap(({ name, rate, tax }) =>
    rate === null
      ? []
      : [{ label: taxLabel({ name, rate }), tax: moneyValue(tax, row.currency).display }],
  ),
});

/**
 * An invoice rounds its taxes line by line, a credit note only once. If the credit differs from the balance by no more
 * than that rounding, it takes exactly the balance, so that the invoice is closed.
 */
function creditTotals(
  db: Db,
  invoice: StoredInvoice,
  body: CreditNoteBody,
  price: number,
): Pick<Totals, "total_minor" | "taxed"> {
  const { total_minor, tax_minor, balance_minor, taxed } = invoice;
  const credit = creditAsDocument(invoice, body, price);
  const isWhole = price === total_minor - tax_minor && balance_minor === total_minor;
  const invoiceTaxes = taxed.filter(({ rate }) => rate !== null);
  const isCredited = ({ id, rate }: TaxedAmount) =>
    credit.taxes.some((tax) => tax.id === id && tax.rate === rate);
  if (isWhole && invoiceTaxes.every(isCredited)) return { total_minor, taxed };
  const sums = calculateTotals(credit, false);
  const missing = balance_minor - sums.total_minor;
  const largest = sums.taxed.toSorted((a, b) => b.tax - a.tax)[0];
  // The largest tax takes the difference, or the amount if there is no tax.
  const part = largest?.rate === null ? "on" : "tax";
  if (
    !largest ||
    largest[part] + missing < 0 ||
    Math.abs(missing) > roundingTolerance(db, invoice, credit.taxes)
  ) {
    return sums;
  }
  return {
    total_minor: balance_minor,
    taxed: sums.taxed.map((entry) =>
      entry === largest ? { ...entry, [part]: entry[part] + missing } : entry,
    ),
  };
}

/** Returns the largest difference that rounding can make between an invoice's taxes and those of all its credits. */
function roundingTolerance(db: Db, { id, taxed }: StoredInvoice, taxes: Tax[]): number {
  const notes = creditNotes(db, "voided_at IS NULL AND invoice_id = ?", id);
  const before = notes.flatMap((note) => note.taxed).filter(({ rate }) => rate !== null);
  const credited = taxes.length + before.length;
  if (credited === 0) return 0;
  const charged = taxed.filter(({ rate }) => rate !== null);
  const byLine = charged.map(({ on, rate, tax }) =>
    Math.abs(tax - (percentOfMinor(on, rate ?? "") ?? tax)),
  );
  const lineRounding = byLine.reduce((sum, rounding) => sum + rounding, 0);
  // Rounding changes each amount by half a unit at most.
  return lineRounding + Math.ceil((credited + charged.length) / 2);
}

/** Returns the credit as a document with one line, to calculate its totals. */
function creditAsDocument({ currency, taxed }: StoredInvoice, body: CreditNoteBody, price: number) {
  const { tax_ids, tax_rate } = body;
  const single: Tax[] = tax_rate ? [{ id: "t1", name: "Tax", rate: tax_rate }] : [];
  // An exempt customer was charged none of the invoice's taxes.
  const charged = taxed.flatMap(({ id, name, rate }) => (rate === null ? [] : { id, name, rate }));
  const credited = tax_ids ? charged.filter(({ id }) => tax_ids.includes(id)) : single;
  const line = {
    item_id: null,
    name: body.reason,
    description: null,
    quantity: "1",
    price,
    discount_percent: null,
    discount: null,
    tax_ids: credited.map(({ id }) => id),
    time_entry_id: null,
    net: 0,
  };
  return { currency, taxes: credited, lines: [line], charges: [] };
}

function logCreditNote(tx: Tx, id: string, action: string): void {
  const { invoice_id, number, total_minor, currency } = creditNoteById(tx, id);
  const invoice = invoiceById(tx, invoice_id);
  const metadata = {
    ...documentLogFields(invoice),
    number,
    invoice_number: invoice.number,
    total: moneyValue(total_minor, currency).display,
  };
  recordChange(tx, { entity: "invoice", id: invoice_id, action, metadata });
}
