import type { Field, FileTable } from "../../../domain/fields/table.ts";
import { formatPdfDate, formatPdfMoney, formatPdfPhone, type Html, html } from "./format.ts";

/** Returns the fields that are printed, by title. For a linked record, prints its name. */
export function printedFields(
  table: FileTable,
  record: object,
  currency: string,
): Record<string, string | Html | null> {
  const values = new Map<string, string | number | null>(Object.entries(record));
  const printed = Object.entries(table).filter(([, field]) => field.printed);
  return Object.fromEntries(
    printed.map(([key, { title, type }]) => {
      const value = values.get(type === "link" ? key.replace(/_id$/, "_name") : key);
      return [title, value ? formatValue(type, value, currency) : null];
    }),
  );
}

function formatValue(type: Field["type"], value: string | number, currency: string): string | Html {
  if (type === "money") return formatPdfMoney(Number(value), currency);
  if (type === "day" || type === "day or time") return formatPdfDate(String(value));
  if (type === "phone") return html`<span class="mono">${formatPdfPhone(String(value))}</span>`;
  return String(value);
}
