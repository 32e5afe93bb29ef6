import { eachCsvRow } from "../../../domain/import/csv-rows.ts";
import { decodeTextFile } from "../../../domain/import/text-file.ts";

export async function readCsvRows(file: File): Promise<string[][]> {
  const text = decodeTextFile(new Uint8Array(await file.arrayBuffer()));
  return [...eachCsvRow(text)].filter((row) => row.some((field) => field.trim()));
}

/** Returns an object for each row, with the names of the columns as keys. */
export function csvRowsToRecords([header = [], ...rows]: string[][]): Record<string, string>[] {
  const names = header.map((name, column) => name.trim() || `Column ${column + 1}`);
  return rows.map((row) =>
    Object.fromEntries(names.map((name, column) => [name, row[column]?.trim() ?? ""])),
  );
}
