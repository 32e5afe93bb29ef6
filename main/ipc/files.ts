/** Files of records and photos of contacts. */
import { contactPhotos, recordFiles } from "../../bridge/contract/files.ts";
import { FILE_OWNERS } from "../../domain/api/files.ts";
import type { Shell } from "../../shell/shell.ts";
import { workerApi, workerApiBytes, workerApiDataUrl } from "../account/worker-api.ts";
import { type Endpoint, serve } from "./endpoint.ts";

const filePath = (id: string) => `/record-files/${encodeURIComponent(id)}`;
const photoPath = (id: string) => `/contact-photos/${encodeURIComponent(id)}`;

export function registerFilesHandlers(endpoint: Endpoint, shell: Shell): void {
  serve(endpoint, recordFiles, {
    async list(entity_type, entity_id) {
      if (!FILE_OWNERS.includes(entity_type)) {
        throw new Error("Files belong to a contact, company or deal.");
      }
      return workerApi("/record-files", { query: { entity_type, entity_id } });
    },
    add: (body) => workerApi("/record-files", { method: "POST", body }),
    rename: (id, name) => workerApi(filePath(id), { method: "PATCH", body: { name } }),
    remove: (id) => workerApi(filePath(id), { method: "DELETE" }),
    image: (id, variant) =>
      workerApiDataUrl(`${filePath(id)}/${variant === "view" ? "view" : "thumb"}`),
    bytes: (id) => workerApiBytes(`${filePath(id)}/download`),
    setThumb: (id, thumb_b64) =>
      workerApi(`${filePath(id)}/thumb`, { method: "PUT", body: { thumb_b64 } }),
    save: async (id, name) =>
      shell.saveAs(fileNameOf(name), await workerApiBytes(`${filePath(id)}/download`)),
  });
  serve(endpoint, contactPhotos, {
    list: () => workerApi("/contact-photos"),
    set: (contactId, photo_b64) =>
      workerApi(photoPath(contactId), { method: "PUT", body: { photo_b64 } }),
    remove: (contactId) => workerApi(photoPath(contactId), { method: "DELETE" }),
  });
}

/** Without what separates folders or means something to a system. */
const fileNameOf = (name: string) => name.replace(/[\\/:*?"<>|]/g, "_") || "File";
