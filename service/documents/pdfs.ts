/** Reads uploaded and stored PDFs. Code that parses or changes a PDF runs in a worker process. */
import { createHash } from "node:crypto";
import { z } from "zod";
import { fileName } from "../../domain/file-name.ts";
import { MAX_PDF_BYTES } from "../../domain/signing.ts";
import { bodyLimit, fileContent } from "../core/files/content.ts";
import { fileStream, readFile } from "../core/files/store.ts";
import { line } from "../core/http/read.ts";
import { Refusal, refuse } from "../core/refusal.ts";
import type { Service } from "../core/service.ts";
import type { Account } from "../core/store/account.ts";
import type { ReadPdf } from "./pdf/read.ts";

export const uploadedPdf = z.object({ name: line(300), b64: fileContent(MAX_PDF_BYTES) });
export const PDF_BODY = bodyLimit(MAX_PDF_BYTES);

export async function readUploadedPdf(
  service: Service,
  account: Account,
  { b64 }: z.output<typeof uploadedPdf>,
): Promise<ReadPdf> {
  try {
    return await service.workers.run(account, "pdf.read", b64);
  } catch (error) {
    if (!(error instanceof Refusal) || error.code !== "STOPPED") throw error;
    throw refuse(
      "STOPPED",
      "This PDF takes too long or too much memory to read. Print it into a new PDF, and upload that.",
    );
  }
}

export const signedName = ({ title }: { title: string }): string =>
  fileName(title, " (signed).pdf");

export const sha256 = (content: Uint8Array): string =>
  createHash("sha256").update(content).digest("hex");

/** Refuses a file that has changed since it was sent or signed. */
export async function readUnchangedFile(
  account: Account,
  file: string,
  hash: string | null,
): Promise<Uint8Array> {
  const content = await readFile(account, file);
  if (hash === null || sha256(content) === hash) return content;
  throw refuse("CONFLICT", "This file is damaged: it is no longer the one that was signed.");
}

/** Streams the file to guests. They may download slowly, so only a part of it is in memory at a time. */
export async function streamUnchangedFile(
  ...[account, file, hash]: Parameters<typeof readUnchangedFile>
): Promise<ReadableStream<Uint8Array>> {
  await readUnchangedFile(account, file, hash);
  return fileStream(account, file);
}
