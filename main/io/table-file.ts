/** Reads CSV, XLSX, XLS and vCard files. Run it in a thread, because large files take some time. */
import { readFileSync, statSync } from "node:fs";
import { decodeTextFile } from "../../domain/import/text-file.ts";
import { readCsvRows } from "./csv.ts";
import { isVcardText, readVcardRows } from "./vcard.ts";

export type FileSource = { path: string } | { bytes: Uint8Array };

export interface TableFile {
  /** Skips empty rows. `number` is the row number in a spreadsheet. */
  forEachRow(onRow: (cells: string[], number: number) => void): void;
  /** The sheets of a workbook. `sheetIndex` is the one that was opened. */
  sheets?: { name: string; rowCount: number }[];
  sheetIndex?: number;
}

const MEGABYTE = 1024 * 1024;
/** JavaScript can't hold a longer text. */
const MAX_FILE_BYTES = 500 * MEGABYTE;

export async function openTableFile(source: FileSource, sheet: number): Promise<TableFile> {
  const bytes = "path" in source ? readWhole(source.path) : source.bytes;
  assertSize(bytes.length);
  // Check the content, not the name: many programs save texts and web pages as ".xls".
  const text = isWorkbook(bytes) ? null : decodeTextFile(bytes);
  if (text === null || MARKUP.test(text)) {
    // Load this module only if needed, because that takes longer than reading most files.
    const { openWorkbook } = await import("./workbook.ts");
    return openWorkbook(text ?? bytes, sheet);
  }

  if (!isVcardText(text)) return { forEachRow: (onRow) => readCsvRows(text, onRow) };
  const rows = readVcardRows(text);
  return { forEachRow: (onRow) => rows.forEach((cells, i) => void onRow(cells, i + 1)) };
}

const MARKUP = /^\s*<(?:[?!]|html|head|meta|style|table)/i;

function isWorkbook(bytes: Uint8Array): boolean {
  const beginning = Buffer.from(bytes.subarray(0, 4)).toString("latin1");
  return ["PK\x03\x04", "\xd0\xcf\x11\xe0"].includes(beginning);
}

function readWhole(path: string): Uint8Array {
  assertSize(statSync(path).size);
  return readFileSync(path);
}

function assertSize(size: number): void {
  if (size <= MAX_FILE_BYTES) return;
  throw new Error(
    `This file has ${Math.round(size / MEGABYTE)} MB. Split it into files of at most ${MAX_FILE_BYTES / MEGABYTE} MB.`,
  );
}
