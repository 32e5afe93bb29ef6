/** Reads workbooks, and tables of web pages. Returns cells as the spreadsheet shows them. */
import { inflateRawSync } from "node:zlib";
import * as XLSX from "@e965/xlsx";
import { hasAmbiguousPoint, toUnambiguousText } from "../../domain/typed.ts";
import type { TableFile } from "./table-file.ts";

const MAX_UNPACKED_BYTES = 400 * 1024 * 1024;

const READ_OPTIONS: XLSX.ParsingOptions = {
  dense: true,
  // Computes the size of a sheet from its cells, because some files declare a wrong one.
  nodim: true,
  cellFormula: false,
  cellHTML: false,
  cellNF: true,
  // Doesn't convert the texts of web pages.
  raw: true,
};

export function openWorkbook(content: Uint8Array | string, sheet: number): TableFile {
  const book = read(content);
  const { SheetNames, Sheets } = book;
  if (SheetNames.length === 0) throw new Error("XLSX file has no sheets");
  const sheetIndex = sheet in SheetNames ? sheet : 0;
  const sheets = SheetNames.map((name) => ({
    name,
    rowCount: Math.max(0, sizeOf(Sheets[name]).rows - 1),
  }));
  return {
    forEachRow: (onRow) =>
      forEachShownRow(Sheets[SheetNames[sheetIndex] ?? ""], calendarOf(book), onRow),
    sheetIndex,
    ...(sheets.length > 1 ? { sheets } : {}),
  };
}

function read(content: Uint8Array | string): XLSX.WorkBook {
  let isTooLarge = false;
  try {
    if (typeof content === "string") return XLSX.read(content, { ...READ_OPTIONS, type: "string" });
    const file = Buffer.from(content.buffer, content.byteOffset, content.length);
    isTooLarge = unpacksBeyond(file, MAX_UNPACKED_BYTES);
    if (!isTooLarge) return XLSX.read(file, READ_OPTIONS);
  } catch (error) {
    const { message } = error as Error;
    throw new Error(
      /password/i.test(message)
        ? "This workbook is protected by a password. Save it without one."
        : `This workbook can't be read. Save it again as XLSX or CSV. (${message})`,
    );
  }
  throw new Error("This workbook is too large. Save the sheet that you need as a CSV file.");
}

function sizeOf(sheet: XLSX.WorkSheet | undefined): { rows: number; columns: number } {
  const range = sheet?.["!ref"];
  if (!range) return { rows: 0, columns: 0 };
  const { r, c } = XLSX.utils.decode_range(range).e;
  return { rows: r + 1 || 0, columns: c + 1 || 0 };
}

interface Calendar {
  date1904: boolean;
}

/** Workbooks from old Macs count days from 1904. */
const calendarOf = ({ Workbook }: XLSX.WorkBook): Calendar => ({
  date1904: Workbook?.WBProps?.date1904 === true,
});

function forEachShownRow(
  sheet: XLSX.WorkSheet | undefined,
  calendar: Calendar,
  onRow: (cells: string[], number: number) => void,
): void {
  const { columns } = sizeOf(sheet);
  const rows: (XLSX.CellObject | undefined)[][] = sheet?.["!data"] ?? [];
  const merged = Map.groupBy(sheet?.["!merges"] ?? [], ({ s }) => s.r);
  /** The merged cells that reach the present row, by column. */
  const reaching = new Map<number, { text: string; lastRow: number }>();
  const textAbove = (column: number, row: number): string => {
    const cell = reaching.get(column);
    return cell && row <= cell.lastRow ? cell.text : "";
  };
  let hasHeader = false;
  rows.forEach((row, i) => {
    const cells = Array.from({ length: columns }, (_, column) => cellText(row[column], calendar));
    const filled = cells.filter(Boolean).length;
    // The company in a merged cell is the company of all people beside it.
    if (filled > 0) {
      const whole = cells.map((text, column) => text || textAbove(column, i));
      onRow(whole, i + 1);
    }
    // Titles and headers aren't repeated.
    if (hasHeader) {
      for (const { s, e } of merged.get(i) ?? []) {
        reaching.set(s.c, { text: cells[s.c] ?? "", lastRow: e.r });
      }
    }
    hasHeader ||= filled > 1;
  });
}

function cellText(cell: XLSX.CellObject | undefined, calendar: Calendar): string {
  if (!cell || cell.t === "e" || cell.v === undefined) return "";
  const text = dateText(cell, calendar) ?? (cell.w ?? String(cell.v)).trim();
  // In many countries, "1.500" would be read as 1500.
  if (typeof cell.v === "number" && hasAmbiguousPoint(text)) return toUnambiguousText(cell.v);
  // A spreadsheet shows a long number as "4.47911E+11", but phone numbers and ids need all digits.
  return Number.isSafeInteger(cell.v) && /\dE\+\d/i.test(text) ? String(cell.v) : text;
}

/** Returns dates always as YYYY-MM-DD, because 3/4/2027 could be two different days. */
function dateText({ v, z }: XLSX.CellObject, calendar: Calendar): string | undefined {
  const format = String(z ?? "").replace(/"[^"]*"|\[[^\]]*\]|\\./g, "");
  if (typeof v !== "number" || !/d.*y|y.*d/i.test(format)) return undefined;
  return XLSX.SSF.format(/h/i.test(format) ? "yyyy-mm-dd hh:mm" : "yyyy-mm-dd", v, calendar);
}

/**
 * A few kilobytes can unpack to gigabytes, and the declared size may be wrong. So unpack each part once, and stop at
 * the limit.
 */
function unpacksBeyond(file: Buffer, limit: number): boolean {
  const end = file.lastIndexOf("PK\x05\x06");
  if (file.toString("latin1", 0, 2) !== "PK" || end < 0) return false;
  let size = 0;
  let entry = file.readUInt32LE(end + 16);
  for (let count = file.readUInt16LE(end + 10); count > 0 && size <= limit; count--) {
    const local = file.readUInt32LE(entry + 42);
    const data = local + 30 + file.readUInt16LE(local + 26) + file.readUInt16LE(local + 28);
    const isPacked = file.readUInt16LE(local + 8) !== 0;
    size += isPacked
      ? unpackedSize(file.subarray(data), limit - size)
      : file.readUInt32LE(local + 22);
    const [name, extra, comment] = [28, 30, 32].map((at) => file.readUInt16LE(entry + at));
    entry += 46 + (name ?? 0) + (extra ?? 0) + (comment ?? 0);
  }
  return size > limit;
}

function unpackedSize(packed: Buffer, limit: number): number {
  try {
    return inflateRawSync(packed, { maxOutputLength: limit + 1 }).length;
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === "ERR_BUFFER_TOO_LARGE") return Infinity;
    throw error;
  }
}
