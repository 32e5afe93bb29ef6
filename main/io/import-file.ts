/** Reads files for the import wizard. */
import type { ImportPreview } from "../../bridge/contract/import.ts";
import type { CountryCode } from "../../domain/countries.ts";
import { companiesWithOneAddress } from "../../domain/import/company-addresses.ts";
import {
  IMPORT_MAX_ROWS,
  type ImportContactRow,
  mapImportRow,
  maxImportLength,
  prepareImportRow,
} from "../../domain/import/contacts.ts";
import { findHeaderRow, MAX_ROWS_ABOVE } from "../../domain/import/header-row.ts";
import { groupByAddress, groupByPerson, type PersonRow } from "../../domain/import/people.ts";
import {
  guessImportTarget,
  type ImportMapping,
  resolveColumnMap,
  SKIP_COLUMN,
} from "../../domain/import/targets.ts";
import { foldText } from "../../domain/text.ts";
import { dayFirstKeys } from "../../domain/typed.ts";
import { type FileSource, openTableFile, type TableFile } from "./table-file.ts";

const SAMPLE_ROWS = 5;
/** The preview can't show more columns. */
const MAX_COLUMNS = 500;
const MAX_CELL_LENGTH = 1_000;
const MAX_REQUEST_LENGTH = 10_000_000;

export async function previewTable(source: FileSource, sheet: number): Promise<ImportPreview> {
  const { forEachRow, ...sheets } = await openWithoutTitles(source, sheet);
  const rows: string[][] = [];
  const emptyColumns = new Set<number>();
  let count = 0;
  forEachRow((cells) => {
    if (count === 0) {
      assertFewColumns(cells.length);
      for (const column of cells.keys()) emptyColumns.add(column);
    } else {
      for (const column of emptyColumns) if (cells[column]?.trim()) emptyColumns.delete(column);
    }
    if (count++ <= SAMPLE_ROWS) rows.push(cells.slice(0, MAX_COLUMNS).map(shortenCell));
  });
  const [headers = [], ...sample] = rows;
  const total = Math.max(0, count - 1);
  return { headers, rows: sample, total, emptyColumns: [...emptyColumns], ...sheets };
}

const isKnownHeader = (header: string) => guessImportTarget(header) !== SKIP_COLUMN;

/** Skips rows above the header, such as a title. */
async function openWithoutTitles(source: FileSource, sheet: number): Promise<TableFile> {
  const file = await openTableFile(source, sheet);
  return {
    ...file,
    forEachRow(onRow) {
      let firstRows: Parameters<typeof onRow>[] | null = [];
      const skipTitles = () => {
        const rows = firstRows ?? [];
        firstRows = null;
        const cells = rows.map(([found]) => found);
        for (const row of rows.slice(findHeaderRow(cells, isKnownHeader))) onRow(...row);
      };
      file.forEachRow((cells, number) => {
        if (!firstRows) return onRow(cells, number);
        firstRows.push([cells, number]);
        if (firstRows.length === MAX_ROWS_ABOVE) skipTitles();
      });
      if (firstRows) skipTitles();
    },
  };
}

function assertFewColumns(columns: number): void {
  if (columns <= MAX_COLUMNS) return;
  throw new Error(
    `This file has ${columns.toLocaleString("en")} columns. An import takes at most ${MAX_COLUMNS}: delete those that you don't need, also empty ones.`,
  );
}

function shortenCell(cell: string): string {
  return cell.length > MAX_CELL_LENGTH ? `${cell.slice(0, MAX_CELL_LENGTH)}…` : cell;
}

/** The service gets each batch in one request. */
export interface ContactBatch {
  size: number;
  /** The rows as a JSON list. */
  rows: Uint8Array;
  /** Companies that earlier batches contain, too (by `foldText`). */
  seenCompanies: string[];
  /** Companies whose rows in the whole file all have the same address. */
  companiesWithAddress: string[];
}

