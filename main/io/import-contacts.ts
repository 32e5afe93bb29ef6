/**
 * The contacts of a file on their way to the account service: checked by a dry run, then sent in batches of which each
 * is stored whole or not at all.
 */
import { randomUUID } from "node:crypto";
import { setTimeout as pause } from "node:timers/promises";
import type { ImportResult } from "../../bridge/contract/data.ts";
import type {
  ImportContactsBody,
  ImportContactsReply,
  PreviewContactsReply,
} from "../../domain/api/data.ts";
import type { ImportMapping } from "../../domain/import/targets.ts";
import { cloudDb } from "../account/cloud-db.ts";
import { WorkerApiError, workerApi } from "../account/worker-api.ts";
import type { ContactBatch } from "./import-file.ts";
import type { FileSource } from "./table-file.ts";
import { inThread } from "./thread.ts";

const IMPORT_BATCH_ROWS = 2_000;
const PREVIEW_CHUNK_ROWS = 10_000;
const IMPORT_NAME_MAX_LENGTH = 50;
const MOST_EXTRA_TAGS = 10;

export async function dryRun(
  source: FileSource,
  sheet: number,
  mapping: ImportMapping,
): Promise<ImportResult> {
  const file = await inThread("contactBatches", source, sheet, mapping, PREVIEW_CHUNK_ROWS);
  const totals = { create: 0, update: 0, skip: 0, named_by_phone: 0 };
  const preview = { new_companies: 0, repeats_in_file: 0, bad_emails: 0 };
  for (const batch of file.batches) {
    const reply = await post<PreviewContactsReply>("/import/contacts/preview", batch, {});
    addUp(totals, reply);
    addUp(preview, reply);
  }
  return {
    created: totals.create,
    updated: totals.update,
    skipped: file.skipped + totals.skip,
    errors: [],
    namedByPhone: totals.named_by_phone,
    preview,
    ...warnings(await goneCustomFields(file.customFields)),
  };
}

export interface ImportChoices {
  label: string | null;
  extraTags: string[];
  status: string | null;
}

export async function importContacts(
  source: FileSource,
  sheet: number,
  mapping: ImportMapping,
  choices: ImportChoices,
): Promise<ImportResult> {
  const { batches, skipped } = await inThread(
    "contactBatches",
    source,
    sheet,
    mapping,
    IMPORT_BATCH_ROWS,
  );
  const chosen = {
    custom_name: choices.label?.trim().slice(0, IMPORT_NAME_MAX_LENGTH) || localMinute(new Date()),
    extra_tags: choices.extraTags.slice(0, MOST_EXTRA_TAGS),
    ...(choices.status ? { status: choices.status } : {}),
  };
  const totals = {
    created: 0,
    updated: 0,
    skipped: 0,
    failed: 0,
    named_by_phone: 0,
    bad_emails: 0,
  };
  const goneFields = new Set<string>();
  const errors: string[] = [];

  for (const [i, batch] of batches.entries()) {
    const before = {
      handled: totals.created + totals.updated,
      skipped: totals.skipped,
      failed: totals.failed,
    };
    const last = i === batches.length - 1;
    const fields = { ...chosen, batch: last ? { last, before } : { last } };
    try {
      const reply = await postSurely(batch, fields);
      addUp(totals, reply);
      for (const key of reply.custom_field_warnings ?? []) goneFields.add(key);
      if (reply.partial_failure) errors.push(reply.partial_failure);
    } catch (error) {
      if (i === 0) throw error;
      errors.push(stopped(batches, i, error as Error));
      break;
    }
  }
  if (totals.bad_emails > 0) errors.push(badEmails(totals.bad_emails));
  return {
    created: totals.created,
    updated: totals.updated,
    skipped: skipped + totals.skipped + totals.failed,
    errors,
    ...(batches.length > 0 ? { namedByPhone: totals.named_by_phone } : {}),
    ...warnings([...goneFields]),
  };
}

const PAUSES = [500, 1_000, 2_000, 4_000, 8_000];

/** Asks again when no reply came. The service knows the request by its id and does it once. */
async function postSurely(
  batch: ContactBatch,
  fields: Omit<ImportContactsBody, "rows" | "seen" | "request_id">,
): Promise<ImportContactsReply> {
  const request_id = randomUUID();
  for (let tries = 0; ; tries++) {
    try {
      return await post("/import/contacts", batch, { ...fields, request_id });
    } catch (error) {
      if (!(error instanceof WorkerApiError) || error.code !== "NETWORK") throw error;
      const wait = PAUSES[tries];
      if (wait === undefined) throw new Error(unanswered(batch, error));
      await pause(wait);
    }
  }
}

/** The rows are JSON already and go out as they are. */
function post<Reply>(path: string, { rows, seen }: ContactBatch, fields: object): Promise<Reply> {
  const head = JSON.stringify({ ...fields, seen }).slice(0, -1);
  const comma = head === "{" ? "" : ",";
  const body = new Blob([`${head}${comma}"rows":`, rows as Uint8Array<ArrayBuffer>, "}"]);
  return workerApi<Reply>(path, { method: "POST", body });
}

function addUp(totals: Record<string, number>, reply: object): void {
  const counts = reply as Record<string, number | undefined>;
  for (const key of Object.keys(totals)) totals[key] = (totals[key] ?? 0) + (counts[key] ?? 0);
}

async function goneCustomFields(used: string[]): Promise<string[]> {
  if (used.length === 0) return [];
  const fields = await cloudDb.select<{ field_key: string }>("custom_fields", {
    columns: "field_key",
    where: { entity_type: "contact" },
  });
  const known = new Set(fields.map((field) => field.field_key));
  return used.filter((key) => !known.has(key));
}

function warnings(keys: string[]): Pick<ImportResult, "customFieldWarnings"> {
  return keys.length > 0 ? { customFieldWarnings: keys } : {};
}

/** As the review screen shows it: YYYY-MM-DD HH:MM. */
function localMinute(time: Date): string {
  const local = new Date(time.getTime() - time.getTimezoneOffset() * 60_000);
  return local.toISOString().slice(0, 16).replace("T", " ");
}

function stopped(batches: ContactBatch[], at: number, error: Error): string {
  const rows = (of: ContactBatch[]) => count(of.reduce((sum, { size }) => sum + size, 0));
  return `The import stopped after ${rows(batches.slice(0, at))} of ${rows(batches)} rows: ${error.message} Import the same file again to add the rest; nobody is added twice.`;
}

function unanswered({ size }: ContactBatch, { message }: Error): string {
  return `The account service did not answer (${message}). It may have stored ${count(size)} rows all the same.`;
}

function badEmails(n: number): string {
  return n === 1
    ? "1 email wasn't a valid address, so that contact was imported without one."
    : `${n} emails weren't valid addresses, so those contacts were imported without one.`;
}

function count(n: number): string {
  return n.toLocaleString("en");
}
