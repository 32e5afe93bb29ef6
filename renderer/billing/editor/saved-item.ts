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
  return isCharged ? withRate({ ...values, lines }, [key], rate, saved) : { lines };
}

/** Charges a rate that was unclear on all lines whose items have it. */
export function withUnclearRate(
  values: EditorValues,
  rate: string,
  saved: Saved,
): Partial<EditorValues> {
  const unclear = unclearRates(values, saved);
  const keys = values.lines.flatMap(({ key }, at) => (unclear[at] === rate ? [key] : []));
  return withRate(values, keys, rate, saved);
}

/** Charges a rate on some lines. If the document doesn't have the rate yet, no other line gets it. */
function withRate(
  values: EditorValues,
  keys: readonly string[],
  rate: string,
  saved: Saved,
): Partial<EditorValues> {
  const isKnown = taxesOfRate(rate, values.taxes) !== null;
  const { taxes, lines } = isKnown ? values : withNewRate(values, rate, saved);
  const untaxed = untaxedBy(taxesOfRate(rate, taxes) ?? [], taxes);
  return {
    taxes,
    lines: lines.map((line) => (keys.includes(line.key) ? { ...line, untaxed } : line)),
  };
}

/** Adds a tax that no line carries yet, except for empty lines: like new ones, these carry the first tax of a document. */
function withNewRate({ taxes, lines }: EditorValues, rate: string, { presets }: Saved) {
  const id = nextTaxId(taxes);
  const saved =
    presets.find((preset) => hasRate(preset, rate)) ??
    // 12% are GST and PST together.
    presets.find((preset) => taxesOfRate(rate, [...taxes, presetTax(preset, id)]));
  const isCarried = (line: EditorLine) => taxes.length === 0 && !isNamed(line);
  return {
    taxes: [...taxes, presetTax(saved ?? { name: usualName(taxes), rate }, id)],
    lines: lines.map((line) =>
      isCarried(line) ? line : { ...line, untaxed: [...line.untaxed, id] },
    ),
  };
}

/** Whether a saved item adds its rate to the document. */
const bringsTax = (rate: string, values: EditorValues, saved: Saved): boolean =>
  values.taxes.length < MAX_TAXES &&
  isRateOfBusiness(rate, values, saved) &&
  !hasReplacedTaxes(values, saved);

/**
 * Without saved taxes, only the items know the rates of the business. Later, an item may still have a rate that has
 * changed since.
 */
const isRateOfBusiness = (rate: string, { taxes }: EditorValues, { presets, usualTaxes }: Saved) =>
  taxes.length === 0 ||
  (presets.length === 0 && usualTaxes.length === 0) ||
  presets.some((preset) => hasRate(preset, rate));

/**
 * Whether the user has taken off or replaced taxes with which new documents begin, or which an item has brought. The
 * customer may be abroad, or in another province, so the items' rates are wrong for them.
 */
function hasReplacedTaxes(values: EditorValues, saved: Saved): boolean {
  const { taxes, lines } = values;
  return (
    saved.usualTaxes.some(
      (usual) => !taxes.some((tax) => hasRate(tax, normalizeTaxRate(usual.rate))),
    ) ||
    lines.some((line) => {
      const rate = rateOfLine(line, saved);
      return rate && isRateOfBusiness(rate, values, saved) && !taxesOfRate(rate, taxes);
    })
  );
}

/**
 * Returns for each line the rate of its item if only the user knows whether to charge it: the document has other rates,
 * and the item's isn't among the saved taxes.
 */
export function unclearRates(values: EditorValues, saved: Saved): (string | null)[] {
  const { taxes, lines } = values;
  const isAsked = taxes.length < MAX_TAXES && !hasReplacedTaxes(values, saved);
  return lines.map((line) => {
    const rate = isAsked && rateOfLine(line, saved);
    return rate && !taxesOfRate(rate, taxes) ? rate : null;
  });
}

const rateOfLine = ({ item }: EditorLine, { items }: Saved) =>
  rateOf(items.find(({ id }) => id === item));

const rateOf = (item: SavedItem | undefined) => normalizeTaxRate(item?.default_tax_rate ?? "");

const hasRate = (tax: Pick<InvoiceTax, "rate">, rate: string) =>
  normalizeTaxRate(tax.rate) === rate;

function usualName(taxes: readonly InvoiceTax[]): string {
  const [first] = taxes;
  return first && taxes.every((tax) => isSameTax(tax, first)) ? first.name : "Tax";
}
