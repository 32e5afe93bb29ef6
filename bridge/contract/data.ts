/** Data in and out: import, export, backup and printed records. */
import { group, later } from "../operation.ts";

export const imports = group("import", {
  preview: later({ fill: (path, sheet) => [path, sheet ?? 0] }),
  file: later({
    fill: (path, mapping, name, sheet, tags, status) => [
      path,
      mapping,
      name ?? null,
      sheet ?? 0,
      tags ?? [],
      status ?? null,
    ],
  }),
  previewBuffer: later({ fill: (bytes, name, sheet) => [bytes, name, sheet ?? 0] }),
  fileBuffer: later({
    fill: (bytes, fileName, mapping, name, sheet, tags, status) => [
      bytes,
      fileName,
      mapping,
      name ?? null,
      sheet ?? 0,
      tags ?? [],
      status ?? null,
    ],
  }),
  dryRun: later({ fill: (path, mapping, sheet) => [path, mapping, sheet ?? 0] }),
  openDialog: later(),
  downloadTemplate: later(),
  restore: later(),
});

export const exports = group("export", {
  csv: later(),
  billingCsv: later(),
  reportCsv: later(),
  json: later(),
  record: later(),
});

export const db = group("db", {
  getPath: later(),
  getSize: later(),
  stats: later(),
  appInfo: later(),
  reset: later(),
});

export const pdf = group("pdf", {
  exportRecord: later(),
  exportBulk: later(),
});

export const calendlyImport = group("calendly", {
  preview: later(),
  run: later(),
});
