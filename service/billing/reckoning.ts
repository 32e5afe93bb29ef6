/** Calculates the totals of a document, by the same rules as the editor's preview (`domain/totals.ts`). */
import { fromMinorPreview, MAX_CENTS } from "../../domain/money.ts";
import { previewTotals } from "../../domain/totals.ts";
import { refuse } from "../core/refusal.ts";
import type { DocumentContent, Line, Tax, TaxedAmount, Totals } from "./rows.ts";

/** If the customer is exempt, the taxes stay on the document, but none is charged. */
export function calculateTotals(content: DocumentContent, isExempt: boolean): Totals {
  const { currency, charges } = content;
  const text = (minor: number) => fromMinorPreview(minor, currency);
  const taxesIn = (ids: string[]) =>
    isExempt ? [] : content.taxes.filter(({ id }) => ids.includes(id));

  const lines = content.lines.map((line) => {
    const priced = {
      quantity: line.quantity,
      unit_price: text(line.price),
      discount_percent: line.discount_percent,
      discount_amount: line.discount === null ? null : text(line.discount),
    };
    return { ...priced, taxes: taxesIn(line.tax_ids) };
  });
  const chargeParts = charges.map(({ amount, tax_ids }) => ({
    amount: text(amount),
    taxes: taxesIn(tax_ids),
  }));
  const nets = lines.map(
    (line) => previewTotals([{ ...line, taxes: [] }], [], currency).subtotalMinor,
  );
  const totals = previewTotals(lines, chargeParts, currency);
  const sizes = [totals.subtotalMinor, totals.totalMinor, ...nets];
  if (sizes.some((size) => Math.abs(size) > MAX_CENTS)) {
    throw refuse("INVALID_BODY", "This comes to more than can be billed at once.");
  }

  const parts = [
    ...lines.map(({ taxes }, i) => ({ taxes, amount: nets[i] as number })),
    ...chargeParts.map(({ taxes }, i) => ({ taxes, amount: charges[i]?.amount ?? 0 })),
  ];
  return {
    lines: content.lines.map((line, i): Line => ({ ...line, net: nets[i] as number })),
    subtotal_minor: totals.subtotalMinor,
    tax_minor: totals.taxMinor,
    total_minor: totals.totalMinor,
    taxed: taxedParts(isExempt ? [] : content.taxes, parts, totals.taxRows),
  };
}

function taxedParts(
  taxes: Tax[],
  parts: { taxes: Tax[]; amount: number }[],
  rows: { id: string; minor: number }[],
): TaxedAmount[] {
  const sum = (list: typeof parts) => list.reduce((total, { amount }) => total + amount, 0);
  const charged = taxes.flatMap((tax) => {
    const row = rows.find(({ id }) => id === tax.id);
    const on = sum(parts.filter((part) => part.taxes.some(({ id }) => id === tax.id)));
    return row ? [{ ...tax, on, tax: row.minor }] : [];
  });
  const untaxed = parts.filter((part) => part.taxes.length === 0);
  if (untaxed.length === 0) return charged;
  return [...charged, { id: "", name: "", rate: null, on: sum(untaxed), tax: 0 }];
}
