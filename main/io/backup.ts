/** The whole account in one file, and back. What destroys records is confirmed with the password. */
import { createReadStream } from "node:fs";
import type { PasswordConfirmation, RestoreResult } from "../../bridge/contract/data.ts";
import type { IpcFailure, IpcResult } from "../../bridge/result.ts";
import type { Backup, RestoreReply } from "../../domain/api/data.ts";
import type { ProofReply } from "../../domain/api/identity.ts";
import type { Shell } from "../../shell/shell.ts";
import { longWork } from "../account/long-work.ts";
import { WorkerApiError, workerApi, workerApiPieces } from "../account/worker-api.ts";
import { failureResult } from "../ipc/result.ts";
import { NO_JSON } from "./backup-file.ts";
import { today } from "./export-csv.ts";
import { jsonWith } from "./post-rows.ts";
import { inThread } from "./thread.ts";

/** Answers the path written, or null. The service sends the document as it stands in the file. */
export function exportBackup(shell: Shell): Promise<string | null> {
  const name = `halvery_backup_${today()}.json`;
  return longWork("saving a backup", () => shell.saveAs(name, backupPieces(), "Export everything"));
}

let lacks: string | null = null;
/** Of the last backup, as a sentence; null when it is whole. */
export const backupLacks = () => lacks;

/** Longer than what a backup says of itself at its end. */
const END = 16 * 1024;

async function* backupPieces(): AsyncGenerator<Uint8Array> {
  let end = Buffer.alloc(0);
  for await (const piece of workerApiPieces("/backup/export")) {
    end = Buffer.concat([end, piece.subarray(-END)]).subarray(-END);
    yield piece;
  }
  lacks = whatIsMissing(end.toString());
}

function whatIsMissing(end: string): string | null {
  const told = /\n {2}"missing": (\{[^}]*\})\n\}$/.exec(end)?.[1];
  if (!told) return null;
  const tables = Object.entries(JSON.parse(told) as NonNullable<Backup["missing"]>);
  const names = tables.map(
    ([table, rows]) => `${table.replaceAll("_", " ")} (${rows?.toLocaleString("en") ?? "some"})`,
  );
  return `Some of your records are damaged or gone. The backup holds what can still be read, and lacks ${names.join(", ")}.`;
}

/** A failed merge rejects; a failed replace is answered, so that its dialog can stay open. */
export async function restoreBackup(
  path: string,
  mode: string,
  confirmation: unknown,
): Promise<RestoreResult> {
  const { start, hasRecords } = await inThread("checkBackup", path);
  if (mode !== "replace") return told(await post(path, start, { mode }), mode);

  // An empty document would stand for a reset, which has a dialog of its own.
  if (!hasRecords) throw new Error("This backup holds no records. Nothing was changed.");
  const typed = readPasswordConfirm(confirmation);
  if (!typed.password) return PASSWORD_REQUIRED;
  try {
    const { proof } = await workerApi<ProofReply>("/me/proof", { method: "POST", body: typed });
    return told(await post(path, start, { mode, proof }), mode);
  } catch (error) {
    return confirmedFailure(error, "Restore failed.");
  }
}

/** Leaves how the account is set up, and deletes its records. */
export async function resetAccount(confirmation: unknown): Promise<IpcResult> {
  const proof = readPasswordConfirm(confirmation);
  if (!proof.password) return PASSWORD_REQUIRED;
  try {
    const body = { data: { schema_version: 2 }, mode: "replace", ...proof };
    await workerApi("/backup/restore", { method: "POST", body });
    return { ok: true };
  } catch (error) {
    return confirmedFailure(error, "Reset failed.");
  }
}

const PASSWORD_REQUIRED: IpcFailure = {
  ok: false,
  code: "PASSWORD_REQUIRED",
  message: "Enter your account password to confirm.",
};

function readPasswordConfirm(given: unknown): PasswordConfirmation {
  const { password, code } = (given ?? {}) as Record<string, unknown>;
  const plainCode = typeof code === "string" ? code.replace(/\s/g, "") : "";
  return {
    password: typeof password === "string" ? password : "",
    ...(plainCode ? { code: plainCode } : {}),
  };
}

/** The file goes from the disk to the service, however large it is. */
function post(path: string, start: number, fields: object): Promise<RestoreReply> {
  const body = jsonWith(fields, "data", () => createReadStream(path, { start }));
  return longWork("restoring a backup", () =>
    workerApi<RestoreReply>("/backup/restore", { method: "POST", body }),
  ).catch((error) => {
    throw error.code === "INVALID_JSON" ? new Error(NO_JSON) : error;
  });
}

function told(reply: Partial<RestoreReply> | null, mode: string): RestoreResult {
  return {
    ok: true,
    imported: Number(reply?.imported ?? 0),
    skipped: Number(reply?.skipped ?? 0),
    mode,
    failed: Number(reply?.failed ?? 0),
    errors: reply?.errors ?? [],
    kept_tables: reply?.kept_tables ?? [],
    ...(reply?.recording_off && { recording_off: true }),
  };
}

function confirmedFailure(error: unknown, fallback: string): IpcFailure {
  if (!(error instanceof WorkerApiError) || error.status !== 429) {
    return failureResult(error, fallback);
  }
  const isBare = !error.message || error.message === `HTTP ${error.status}`;
  return {
    ok: false,
    code: error.code === "HTTP_ERROR" ? "RATE_LIMITED" : error.code,
    message: isBare ? "Too many attempts. Wait an hour and try again." : error.message,
  };
}
