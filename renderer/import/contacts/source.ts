/** A file from the system's dialog has a path, and a dropped one is sent with its content. */
import type { ImportPreview, ImportResult, ImportSource } from "../../../bridge/contract/import.ts";
import { IMPORT_NAME_MAX_LENGTH } from "../../../domain/import/contacts.ts";
import type { ImportMapping } from "../../../domain/import/targets.ts";
import { apiClient } from "../../api/client.ts";

export const fileBaseName = (path: string): string => path.split(/[\\/]/).at(-1) ?? path;

export const fileNameOf = (source: ImportSource): string =>
  "path" in source ? fileBaseName(source.path) : source.filename;

export const importFileKind = (fileName: string): "xlsx" | "csv" =>
  /\.xlsx?$/i.test(fileName) ? "xlsx" : "csv";

export const previewFile = (source: ImportSource, sheet: number): Promise<ImportPreview> =>
  "path" in source
    ? apiClient.import.preview(source.path, sheet)
    : apiClient.import.previewBuffer(source.buffer, source.filename, sheet);

export interface ImportChoices {
  /** If empty, the import is named by its date and time. */
  name: string;
  extraTags: string[];
  /** The id of the status for all contacts in the file, or empty. */
  status: string;
  /** Whether the addresses in the file are those of the companies, too. */
  hasCompanyAddresses: boolean;
}

export function importFile(
  source: ImportSource,
  mapping: ImportMapping,
  sheet: number,
  { name, extraTags, status, hasCompanyAddresses }: ImportChoices,
): Promise<ImportResult> {
  const label = name.trim().slice(0, IMPORT_NAME_MAX_LENGTH) || null;
  const rest = [mapping, label, sheet, extraTags, status || null, hasCompanyAddresses] as const;
  return "path" in source
    ? apiClient.import.file(source.path, ...rest)
    : apiClient.import.fileBuffer(source.buffer, source.filename, ...rest);
}
