/** Reads CSV text. Refuses wrong quotes, because cells could be mixed up. */
import { eachCsvRow } from "../../domain/import/csv-rows.ts";

/** Skips empty rows. */
export function readCsvRows(text: string, onRow: (cells: string[], number: number) => void): void {
  let number = 0;
  const onFault = (row: number, fault: "open" | "loose") => {
    const problem =
      fault === "open"
        ? "opens a cell with a double quote that is never closed"
        : "has text behind a closing double quote";
    throw new Error(
      `Row ${row} of the file ${problem}. Correct the row, or save the file as CSV again, and choose it once more.`,
    );
  };
  for (const cells of eachCsvRow(text, { onFault })) {
    number++;
    if (cells.length > 1 || cells[0]) onRow(cells, number);
  }
}
