/** Delimited text that spreadsheets open as it was meant, without running anything in it. */

export type CsvValue = string | number | null | undefined;

/** UTF-8 with its mark, lines ended by CR LF but for the last. */
export function csvFile(columns: string[], rows: CsvValue[][]): string {
  return `\ufeff${[columns, ...rows].map((row) => row.map(csvCell).join(",")).join("\r\n")}`;
}

const FORMULA = /^[=+\-@\t\r]/;
const NEGATIVE_NUMBER = /^-\d+(\.\d+)?$/;

export function csvCell(value: CsvValue): string {
  const text = String(value ?? "");
  const guarded = FORMULA.test(text) && !NEGATIVE_NUMBER.test(text) ? `'${text}` : text;
  return /[",\r\n]/.test(guarded) ? `"${guarded.replaceAll('"', '""')}"` : guarded;
}

/** Takes back what `csvCell` put before a text that looked like a formula, such as a phone number. */
export function unguardCell(text: string): string {
  return text.startsWith("'") && FORMULA.test(text.slice(1)) ? text.slice(1) : text;
}