export interface ContactBatches {
  batches: ContactBatch[];
  /** Rows without enough data for a contact. */
  skipped: number;
  customFields: string[];
  /** Fields whose dates have the day before the month. */
  dayFirst: string[];
}

/** How people write in the account's country. Counts only if the file doesn't show it. */
export interface LocalFormat {
  country: CountryCode;
  isDayFirst: boolean;
}

export async function contactBatches(
  source: FileSource,
  sheet: number,
  mapping: ImportMapping,
  batchSize: number,
  { country, isDayFirst }: LocalFormat,
): Promise<ContactBatches> {
  const { contacts, skipped } = await readContacts(source, sheet, mapping);
  const people = groupByPerson(contacts, country);
  const withOneAddress = companiesWithOneAddress(contacts);
  const earlierCompanies = new Set<string>();
  const groups = groupByAddress(people).map((group) => group.flat());
  const batches = splitIntoBatches(groups, batchSize).map((rows) => {
    const companies = new Set(rows.map(({ company }) => foldText(company)).filter(Boolean));
    const seenCompanies = [...companies.intersection(earlierCompanies)];
    for (const company of companies) earlierCompanies.add(company);
    return {
      size: rows.length,
      rows: new TextEncoder().encode(JSON.stringify(rows)),
      seenCompanies,
      companiesWithAddress: [...companies.intersection(withOneAddress)],
    };
  });
  const customFields = new Set(contacts.flatMap((row) => Object.keys(row.custom_fields)));
  const cells = contacts.flatMap(({ custom_fields, ...own }) => [own, custom_fields]);
  const withoutPerson = contacts.length - people.flat().length;
  return {
    batches,
    skipped: skipped + withoutPerson,
    customFields: [...customFields],
    dayFirst: [...dayFirstKeys(cells, isDayFirst)],
  };
}

/** Batches with long texts have fewer rows. Rows with the same address stay together. */
function splitIntoBatches(groups: PersonRow[][], batchSize: number): ImportContactRow[][] {
  const batches: ImportContactRow[][] = [];
  let room = -1;
  for (const group of groups) {
    const rows = group.map(({ row }) => row);
    const { length } = JSON.stringify(rows);
    const batch = batches.at(-1) ?? [];
    if (room < length || batch.length + rows.length > batchSize) {
      batches.push(rows);
      room = MAX_REQUEST_LENGTH - length;
    } else {
      batch.push(...rows);
      room -= length;
    }
  }
  return batches;
}

async function readContacts(source: FileSource, sheet: number, mapping: ImportMapping) {
  const contacts: ImportContactRow[] = [];
  let headers: string[] | undefined;
  let columns: (string | null)[] = [];
  let count = 0;
  let skipped = 0;
  const { forEachRow } = await openWithoutTitles(source, sheet);
  forEachRow((cells, number) => {
    if (!headers) {
      headers = cells;
      columns = resolveColumnMap(headers, mapping);
      return;
    }
    assertFits(cells, columns, (column) => `Row ${number}, column "${headers?.[column]}"`);
    const row = prepareImportRow(mapImportRow(cells, columns));
    if (!row) skipped++;
    else if (++count <= IMPORT_MAX_ROWS) contacts.push(row);
  });
  if (count > IMPORT_MAX_ROWS) {
    const [found, max] = [count, IMPORT_MAX_ROWS].map((n) => n.toLocaleString("en"));
    throw new Error(
      `This file has ${found} contacts. An import takes at most ${max} rows: split the file.`,
    );
  }
  return { contacts, skipped };
}

function assertFits(
  cells: string[],
  columns: (string | null)[],
  positionOf: (column: number) => string,
): void {
  columns.forEach((key, i) => {
    const maxLength = key ? maxImportLength(key) : Infinity;
    if ((cells[i]?.length ?? 0) <= maxLength) return;
    throw new Error(
      `${positionOf(i)}: the text is longer than ${maxLength.toLocaleString("en")} characters. Shorten it, or skip that column.`,
    );
  });
}
