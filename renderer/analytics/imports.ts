/** Reports how imports went, without their content. */
import { track } from "./index.ts";

interface ImportedFile {
  kind: "contacts" | "companies" | "deals";
  fileName: string;
  /** Data rows in the file. */
  rows: number;
}

interface ImportOutcome {
  created: number;
  updated: number;
  skipped: number;
  /** Rows reported with errors. */
  warnings?: number;
}

export function trackImportFinished(file: ImportedFile, outcome: ImportOutcome): void {
  const { created, updated, skipped, warnings = 0 } = outcome;
  const nothingAdded = created + updated === 0;
  track("Import_Finished", {
    ...described(file),
    created,
    updated,
    skipped,
    warnings,
    nothing_added: nothingAdded,
  });
}

/** `message` is what the user saw. */
export function trackImportFailed(file: ImportedFile, message: string): void {
  track("Import_Failed", { ...described(file), reason: classifyImportError(message) });
}

const described = ({ kind, fileName, rows }: ImportedFile) => ({
  kind,
  file_type: importFileType(fileName),
  rows,
});

export function importFileType(fileName: string): "csv" | "xlsx" | "other" {
  const ending = fileName.split(".").at(-1)?.toLowerCase() ?? "";
  if (["csv", "tsv", "txt"].includes(ending)) return "csv";
  return ["xlsx", "xls"].includes(ending) ? "xlsx" : "other";
}

// The first match counts.
const REASONS: [RegExp, string][] = [
  [/at most [\d,.]+ rows/, "too_many_rows"],
  [/not signed in|no active session|session invalid|sign in again/, "not_signed_in"],
  [/network|internet|timed? ?out|fetch failed|offline|econn|enotfound/, "network"],
  [/deal stage/, "no_stage"],
  [/server|http 5\d\d|\b5\d\d\b/, "server"],
];

export function classifyImportError(message: string): string {
  const text = message.toLowerCase();
  return REASONS.find(([words]) => words.test(text))?.[1] ?? "other";
}
