/** Bills a saved item, with its own tax rate. */
import type { InvoiceTax } from "../../../domain/api/billing/documents.ts";
import type { SavedItem } from "../../../domain/api/billing/saved.ts";
import { normalizeTaxRate } from "../../../domain/invoices.ts";
import { isSameTax } from "../../../domain/line-taxes.ts";
import type { Setup } from "./setup.ts";
import { nextLine, untaxedBy } from "./tax-changes.ts";
import { MAX_TAXES, nextTaxId, presetTax, taxesOfRate } from "./taxes.ts";
import { type EditorLine, type EditorValues, isNamed } from "./values.ts";

type Saved = Pick<Setup, "items" | "presets" | "usualTaxes">;

/** Puts the item on a line. Its price follows the currency until the user types another one. */
export function withItem(
  values: EditorValues,
  key: string,
  item: SavedItem,
  saved: Saved,
): Partial<EditorValues> {
  const rate = rateOf(item);
  const lines = values.lines.map((line) => {
    if (line.key !== key) return line;
    const others = values.lines.filter((other) => other !== line);
    return {
      ...line,
      item: item.id,
      name: item.name,
      description: item.description ?? "",
      price: null,
      // The taxes may still be those of the item that was on this line before.
      untaxed: line.item ? nextLine({ ...values, lines: others }).untaxed : line.untaxed,
    };
  });
  const isCharged = rate && (taxesOfRate(rate, values.taxes) || bringsTax(rate, values, saved));
  return isCharged ? withRate({ ...values, lines }, key, rate, saved) : { lines };
}

/** Charges this rate on a line. If the document doesn't have the rate yet, no other line gets it. */
export function withRate(
  values: EditorValues,
  key: string,
  rate: string,
  { presets }: Pick<Saved, "presets">,
): Partial<EditorValues> {
  const isNew = !taxesOfRate(rate, values.taxes);
  const tax = presetTax(
    presets.find((preset) => hasRate(preset, rate)) ?? { name: usualName(values.taxes), rate },
    nextTaxId(values.taxes),
  );
  const taxes = isNew ? [...values.taxes, tax] : values.taxes;
  const carried = taxesOfRate(rate, taxes) ?? [];
  // Lines that are still empty carry the first tax of the document, as new lines do.
  const staysUntaxed = (line: EditorLine) => isNew && (values.taxes.length > 0 || isNamed(line));
  return {
    taxes,
    lines: values.lines.map((line) => {
      if (line.key === key) return { ...line, untaxed: untaxedBy(carried, taxes) };
      return staysUntaxed(line) ? { ...line, untaxed: [...line.untaxed, tax.id] } : line;
    }),
  };
}

/**
 * Whether a saved item adds its rate to the document. Without saved taxes, only the items know the rates of the
 * business. Later, an item may still have a rate that has changed since.
 */
function bringsTax(rate: string, values: EditorValues, saved: Saved): boolean {
  const { taxes, lines } = values;
  const { items, presets, usualTaxes } = saved;
  if (taxes.length >= MAX_TAXES || !hasUsualTaxes(values, saved)) return false;
  if (taxes.length > 0) {
    const isNewAccount = presets.length === 0 && usualTaxes.length === 0;
    return isNewAccount || presets.some((preset) => hasRate(preset, rate));
  }
  // The first taxed item has brought its tax. So if there is none, the user has taken it off.
  return !lines.some((line) => Number(rateOf(items.find(({ id }) => id === line.item))) > 0);
}

/**
 * Returns the rate of the line's item if only the user knows whether to charge it: the document has other rates, and the
 * item's isn't among the saved taxes.
 */
export function unclearRate(line: EditorLine, values: EditorValues, saved: Saved): string | null {
  const rate = line.item && rateOf(saved.items.find(({ id }) => id === line.item));
  const isClear =
    !rate ||
    values.taxes.length === 0 ||
    values.taxes.length >= MAX_TAXES ||
    taxesOfRate(rate, values.taxes) ||
    saved.presets.some((preset) => hasRate(preset, rate)) ||
    !hasUsualTaxes(values, saved);
  return isClear ? null : rate;
}

/**
 * False if the user has taken off or replaced the taxes with which new documents begin. The customer may be abroad, or in
 * another province, so the items' rates are wrong for them.
 */
const hasUsualTaxes = ({ taxes }: EditorValues, { usualTaxes }: Saved): boolean =>
  usualTaxes.every((usual) => taxes.some((tax) => hasRate(tax, normalizeTaxRate(usual.rate))));

const rateOf = (item: SavedItem | undefined) => normalizeTaxRate(item?.default_tax_rate ?? "");

const hasRate = (tax: Pick<InvoiceTax, "rate">, rate: string) =>
  normalizeTaxRate(tax.rate) === rate;

function usualName(taxes: readonly InvoiceTax[]): string {
  const [first] = taxes;
  return first && taxes.every((tax) => isSameTax(tax, first)) ? first.name : "Tax";
}
