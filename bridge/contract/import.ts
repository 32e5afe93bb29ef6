/** Records from files, mailboxes and other programs. */
import type { BookingsImportReply, BookingsPreview } from "../../domain/api/calendar.ts";
import type { EmailPeopleList, EmailPerson } from "../../domain/api/email.ts";
import type {
  Batch,
  ImportCompanyRow,
  ImportDealRow,
  ImportEntityReply,
  KeptRecords,
  PreviewEntityReply,
  Renamed,
} from "../../domain/api/import.ts";
import type { ImportMapping } from "../../domain/import/targets.ts";
import { group, passed, request } from "../operation.ts";
import type { PasswordConfirmation, RestoreResult } from "./data.ts";

export interface ImportPreview {
  headers: string[];
  /** At most five. */
  rows: string[][];
  /** How many rows stand under the header. */
  total: number;
  /** Of a workbook with more than one. Blank rows count. */
  sheets?: { name: string; rowCount: number }[];
  sheetIndex?: number;
}

export interface ImportResult {
  created: number;
  updated: number;
  skipped: number;
  /** To be shown after an import. */
  errors: string[];
  /** By which it can be taken back. */
  batchId?: string;
  /** The import stopped before the end of the file; `errors` says why. */
  isIncomplete?: true;
  /** Contacts without a name and an e-mail address, named after their phone. */
  namedByPhone?: number;
  /** Keys of custom fields that no longer exist. */
  customFieldWarnings?: string[];
  /** Of a dry run. */
  preview?: {
    new_companies: number;
    repeats_in_file: number;
    bad_emails: number;
    renamed?: Renamed[];
  };
}

/** The code of a failed import whose rows may be stored all the same. */
export const NO_REPLY = "NO_REPLY";

/** A file chosen with `openDialog`, or the bytes of one that was dropped. */
export type ImportSource =
  { path: string } | { buffer: Uint8Array | ArrayBuffer; filename: string };

type Bytes = Uint8Array | ArrayBuffer;

type Choices = [
  label?: string | null,
  sheet?: number,
  extraTags?: string[],
  /** The id or name of a contact status. */
  status?: string | null,
];
const filled = ([label, sheet, tags, status]: Choices) => [
  label ?? null,
  sheet ?? 0,
  tags ?? [],
  status ?? null,
];

export const imports = group("import", {
  preview: request<(path: string, sheet?: number) => ImportPreview>({
    fill: (path, sheet) => [path, sheet ?? 0],
  }),
  file: request<(path: string, mapping: ImportMapping, ...choices: Choices) => ImportResult>({
    fill: (path, mapping, ...choices) => [path, mapping, ...filled(choices)],
  }),
  previewBuffer: request<(bytes: Bytes, fileName: string, sheet?: number) => ImportPreview>({
    fill: (bytes, name, sheet) => [bytes, name, sheet ?? 0],
  }),
  fileBuffer: request<
    (bytes: Bytes, fileName: string, mapping: ImportMapping, ...choices: Choices) => ImportResult
  >({
    fill: (bytes, name, mapping, ...choices) => [bytes, name, mapping, ...filled(choices)],
  }),
  dryRun: request<(source: ImportSource, mapping: ImportMapping, sheet?: number) => ImportResult>({
    fill: (source, mapping, sheet) => [source, mapping, sheet ?? 0],
  }),
  /** What can still be taken back, the last first. */
  batches: passed<() => Batch[]>("GET /batches", "batches"),
  /**
   * Puts back what nobody has changed since, and deletes what it had brought. Answers how many records stay as they are,
   * because a later import found them, too.
   */
  undo: request<(batchId: string) => KeptRecords[]>(),
  /** Answers the chosen path, or null. */
  openDialog: request<(kind?: "contacts" | "backup") => string | null>(),
  /** Answers the path written, or null. */
  downloadTemplate: request<() => string | null>(),
  /** Without the right password a replace answers a failure; a merge needs none. */
  restore:
    request<
      (
        path: string,
        mode: "merge" | "replace",
        confirmation?: PasswordConfirmation,
      ) => RestoreResult
    >(),
});

/** Companies or deals from a file that the page has read. The rows travel as JSON that nobody parses on the way. */
export const importEntities = request<
  (
    kind: "companies" | "deals",
    rows: (ImportCompanyRow | ImportDealRow)[] | Uint8Array,
    options?: { preview?: boolean; label?: string },
  ) => Partial<PreviewEntityReply & ImportEntityReply>
>({
  channel: "import:entities",
  fill: (kind, rows, options) => [
    kind,
    rows instanceof Uint8Array ? rows : new TextEncoder().encode(JSON.stringify(rows)),
    options ?? {},
  ],
});

export interface EmailPeopleAddResult {
  created: number;
  updated: number;
  /** Past e-mails that are now on the pages of these contacts. */
  linked: number;
}

export const emailPeople = group("emailPeople", {
  list: passed<() => EmailPeopleList>("GET /import/email-people"),
  /** At most 500 at once; they are tagged "imported · from email". */
  add: request<(people: Pick<EmailPerson, "email" | "name">[]) => EmailPeopleAddResult>(),
});

/** Bookings from a Calendly export, as records by the names of its columns. */
export const calendlyImport = group("calendly", {
  preview: passed<(rows: Record<string, string>[], includePast: boolean) => BookingsPreview>(
    "POST /import/calendly/preview {rows, include_past}",
  ),
  run: passed<
    (rows: Record<string, string>[], includePast: boolean) => Partial<BookingsImportReply>
  >("POST /import/calendly {rows, include_past}"),
});
