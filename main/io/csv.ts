/** Reading delimited text as spreadsheets write it. */
import Papa from "papaparse";

/** Calls back for every row but the empty ones, with its number. A broken quote is an error that names its row. */
export function readCsvRows(text: string, take: (cells: string[], number: number) => void): void {
  // Empty lines mislead the guess, yet they count in the numbers.
  const { delimiter } = Papa.parse(text, { preview: 1, skipEmptyLines: true }).meta;
  let number = 0;
  Papa.parse<string[]>(text, {
    delimiter,
    step({ data, errors }) {
      number++;
      const broken = errors.find((error) => error.type === "Quotes");
      if (broken) throw new Error(brokenQuote(number, broken.code === "MissingQuotes"));
      if (data.length > 1 || data[0]) take(data, number);
    },
  });
}

function brokenQuote(row: number, isOpen: boolean): string {
  const what = isOpen
    ? "opens a cell with a double quote that is never closed"
    : "has text behind a closing double quote";
  return `Row ${row} of the file ${what}. Correct the row, or save the file as CSV again, and choose it once more.`;
}
