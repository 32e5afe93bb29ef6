/**
 * A file of rows (CSV, XLSX, XLS or contact cards) as plain text cells. It reads whole files and takes its time, so it
 * runs in a thread of its own.
 */
import { readFileSync, statSync } from "node:fs";
import { decodeTextFile } from "../../domain/import/text-file.ts";
import { readCsvRows } from "./csv.ts";
import { isVcardText, readVcardRows } from "./vcard.ts";

/** A file on this computer, or one that was dropped on the window. */
export type FileSource = { path: string } | { bytes: Uint8Array };

export interface TableFile {
  /** Calls back for every row that isn't empty, the header first, with its number as a spreadsheet shows it. */
  eachRow(take: (cells: string[], number: number) => void): void;
  /** The sheets of a workbook, and which of them this is. */
  sheets?: { name: string; rowCount: number }[];
  sheetIndex?: number;
}

const MEGABYTE = 1024 * 1024;
/** The longest text that fits in memory as one piece. */
const LARGEST_FILE = 500 * MEGABYTE;

export async function openTableFile(source: FileSource, sheet: number): Promise<TableFile> {
  const bytes = "path" in source ? readWhole(source.path) : source.bytes;
  assertSize(bytes.length);
  // Names say little: many programs write texts and web pages, and call them ".xls".
  const text = isPacked(bytes) ? null : decodeTextFile(bytes);
  if (text === null || MARKUP.test(text)) {
    // Loading the workbook reader takes longer than reading most files.
    const { openWorkbook } = await import("./workbook.ts");
    return openWorkbook(text ?? bytes, sheet);
  }

  if (!isVcardText(text)) return { eachRow: (take) => readCsvRows(text, take) };
  const rows = readVcardRows(text);
  return { eachRow: (take) => rows.forEach((cells, i) => void take(cells, i + 1)) };
}

/** Sheets in a web page or in XML. */
const MARKUP = /^\s*<(?:[?!]|html|head|meta|style|table)/i;

/** As XLSX and XLS are. */
function isPacked(bytes: Uint8Array): boolean {
  const beginning = Buffer.from(bytes.subarray(0, 4)).toString("latin1");
  return ["PK\x03\x04", "\xd0\xcf\x11\xe0"].includes(beginning);
}

function readWhole(path: string): Uint8Array {
  assertSize(statSync(path).size);
  return readFileSync(path);
}

function assertSize(size: number): void {
  if (size <= LARGEST_FILE) return;
  throw new Error(
    `This file has ${Math.round(size / MEGABYTE)} MB. Split it into files of at most ${LARGEST_FILE / MEGABYTE} MB.`,
  );
}
