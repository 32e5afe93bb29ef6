/** A record's own fields on paper, as the table of its fields says. */
import type { Field, FileTable } from "../../../domain/fields/table.ts";
import { formatPdfDate, formatPdfMoney, formatPdfPhone, type Html, html } from "./format.ts";

/** The printed ones by their titles. A link shows the name that the record has for it. */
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
      return [title, value ? shown(type, value, currency) : null];
    }),
  );
}

function shown(type: Field["type"], value: string | number, currency: string): string | Html {
  if (type === "money") return formatPdfMoney(Number(value), currency);
  if (type === "day" || type === "day or time") return formatPdfDate(String(value));
  if (type === "phone") return html`<span class="mono">${formatPdfPhone(String(value))}</span>`;
  return String(value);
}
