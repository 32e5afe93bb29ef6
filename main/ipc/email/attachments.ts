/** Attachments are downloaded when the user needs them, into a folder for each email. */
import { existsSync, mkdirSync } from "node:fs";
import { readFile, writeFile } from "node:fs/promises";
import { basename, extname, join, resolve } from "node:path";
import { pathToFileURL } from "node:url";
import type { EmailAttachment } from "../../../bridge/contract/email.ts";
import { toOneLine } from "../../../domain/email-text.ts";
import { columnList, columnsOf } from "../../../domain/rows/sql.ts";
import type { Shell } from "../../../shell/shell.ts";
import { cloudDb } from "../../account/cloud-db.ts";
import { workerApiBytes } from "../../account/worker-api.ts";
import { dataFolder } from "../../app/data-folder.ts";
import {
  isInsideFolder,
  isRiskyFile,
  safeAttachmentPath,
  sanitizeAttachmentFilename,
} from "./file-names.ts";

type DownloadedAttachment = EmailAttachment & { local_path: string };

const COLUMNS = columnList<EmailAttachment>({
  ...columnsOf("email_attachments", [
    "id",
    "filename",
    "content_type",
    "size_bytes",
    "cid",
    "disposition",
    "download_status",
  ]),
  email_id: "message_id",
  local_path: "blob_path",
});

const IN_ORDER = "created_at, rowid";

const attachmentsFolder = () => join(dataFolder(), "attachments");

export async function listAttachments(messageId: string): Promise<EmailAttachment[]> {
  const files = await cloudDb.select<EmailAttachment>("email_attachments", {
    columns: COLUMNS,
    where: { message_id: messageId },
    whereRaw: { sql: "disposition IS NOT 'inline'" },
    orderBy: IN_ORDER,
  });
  return files.map((file) => ({ ...file, filename: toOneLine(file.filename) }));
}

export async function ensureAttachmentDownloaded(id: string): Promise<DownloadedAttachment> {
  const [row] = await cloudDb.select<EmailAttachment>("email_attachments", {
    columns: COLUMNS,
    where: { id },
  });
  if (!row) throw new Error("Attachment not found.");
  const { local_path } = row;
  if (local_path && isInsideFolder(attachmentsFolder(), local_path) && existsSync(local_path)) {
    return { ...row, local_path };
  }
  if (row.download_status === "too_large") {
    throw new Error("Attachment is too large to download (over 25 MB).");
  }
  if (row.disposition === "inline") throw new Error("Inline attachments are not downloadable.");

  const bytes = await workerApiBytes(`/email-attachments/${encodeURIComponent(id)}/download`);
  const folder = safeAttachmentPath(attachmentsFolder(), row.email_id);
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  const path = safeAttachmentPath(folder, await uniqueName(row));
  await writeFile(path, bytes, { mode: 0o600 });
  const download_status = "downloaded";
  await cloudDb.update("email_attachments", id, { blob_path: path, download_status });
  return { ...row, local_path: path, download_status };
}

/** Adds a number if an earlier attachment has the same name. */
async function uniqueName({ id, email_id, filename }: EmailAttachment): Promise<string> {
  const all = await cloudDb.select<{ id: string; filename: string }>("email_attachments", {
    columns: "id, filename",
    where: { message_id: email_id },
    orderBy: IN_ORDER,
  });
  const name = sanitizeAttachmentFilename(filename);
  const isSame = (other: string) =>
    sanitizeAttachmentFilename(other).toLowerCase() === name.toLowerCase();
  const index = all.filter((file) => isSame(file.filename)).findIndex((file) => file.id === id);
  if (index < 1) return name;
  const extension = extname(name);
  return `${name.slice(0, name.length - extension.length)} (${index + 1})${extension}`;
}

export async function readAttachment(id: string): Promise<Uint8Array> {
  const { local_path } = await ensureAttachmentDownloaded(id);
  return readFile(local_path);
}

export async function openAttachment(
  shell: Pick<Shell, "openExternal" | "showInFolder">,
  id: string,
): Promise<{ ok: true; revealed?: true }> {
  const { local_path } = await ensureAttachmentDownloaded(id);
  const path = resolve(local_path);
  if (!isInsideFolder(attachmentsFolder(), path)) {
    throw new Error("Refusing to open a file outside the attachments folder.");
  }
  if (isRiskyFile(path)) {
    await shell.showInFolder(path);
    return { ok: true, revealed: true };
  }
  await shell.openExternal(pathToFileURL(path).href);
  return { ok: true };
}

export async function saveAttachmentAs(
  shell: Pick<Shell, "saveAs">,
  id: string,
): Promise<string | null> {
  const { local_path } = await ensureAttachmentDownloaded(id);
  return shell.saveAs(basename(local_path), await readFile(local_path), "Save attachment");
}
