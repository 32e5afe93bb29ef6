/** What the import wizard needs of a file: a preview, and its contacts ready to send. */
import type { ImportPreview } from "../../bridge/contract/import.ts";
import type { CountryCode } from "../../domain/countries.ts";
import {
  IMPORT_MAX_ROWS,
  type ImportContactRow,
  longestImportField,
  mapImportRow,
  prepareImportRow,
} from "../../domain/import/contacts.ts";
import { headerAt, MOST_TITLES } from "../../domain/import/header-row.ts";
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
/** More than this no page can show. */
const MOST_COLUMNS = 500;
const LONGEST_SHOWN = 1_000;
/** Characters in one request. */
const MOST_TEXT = 10_000_000;

export async function previewTable(source: FileSource, sheet: number): Promise<ImportPreview> {
  const { eachRow, ...about } = await openContacts(source, sheet);
  const rows: string[][] = [];
  let count = 0;
  eachRow((cells) => {
    if (count === 0) assertFewColumns(cells.length);
    if (count++ <= SAMPLE_ROWS) rows.push(cells.slice(0, MOST_COLUMNS).map(shown));
  });
  const [headers = [], ...sample] = rows;
  return { headers, rows: sample, total: Math.max(0, count - 1), ...about };
}

const isKnown = (header: string) => guessImportTarget(header) !== SKIP_COLUMN;

/** Without what stands above the header. */
async function openContacts(source: FileSource, sheet: number): Promise<TableFile> {
  const file = await openTableFile(source, sheet);
  return {
    ...file,
    eachRow(take) {
      let first: Parameters<typeof take>[] | null = [];
      const begin = () => {
        const rows = first ?? [];
        first = null;
        const cells = rows.map(([found]) => found);
        for (const row of rows.slice(headerAt(cells, isKnown))) take(...row);
      };
      file.eachRow((cells, number) => {
        if (!first) return take(cells, number);
        first.push([cells, number]);
        if (first.length === MOST_TITLES) begin();
      });
      if (first) begin();
    },
  };
}

function assertFewColumns(columns: number): void {
  if (columns <= MOST_COLUMNS) return;
  throw new Error(
    `This file has ${columns.toLocaleString("en")} columns. An import takes at most ${MOST_COLUMNS}: delete those that you don't need, also empty ones.`,
  );
}

function shown(cell: string): string {
  return cell.length > LONGEST_SHOWN ? `${cell.slice(0, LONGEST_SHOWN)}…` : cell;
}

/** Contacts that go to the account service in one request. */
export interface ContactBatch {
  size: number;
  /** The rows as a JSON list. */
  rows: Uint8Array;
  /** Folded names of its companies that are in earlier batches too. */
  seenCompanies: string[];
}

export interface ContactBatches {
  batches: ContactBatch[];
  /** How many rows held too little to become a contact. */
  skipped: number;
  /** Keys of the custom fields in use, in the order of the file. */
  customFields: string[];
  /** Keys of the fields whose days stand before their months. */
  dayFirst: string[];
}

/** How people write where the user is; the file itself may say otherwise. */
export interface OwnWays {
  country: CountryCode;
  isDayFirst: boolean;
}

export async function contactBatches(
  source: FileSource,
  sheet: number,
  mapping: ImportMapping,
  batchSize: number,
  { country, isDayFirst }: OwnWays,
): Promise<ContactBatches> {
  const { contacts, skipped } = await readContacts(source, sheet, mapping);
  const people = groupByPerson(contacts, country);
  const knownCompanies = new Set<string>();
  const families = groupByAddress(people).map((family) => family.flat());
  const batches = cut(families, batchSize).map((rows) => {
    const companies = new Set(rows.map(({ company }) => foldText(company)).filter(Boolean));
    const seenCompanies = [...companies.intersection(knownCompanies)];
    for (const company of companies) knownCompanies.add(company);
    return {
      size: rows.length,
      rows: new TextEncoder().encode(JSON.stringify(rows)),
      seenCompanies,
    };
  });
  const customFields = new Set(contacts.flatMap((row) => Object.keys(row.custom_fields)));
  const cells = contacts.flatMap(({ custom_fields, ...own }) => [own, custom_fields]);
  const nobody = contacts.length - people.flat().length;
  return {
    batches,
    skipped: skipped + nobody,
    customFields: [...customFields],
    dayFirst: [...dayFirstKeys(cells, isDayFirst)],
  };
}

/** Into batches of so many rows, or fewer where they hold long texts. Those of one address stay together. */
function cut(families: PersonRow[][], batchSize: number): ImportContactRow[][] {
  const batches: ImportContactRow[][] = [];
  let room = -1;
  for (const said of families) {
    const rows = said.map(({ row }) => row);
    const { length } = JSON.stringify(rows);
    const batch = batches.at(-1) ?? [];
    if (room < length || batch.length + rows.length > batchSize) {
      batches.push(rows);
      room = MOST_TEXT - length;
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
  const { eachRow } = await openContacts(source, sheet);
  eachRow((cells, number) => {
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
    const [found, most] = [count, IMPORT_MAX_ROWS].map((n) => n.toLocaleString("en"));
    throw new Error(
      `This file has ${found} contacts. An import takes at most ${most} rows: split the file.`,
    );
  }
  return { contacts, skipped };
}

function assertFits(
  cells: string[],
  columns: (string | null)[],
  place: (column: number) => string,
): void {
  columns.forEach((key, i) => {
    const longest = key ? longestImportField(key) : Infinity;
    if ((cells[i]?.length ?? 0) <= longest) return;
    throw new Error(
      `${place(i)}: the text is longer than ${longest.toLocaleString("en")} characters. Shorten it, or skip that column.`,
    );
  });
}
