/** Exported rows as a CSV file. Runs in a thread, since there may be a great many. */
import { type CsvValue, csvFile } from "../../domain/csv.ts";

/**
 * The rows are a JSON list of lists, in pieces: the values of the columns, and last the custom values by field key. Null when
 * there are none.
 */
export function csvOfRows(
  json: Uint8Array[],
  columns: string[],
  customFields: string[],
): Uint8Array | null {
  const rows = JSON.parse(Buffer.concat(json).toString()) as [
    ...CsvValue[],
    Record<string, string>,
  ][];
  if (rows.length === 0) return null;
  const cells = rows.map((row) => {
    const custom = row.at(-1) as Record<string, string>;
    const values = row.slice(0, -1) as CsvValue[];
    return [
      ...values,
      ...customFields.map((key) => (Object.hasOwn(custom, key) ? custom[key] : null)),
    ];
  });
  const names = [...columns, ...customFields.map((key) => `cf:${key}`)];
  return new TextEncoder().encode(csvFile(names, cells));
}
