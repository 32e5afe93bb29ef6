/** Writes a CSV file. Runs in a thread, because there may be very many rows. */
import { type CsvValue, csvFile } from "../../domain/csv.ts";
import { toUnambiguousText } from "../../domain/typed.ts";
import { wholeDaysOf } from "../../domain/whole-days.ts";

export interface ExportedField {
  field_key: string;
  type: string;
}

/**
 * The last value of each row has the custom fields by key. Tasks without a time of day get the day in this time zone.
 * Returns null without rows.
 */
export function csvOfRows(
  json: Uint8Array[],
  columns: string[],
  customFields: ExportedField[],
  zone: string,
): Uint8Array | null {
  const rows = JSON.parse(Buffer.concat(json).toString()) as [
    ...CsvValue[],
    Record<string, string>,
  ][];
  if (rows.length === 0) return null;
  const dueAt = columns.indexOf("due_at");
  const cells = rows.map((row) => {
    const custom = row.at(-1) as Record<string, string>;
    const values = row.slice(0, -1) as CsvValue[];
    const due = values[dueAt];
    return [
      ...(typeof due === "string" ? values.with(dueAt, dayOrTime(due, zone)) : values),
      ...customFields.map(({ field_key: key, type }) => {
        const value = Object.hasOwn(custom, key) ? custom[key] : null;
        return value && type === "number" ? toUnambiguousText(value) : value;
      }),
    ];
  });
  const names = [...columns, ...customFields.map(({ field_key }) => `cf:${field_key}`)];
  return new TextEncoder().encode(csvFile(names, cells));
}

const dayOrTime = (due_at: string, zone: string): string =>
  wholeDaysOf({ due_at }, zone)?.first ?? due_at;
