import type { InvoiceTax } from "../../../domain/api/billing/documents.ts";
import type { TaxPreset } from "../../../domain/api/billing/settings.ts";
import { normalizeTaxRate } from "../../../domain/invoices.ts";
import { taxesOfNewLine } from "../../../domain/line-taxes.ts";

export const MAX_TAXES = 5;

/** The sales taxes of Canada. */
export const PROVINCES: readonly {
  label: string;
  taxes: readonly [name: string, rate: string][];
}[] = [
  { label: "Alberta", taxes: [["GST", "5"]] },
  {
    label: "British Columbia",
    taxes: [
      ["GST", "5"],
      ["PST", "7"],
    ],
  },
  {
    label: "Manitoba",
    taxes: [
      ["GST", "5"],
      ["RST", "7"],
    ],
  },
  { label: "New Brunswick", taxes: [["HST", "15"]] },
  { label: "Newfoundland and Labrador", taxes: [["HST", "15"]] },
  { label: "Nova Scotia", taxes: [["HST", "14"]] },
  { label: "Northwest Territories", taxes: [["GST", "5"]] },
  { label: "Nunavut", taxes: [["GST", "5"]] },
  { label: "Ontario", taxes: [["HST", "13"]] },
  { label: "Prince Edward Island", taxes: [["HST", "15"]] },
  {
    label: "Quebec",
    taxes: [
      ["GST", "5"],
      ["QST", "9.975"],
    ],
  },
  {
    label: "Saskatchewan",
    taxes: [
      ["GST", "5"],
      ["PST", "6"],
    ],
  },
  { label: "Yukon", taxes: [["GST", "5"]] },
];

export function nextTaxId(taxes: readonly { id: string }[]): string {
  let number = taxes.length + 1;
  while (taxes.some(({ id }) => id === `t${number}`)) number++;
  return `t${number}`;
}

/** A preset called "HST 13%" becomes the tax "HST". */
export const presetTax = (
  { name, rate }: Pick<TaxPreset, "name" | "rate">,
  id: string,
): InvoiceTax => ({
  id,
  name: name.replace(/\s*\d+([.,]\d+)?\s*%\s*$/, "").trim() || name,
  rate: normalizeTaxRate(rate),
});

/**
 * Returns the taxes that come to this rate: all of the document's together, or one of them. Returns null if none do.
 */
export function taxesOfRate(rate: string, taxes: readonly InvoiceTax[]): string[] | null {
  if (Number(rate) === 0) return [];
  // A line carries only one rate of each tax.
  const all = taxesOfNewLine(taxes, []);
  if (wholeRate(rate) === sumOf(taxes.filter(({ id }) => all.includes(id)))) return all;
  const only = taxes.find((tax) => normalizeTaxRate(tax.rate) === rate);
  return only ? [only.id] : null;
}

type Taxed = { tax_ids?: string[]; tax_rate?: string | null };

/**
 * Older documents have no named taxes, but one rate for each line and charge. Returns named taxes for them, and which
 * of these each line and charge carries.
 */
export function namedTaxes(parts: readonly Taxed[], presets: readonly TaxPreset[]) {
  const taxes: InvoiceTax[] = [];
  const carried = parts.map(({ tax_rate }): string[] => {
    const rate = normalizeTaxRate(tax_rate ?? "");
    if (Number(rate) === 0) return [];
    if (sumOf(taxes) === wholeRate(rate)) return taxes.map(({ id }) => id);
    const known = taxes.find((tax) => tax.rate === rate);
    if (known) return [known.id];
    const preset = presets.find((candidate) => normalizeTaxRate(candidate.rate) === rate);
    const tax = presetTax({ name: preset?.name ?? "Tax", rate }, nextTaxId(taxes));
    taxes.push(tax);
    return [tax.id];
  });
  const isShared = (name: string) => taxes.filter((tax) => tax.name === name).length > 1;
  return {
    taxes: taxes.map((tax) =>
      isShared(tax.name) ? { ...tax, name: `${tax.name} ${tax.rate}%` } : tax,
    ),
    carried,
  };
}

/**
 * Turns a rate into a whole number, because in floating point 5 + 9.975 may differ from 14.975. Rates have at most four
 * decimals.
 */
const wholeRate = (rate: string): number => Math.round(Number(normalizeTaxRate(rate)) * 10_000);

const sumOf = (taxes: readonly InvoiceTax[]): number =>
  taxes.reduce((sum, { rate }) => sum + wholeRate(rate), 0);
