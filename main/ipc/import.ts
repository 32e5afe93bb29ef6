import { basename } from "node:path";
import {
  type ImportChoiceArguments,
  importEntities,
  imports,
} from "../../bridge/contract/import.ts";
import type { KeptRecords, UndoneReply } from "../../domain/api/import.ts";
import type { ImportMapping } from "../../domain/import/targets.ts";
import type { Shell } from "../../shell/shell.ts";
import { longWork } from "../account/long-work.ts";
import { workerApi } from "../account/worker-api.ts";
import { restoreBackup } from "../io/backup.ts";
import { dryRun, importContacts, readLocalFormat } from "../io/import-contacts.ts";
import { IMPORT_TEMPLATE } from "../io/import-template.ts";
import { assertPickedFile, pickFile } from "../io/picked-files.ts";
import { postRows, storeRows } from "../io/post-rows.ts";
import type { FileSource } from "../io/table-file.ts";
import { runInThread } from "../io/thread.ts";
import { type Endpoint, serve } from "./endpoint.ts";

const CONTACT_FILES = ["csv", "xlsx", "xls", "txt", "vcf"];

export function registerImportHandlers(endpoint: Endpoint, shell: Shell): void {
  serve(endpoint, imports, {
    openDialog: (kind) =>
      kind === "backup"
        ? pickFile(shell, ["json"], "Select a Halvery backup")
        : pickFile(shell, CONTACT_FILES, "Select file to import"),
    preview: (path, sheet = 0) => runInThread("previewTable", pickedSource(path), sheet),
    previewBuffer: (bytes, name, sheet = 0) =>
      runInThread("previewTable", droppedSource(bytes, name), sheet),
    dryRun: (source, mapping, sheet = 0) =>
      dryRun(
        "path" in source
          ? pickedSource(source.path)
          : droppedSource(source.buffer, source.filename),
        sheet,
        mapping,
      ),
    file: (path, mapping, ...choices) =>
      importFile(pickedSource(path), basename(path), mapping, choices),
    fileBuffer: (bytes, name, mapping, ...choices) =>
      importFile(droppedSource(bytes, name), name, mapping, choices),
    undo: (id) => longWork("undoing an import", () => undoBatch(id)),
    restore: (path, mode, confirmation) =>
      restoreBackup(assertPickedFile(path), mode, confirmation),
    downloadTemplate: () =>
      shell.saveAs("halvery_template.csv", IMPORT_TEMPLATE, "Save CSV template"),
  });

  serve(
    endpoint,
    { importEntities },
    {
      async importEntities(kind, rows, { preview, label } = {}) {
        if (!["companies", "deals"].includes(kind)) throw new Error("Unknown import");
        const json = rows instanceof Uint8Array ? rows : Buffer.from(JSON.stringify(rows));
        const readFields = async () => ({
          is_day_first: (await readLocalFormat()).isDayFirst,
          ...(label && { custom_name: label }),
        });
        if (preview) return postRows(`/import/${kind}/preview`, json, await readFields());
        return longWork(`importing ${label || kind}`, async () =>
          storeRows(`/import/${kind}`, json, await readFields()),
        );
      },
    },
  );
}

function importFile(
  source: FileSource,
  fileName: string,
  mapping: ImportMapping,
  choices: ImportChoiceArguments,
) {
  const [label = null, sheet = 0, extraTags = [], status = null, hasCompanyAddresses = false] =
    choices;
  const chosen = { fileName, label, extraTags, status, hasCompanyAddresses };
  return importContacts(source, sheet, mapping, chosen);
}

async function undoBatch(id: string): Promise<KeptRecords[]> {
  const path = `/batches/${encodeURIComponent(id)}/undo`;
  const counts = new Map<string, number>();
  for (let hasMore = true; hasMore; ) {
    const { more, kept } = await workerApi<UndoneReply>(path, { method: "POST" });
    for (const { name, count } of kept) counts.set(name, (counts.get(name) ?? 0) + count);
    hasMore = more;
  }
  return [...counts].map(([name, count]) => ({ name, count }));
}

function pickedSource(path: string): FileSource {
  return { path: assertPickedFile(path) };
}

function droppedSource(bytes: Uint8Array | ArrayBuffer, fileName: string): FileSource {
  if (!bytes?.byteLength || !fileName) throw new Error("Empty file buffer");
  return { bytes: bytes instanceof ArrayBuffer ? new Uint8Array(bytes) : bytes };
}
