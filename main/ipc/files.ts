import { recordFiles } from "../../bridge/contract/files.ts";
import { FILE_OWNERS } from "../../domain/api/files.ts";
import { fileName } from "../../domain/file-name.ts";
import type { Shell } from "../../shell/shell.ts";
import { workerApi, workerApiBytes, workerApiDataUrl } from "../account/worker-api.ts";
import { type Endpoint, serve } from "./endpoint.ts";

const filePath = (id: string) => `/record-files/${encodeURIComponent(id)}`;

export function registerFilesHandlers(endpoint: Endpoint, shell: Shell): void {
  serve(endpoint, recordFiles, {
    async list(entity_type, entity_id) {
      if (!FILE_OWNERS.includes(entity_type)) {
        throw new Error("Files belong to a contact, company or deal.");
      }
      return workerApi("/record-files", { query: { entity_type, entity_id } });
    },
    image: (id, variant) =>
      workerApiDataUrl(`${filePath(id)}/${variant === "view" ? "view" : "thumb"}`),
    bytes: (id) => workerApiBytes(`${filePath(id)}/download`),
    save: (id, name) => shell.saveAs(safeFileName(name), fetchContent(id)),
  });
}

/** A generator, because the download starts only after the user has chosen a folder. */
async function* fetchContent(id: string): AsyncGenerator<Uint8Array> {
  yield await workerApiBytes(`${filePath(id)}/download`);
}

function safeFileName(name: string): string {
  const [, title = "", ending = ""] = /^(.*?)(\.\w{1,10})?$/s.exec(name) ?? [];
  return fileName(title, ending, "File");
}
