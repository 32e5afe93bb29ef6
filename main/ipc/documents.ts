import { documents } from "../../bridge/contract/documents.ts";
import { fileName } from "../../domain/file-name.ts";
import type { Shell } from "../../shell/shell.ts";
import { workerApiBytes } from "../account/worker-api.ts";
import { openPdf } from "../io/document-pdf.ts";
import { type Endpoint, serve } from "./endpoint.ts";

export function registerDocumentsHandlers(endpoint: Endpoint, shell: Shell): void {
  const file = (kind: "templates" | "requests", id: string, what = "file") =>
    workerApiBytes(`/documents/${kind}/${encodeURIComponent(id)}/${what}`);
  const open = (what: string, ending: string) => async (id: string, title: string) =>
    openPdf(shell, fileName(title, ending), await file("requests", id, what));

  serve(endpoint, documents.templates, { pdf: (id) => file("templates", id) });
  serve(endpoint, documents.requests, {
    pdf: (id, what) => file("requests", id, what),
    openOriginal: open("file", ".pdf"),
    openSigned: open("signed", " (signed).pdf"),
    openCertificate: open("certificate", " (certificate of completion).pdf"),
  });
}
