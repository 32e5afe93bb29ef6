/** Saves and opens the PDFs of invoices, quotes and credit notes, which the account service creates. */
import { mkdtemp, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { pathToFileURL } from "node:url";
import type { PdfSaved } from "../../bridge/contract/billing.ts";
import { pdfName } from "../../domain/papers.ts";
import type { Shell } from "../../shell/shell.ts";
import { workerApiBytes } from "../account/worker-api.ts";
import { failureResult } from "../ipc/result.ts";

/** The "Open" button opens this file. */
let lastPath: string | undefined;

export async function saveDocumentPdf(
  shell: Pick<Shell, "saveAs">,
  kind: "Invoice" | "Quote",
  id: string,
  number: string | null = null,
): Promise<PdfSaved> {
  try {
    const pdf = await fetchPdf(`/${kind.toLowerCase()}s`, id);
    const title = `Save ${kind.toLowerCase()} PDF`;
    const path = await shell.saveAs(pdfName({ kind, number }), pdf, title);
    if (!path) return { ok: false, cancelled: true };
    lastPath = path;
    return { ok: true, path };
  } catch (error) {
    return failureResult(error, "Could not make the PDF.");
  }
}

export async function openLastPdf(shell: Pick<Shell, "openExternal">): Promise<{ ok: boolean }> {
  if (!lastPath) return { ok: false };
  return shell.openExternal(pathToFileURL(lastPath).href).then(
    () => ({ ok: true }),
    () => ({ ok: false }),
  );
}

export const openCreditNote = async (shell: Pick<Shell, "openExternal">, id: string) =>
  openPdf(shell, "Credit note.pdf", await fetchPdf("/credit-notes", id));

/** The file is in a new folder that other users can't read. */
export async function openPdf(
  shell: Pick<Shell, "openExternal">,
  name: string,
  pdf: Uint8Array,
): Promise<{ ok: true }> {
  const folder = await mkdtemp(join(tmpdir(), "halvery-pdf-"));
  const path = join(folder, name);
  await writeFile(path, pdf, { mode: 0o600 });
  await shell.openExternal(pathToFileURL(path).href);
  return { ok: true };
}

async function fetchPdf(path: string, id: string): Promise<Uint8Array> {
  const content = await workerApiBytes(`${path}/${encodeURIComponent(id)}/pdf`);
  if (Buffer.from(content.subarray(0, 5)).toString() === "%PDF-") return content;
  throw Object.assign(new Error("The server did not send a PDF"), { code: "NOT_A_PDF" });
}
