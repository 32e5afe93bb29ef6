import { expect, test } from "vitest";
import { csvRowsToRecords, readCsvRows } from "./csv.ts";

const records = async (content: string | Uint8Array<ArrayBuffer>) =>
  csvRowsToRecords(await readCsvRows(new File([content], "export.csv")));

test("quoted fields may hold separators, line breaks and quotes, and blank lines and old encodings are accepted", async () => {
  expect(await records('\ufeffName;Place;\r\n"Ana ""A"" B";"x;\ny"; 7 ;9\r\n;;\n\nc"d')).toEqual([
    { Name: 'Ana "A" B', Place: "x;\ny", "Column 3": "7" },
    { Name: 'c"d', Place: "", "Column 3": "" },
  ]);
  const old = new Uint8Array([0x4e, 0x0a, 0x52, 0x65, 0x6e, 0xe9]);
  expect(await records(old)).toEqual([{ N: "René" }]);
  expect(await records("Name,Place\n")).toEqual([]);
});
