import type { InvoiceTax } from "../../../domain/api/billing/documents.ts";
import { nextTaxId, presetTax } from "./taxes.ts";
import type { EditorValues } from "./values.ts";

/** Adds a tax to all lines, and to those charges that carry all other taxes. */
export function withTax(
  { taxes, charges }: EditorValues,
  preset: Pick<InvoiceTax, "name" | "rate">,
): Partial<EditorValues> {
  const tax = presetTax(preset, nextTaxId(taxes));
  const carriesAll = (ids: string[]) =>
    taxes.length > 0 && taxes.every(({ id }) => ids.includes(id));
  return {
    taxes: [...taxes, tax],
    charges: charges.map((charge) =>
      carriesAll(charge.taxes) ? { ...charge, taxes: [...charge.taxes, tax.id] } : charge,
    ),
  };
}

export function withoutTax(
  { taxes, lines, charges }: EditorValues,
  id: string,
): Partial<EditorValues> {
  const others = (ids: string[]) => ids.filter((taxId) => taxId !== id);
  return {
    taxes: taxes.filter((tax) => tax.id !== id),
    lines: lines.map((line) => ({ ...line, untaxed: others(line.untaxed) })),
    charges: charges.map((charge) => ({ ...charge, taxes: others(charge.taxes) })),
  };
}

/** Replaces all taxes. Charges without any tax stay without one. */
export function withTaxesOf(
  { lines, charges }: EditorValues,
  newTaxes: readonly [name: string, rate: string][],
): Partial<EditorValues> {
  const taxes = newTaxes.map(([name, rate], at) => ({ id: `t${at + 1}`, name, rate }));
  const all = taxes.map(({ id }) => id);
  return {
    taxes,
    lines: lines.map((line) => ({ ...line, untaxed: [] })),
    charges: charges.map((charge) => ({ ...charge, taxes: charge.taxes.length > 0 ? all : [] })),
  };
}
