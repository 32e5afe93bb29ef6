/** Imports records from files, mailboxes and other programs. */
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
import { forward, group, request } from "../operation.ts";
import type { PasswordConfirmation, RestoreResult } from "./data.ts";

export interface ImportPreview {
  headers: string[];
  /** At most five. */
  rows: string[][];
  /** The number of rows below the header. */
  total: number;
  /** The positions of the columns that have only a header. */
  emptyColumns: number[];
  /** Only if there are several. `rowCount` includes blank rows. */
  sheets?: { name: string; rowCount: number }[];
  sheetIndex?: number;
}

export interface ImportResult {
  created: number;
  updated: number;
  skipped: number;
  /** Messages for the user. */
  errors: string[];
  /** `undo` takes the import back by it. */
  batchId?: string;
  /** The import stopped early. `errors` says why. */
  isIncomplete?: true;
  /** Contacts whose only name is their phone number. */
  namedByPhone?: number;
  /** Keys of custom fields that no longer exist. */
  customFieldWarnings?: string[];
  /** Set only by a dry run. */
  preview?: {
    new_companies: number;
    repeats_in_file: number;
    bad_emails: number;
    renamed?: Renamed[];
  };
}

/** The error code if the reply was lost. The rows may be stored nevertheless. */
export const NO_REPLY = "NO_REPLY";

/** A path from `openDialog`, or a file dropped on the page. */
export type ImportSource =
  { path: string } | { buffer: Uint8Array | ArrayBuffer; filename: string };

type Bytes = Uint8Array | ArrayBuffer;

export type ImportChoiceArguments = [
  label?: string | null,
  sheet?: number,
  extraTags?: string[],
  /** The id or name of a contact status. */
  status?: string | null,
  /** Whether the addresses in the file are those of the companies, too. */
  hasCompanyAddresses?: boolean,
];
const choiceArguments = ([label, sheet, tags, status, ...more]: ImportChoiceArguments) => [
  label ?? null,
  sheet ?? 0,
  tags ?? [],
  status ?? null,
  ...more,
];

export const imports = group("import", {
  preview: request<(path: string, sheet?: number) => ImportPreview>({
    fill: (path, sheet) => [path, sheet ?? 0],
  }),
  file: request<
    (path: string, mapping: ImportMapping, ...choices: ImportChoiceArguments) => ImportResult
  >({
    fill: (path, mapping, ...choices) => [path, mapping, ...choiceArguments(choices)],
  }),
  previewBuffer: request<(bytes: Bytes, fileName: string, sheet?: number) => ImportPreview>({
    fill: (bytes, name, sheet) => [bytes, name, sheet ?? 0],
  }),
  fileBuffer: request<
    (
      bytes: Bytes,
      fileName: string,
      mapping: ImportMapping,
      ...choices: ImportChoiceArguments
    ) => ImportResult
  >({
    fill: (bytes, name, mapping, ...choices) => [bytes, name, mapping, ...choiceArguments(choices)],
  }),
  dryRun: request<(source: ImportSource, mapping: ImportMapping, sheet?: number) => ImportResult>({
    fill: (source, mapping, sheet) => [source, mapping, sheet ?? 0],
  }),
  /** What `undo` can take back, newest first. */
  batches: forward<() => Batch[]>("GET /batches", "batches"),
  /** Returns sentences about later work that `undo` would delete. */
  undoWarnings: forward<(batchId: string) => string[]>(
    "GET /batches/:id/consequences",
    "consequences",
  ),
  /**
   * Deletes what the import created, and restores what nobody has changed since. Returns how many records stay because
   * a later import contains them, too.
   */
  undo: request<(batchId: string) => KeptRecords[]>(),
  /** Returns the path, or null if the user cancelled. */
  openDialog: request<(kind?: "contacts" | "backup") => string | null>(),
  /** Returns the path, or null if the user cancelled. */
  downloadTemplate: request<() => string | null>(),
  /** "replace" needs the user's password, "merge" doesn't. */
  restore:
    request<
      (
        path: string,
        mode: "merge" | "replace",
        confirmation?: PasswordConfirmation,
      ) => RestoreResult
    >(),
});

/** Companies or deals of a file that the page has read. Sends the rows as JSON that only the service parses. */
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
  /** Older emails that are now on the contacts' pages. */
  linked: number;
}

export const emailPeople = group("emailPeople", {
  list: forward<() => EmailPeopleList>("GET /import/email-people"),
  /** At most 500. They get the tag "imported · from email". */
  add: request<(people: Pick<EmailPerson, "email" | "name">[]) => EmailPeopleAddResult>(),
});

/** Bookings of a Calendly export. The keys of a row are its column names. */
export const calendlyImport = group("calendly", {
  preview: forward<(rows: Record<string, string>[], includePast: boolean) => BookingsPreview>(
    "POST /import/calendly/preview {rows, include_past}",
  ),
  run: forward<
    (rows: Record<string, string>[], includePast: boolean) => Partial<BookingsImportReply>
  >("POST /import/calendly {rows, include_past}"),
});
