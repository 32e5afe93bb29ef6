/** Saves and restores the whole account. Whatever deletes records needs the password. */
import { createReadStream } from "node:fs";
import type { PasswordConfirmation, RestoreResult } from "../../bridge/contract/data.ts";
import type { IpcFailure, IpcResult } from "../../bridge/result.ts";
import type { Backup, RestoreReply } from "../../domain/api/data.ts";
import type { ProofReply } from "../../domain/api/identity.ts";
import type { Shell } from "../../shell/shell.ts";
import { longWork } from "../account/long-work.ts";
import { WorkerApiError, workerApi, workerApiPieces } from "../account/worker-api.ts";
import { failureResult } from "../ipc/result.ts";
import { INVALID_JSON } from "./backup-file.ts";
import { today } from "./export-csv.ts";
import { jsonWith } from "./post-rows.ts";
import { runInThread } from "./thread.ts";

export function exportBackup(shell: Shell): Promise<string | null> {
  const name = `halvery_backup_${today()}.json`;
  return longWork("saving a backup", () => shell.saveAs(name, backupPieces(), "Export everything"));
}

let missingRecords: string | null = null;
/** A sentence about missing records, or null. */
export const backupLacks = () => missingRecords;

/** Enough for the list of missing records, which is at the end of a backup. */
const MAX_END_BYTES = 16 * 1024;

async function* backupPieces(): AsyncGenerator<Uint8Array> {
  let end = Buffer.alloc(0);
  for await (const piece of workerApiPieces("/backup/export")) {
    end = Buffer.concat([end, piece.subarray(-MAX_END_BYTES)]).subarray(-MAX_END_BYTES);
    yield piece;
  }
  missingRecords = describeMissing(end.toString());
}

function describeMissing(end: string): string | null {
  const missing = /\n {2}"missing": (\{[^}]*\})\n\}$/.exec(end)?.[1];
  if (!missing) return null;
  const tables = Object.entries(JSON.parse(missing) as NonNullable<Backup["missing"]>);
  const names = tables.map(
    ([table, rows]) => `${table.replaceAll("_", " ")} (${rows?.toLocaleString("en") ?? "some"})`,
  );
  return `Some of your records are damaged or gone. The backup holds what can still be read, and lacks ${names.join(", ")}.`;
}

/** A failed replacement returns its error, so that the dialog can stay open. */
export async function restoreBackup(
  path: string,
  mode: string,
  confirmation: unknown,
): Promise<RestoreResult> {
  const { start, hasRecords } = await runInThread("checkBackup", path);
  if (mode !== "replace") return toResult(await sendBackup(path, start, { mode }), mode);

  // An empty backup would delete all records. That is a reset, which has a dialog of its own.
  if (!hasRecords) throw new Error("This backup holds no records. Nothing was changed.");
  const password = readPasswordConfirm(confirmation);
  if (!password.password) return PASSWORD_REQUIRED;
  try {
    const { proof } = await workerApi<ProofReply>("/me/proof", { method: "POST", body: password });
    return toResult(await sendBackup(path, start, { mode, proof }), mode);
  } catch (error) {
    return toFailure(error, "Restore failed.");
  }
}

/** Deletes all records, but keeps the settings of the account. */
export async function resetAccount(confirmation: unknown): Promise<IpcResult> {
  const proof = readPasswordConfirm(confirmation);
  if (!proof.password) return PASSWORD_REQUIRED;
  try {
    const body = { data: { schema_version: 2 }, mode: "replace", ...proof };
    await workerApi("/backup/restore", { method: "POST", body });
    return { ok: true };
  } catch (error) {
    return toFailure(error, "Reset failed.");
  }
}

const PASSWORD_REQUIRED: IpcFailure = {
  ok: false,
  code: "PASSWORD_REQUIRED",
  message: "Enter your account password to confirm.",
};

function readPasswordConfirm(confirmation: unknown): PasswordConfirmation {
  const { password, code } = (confirmation ?? {}) as Record<string, unknown>;
  const plainCode = typeof code === "string" ? code.replace(/\s/g, "") : "";
  return {
    password: typeof password === "string" ? password : "",
    ...(plainCode ? { code: plainCode } : {}),
  };
}

function sendBackup(path: string, start: number, fields: object): Promise<RestoreReply> {
  const body = jsonWith(fields, "data", () => createReadStream(path, { start }));
  return longWork("restoring a backup", () =>
    workerApi<RestoreReply>("/backup/restore", { method: "POST", body }),
  ).catch((error) => {
    throw error.code === "INVALID_JSON" ? new Error(INVALID_JSON) : error;
  });
}

function toResult(reply: Partial<RestoreReply> | null, mode: string): RestoreResult {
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

function toFailure(error: unknown, fallback: string): IpcFailure {
  if (!(error instanceof WorkerApiError) || error.status !== 429) {
    return failureResult(error, fallback);
  }
  const hasNoText = !error.message || error.message === `HTTP ${error.status}`;
  return {
    ok: false,
    code: error.code === "HTTP_ERROR" ? "RATE_LIMITED" : error.code,
    message: hasNoText ? "Too many attempts. Wait an hour and try again." : error.message,
  };
}
