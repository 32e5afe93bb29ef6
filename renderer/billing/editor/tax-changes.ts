/** Changes the taxes of a document, and which of them its lines and charges carry. */
import type { InvoiceTax } from "../../../domain/api/billing/documents.ts";
import { isSameTax, taxesOfNewLine } from "../../../domain/line-taxes.ts";
import { homeCountry } from "../../ui/country.ts";
import { nextTaxId, presetTax } from "./taxes.ts";
import {
  type EditorCharge,
  type EditorLine,
  type EditorValues,
  isNamed,
  newCharge,
  newLine,
} from "./values.ts";

type Taxes = readonly Pick<InvoiceTax, "id">[];

export const taxesOn = ({ untaxed }: Pick<EditorLine, "untaxed">, taxes: Taxes): string[] =>
  taxes.flatMap(({ id }) => (untaxed.includes(id) ? [] : [id]));

/** The inverse of `taxesOn`. */
export const untaxedBy = (carried: readonly string[], taxes: Taxes): string[] =>
  taxes.flatMap(({ id }) => (carried.includes(id) ? [] : [id]));

const taxesOfLines = ({ lines, taxes }: EditorValues) =>
  lines.filter(isNamed).map((line) => taxesOn(line, taxes));

/** Returns a new line with the taxes that it carries in this document. */
export function nextLine(values: EditorValues, fields: Partial<EditorLine> = {}): EditorLine {
  const carried = taxesOfNewLine(values.taxes, taxesOfLines(values));
  return newLine({ ...fields, untaxed: untaxedBy(carried, values.taxes) });
}

/** Returns a charge or discount with the taxes of the lines. */
export function nextCharge(values: EditorValues, fields: Partial<EditorCharge>): EditorCharge {
  if (!isTaxedAsLines(fields)) return newCharge(fields);
  const lines = taxesOfLines(values);
  // Before the first line is written, the taxes are those that it will carry.
  const carried = lines.length > 0 ? lines : [nextTaxes(values)];
  const taxes = values.taxes.filter(({ id }) => carried.some((ids) => ids.includes(id)));
  return newCharge({ ...fields, taxes: taxesOfNewLine(taxes, carried) });
}

/** In the United States, a new charge has no tax, because each state has its own rule for delivery. */
const isTaxedAsLines = ({ isDiscount }: Partial<EditorCharge>) =>
  isDiscount || homeCountry() !== "US";

const nextTaxes = (values: EditorValues) => taxesOn(nextLine(values), values.taxes);

export function withTax(
  values: EditorValues,
  preset: Pick<InvoiceTax, "name" | "rate">,
): Partial<EditorValues> {
  const tax = presetTax(preset, nextTaxId(values.taxes));
  return withTaxOnLines({ ...values, taxes: [...values.taxes, tax] }, tax.id);
}

/**
 * Puts a new tax on all lines, and on those charges that carry all other taxes. The first tax also gets onto charges that
 * were added before it. Only a further rate of a tax isn't charged until the user ticks it.
 */
function withTaxOnLines({ taxes, lines, charges }: EditorValues, id: string) {
  const isFurtherRate = otherRates(taxes, id).length > 0;
  const others = taxes.filter((tax) => tax.id !== id);
  const carriesOthers = (charge: EditorCharge) =>
    others.length > 0
      ? others.every((tax) => charge.taxes.includes(tax.id))
      : isTaxedAsLines(charge);
  return {
    taxes,
    lines: lines.map((line) => ({
      ...line,
      untaxed: [...without(line.untaxed, id), ...(isFurtherRate ? [id] : [])],
    })),
    charges: charges.map((charge) =>
      !isFurtherRate && carriesOthers(charge)
        ? { ...charge, taxes: [...charge.taxes, id] }
        : charge,
    ),
  };
}

/** If the document has another rate of the same tax, that one takes its place. */
export function withoutTax(values: EditorValues, id: string): Partial<EditorValues> {
  const rates = otherRates(values.taxes, id);
  const taxes = values.taxes.filter((tax) => tax.id !== id);
  return withCarried(values, taxes, (ids) => {
    const isReplaced = ids.includes(id) && !rates.some((rate) => ids.includes(rate));
    return [...without(ids, id), ...(isReplaced ? rates.slice(0, 1) : [])];
  });
}

/**
 * While the user types a name or rate, the tax may become a further rate of another one, and stop being one again: "VAT"
 * on the way to "VAT on food".
 */
export function withTaxText(
  values: EditorValues,
  id: string,
  typed: Partial<Pick<InvoiceTax, "name" | "rate">>,
): Partial<EditorValues> {
  const taxes = values.taxes.map((tax) => (tax.id === id ? { ...tax, ...typed } : tax));
  const rates = otherRates(taxes, id);
  const isFurtherRate = rates.length > 0;
  const wasFurtherRate = otherRates(values.taxes, id).length > 0;
  if (isFurtherRate === wasFurtherRate) return { taxes };
  if (isFurtherRate) {
    const isNew = !taxes.find((tax) => tax.id === id)?.rate.trim();
    return withCarried(values, taxes, (ids) =>
      isNew || rates.some((rate) => ids.includes(rate)) ? without(ids, id) : ids,
    );
  }
  const isCharged =
    values.lines.some(({ untaxed }) => !untaxed.includes(id)) ||
    values.charges.some((charge) => charge.taxes.includes(id));
  // A typed rate changes only whether it is the number in the name, as in "VAT 7".
  return isCharged || typed.rate !== undefined
    ? { taxes }
    : withTaxOnLines({ ...values, taxes }, id);
}

/** Returns the ids of the other rates of this tax. */
function otherRates(taxes: readonly InvoiceTax[], id: string): string[] {
  const tax = taxes.find((candidate) => candidate.id === id);
  return taxes.flatMap((other) =>
    tax && other !== tax && isSameTax(other, tax) ? [other.id] : [],
  );
}

/** `change` gets the ids of the taxes that a line or charge carries, and returns the new ones. */
function withCarried(
  values: EditorValues,
  taxes: InvoiceTax[],
  change: (ids: string[]) => string[],
): Partial<EditorValues> {
  return {
    taxes,
    lines: values.lines.map((line) => ({
      ...line,
      untaxed: untaxedBy(change(taxesOn(line, values.taxes)), taxes),
    })),
    charges: values.charges.map((charge) => ({ ...charge, taxes: change(charge.taxes) })),
  };
}

const without = (ids: readonly string[], id: string) => ids.filter((other) => other !== id);

/** Replaces all taxes. Charges that carry none of them stay without one. */
export function withTaxesOf(
  { taxes: former, lines, charges }: EditorValues,
  newTaxes: readonly [name: string, rate: string][],
): Partial<EditorValues> {
  const taxes = newTaxes.map(([name, rate], at) => ({ id: `t${at + 1}`, name, rate }));
  const all = taxes.map(({ id }) => id);
  const isTaxed = (charge: EditorCharge) =>
    former.length > 0 ? charge.taxes.length > 0 : isTaxedAsLines(charge);
  return {
    taxes,
    lines: lines.map((line) => ({ ...line, untaxed: [] })),
    charges: charges.map((charge) => ({ ...charge, taxes: isTaxed(charge) ? all : [] })),
  };
}
