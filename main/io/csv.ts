/** Delimited text whose cells can be relied on. */
import { eachCsvRow } from "../../domain/import/csv-rows.ts";

/** Calls back for every row but the empty ones, with its number. A broken quote is an error that names its row. */
export function readCsvRows(text: string, take: (cells: string[], number: number) => void): void {
  let number = 0;
  const onFault = (row: number, fault: "open" | "loose") => {
    const what =
      fault === "open"
        ? "opens a cell with a double quote that is never closed"
        : "has text behind a closing double quote";
    throw new Error(
      `Row ${row} of the file ${what}. Correct the row, or save the file as CSV again, and choose it once more.`,
    );
  };
  for (const cells of eachCsvRow(text, { onFault })) {
    number++;
    if (cells.length > 1 || cells[0]) take(cells, number);
  }
}
