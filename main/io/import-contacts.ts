/**
 * `dryRun` only checks the contacts. `importContacts` sends them in batches, each of which is stored in one
 * transaction.
 */
import { randomUUID } from "node:crypto";
import type { ImportResult } from "../../bridge/contract/import.ts";
import type { UserReply } from "../../domain/api/identity.ts";
import type {
  ImportContactsReply,
  PreviewContactsReply,
  Renamed,
} from "../../domain/api/import.ts";
import { IMPORT_NAME_MAX_LENGTH, MAX_EXTRA_TAGS } from "../../domain/import/contacts.ts";
import type { ImportMapping } from "../../domain/import/targets.ts";
import { writesDayFirst } from "../../domain/typed.ts";
import { longWork } from "../account/long-work.ts";
import { OUTDATED } from "../account/request.ts";
import { type WorkerApiError, workerApi } from "../account/worker-api.ts";
import { exportedFields } from "./export-csv.ts";
import type { ContactBatch, LocalFormat } from "./import-file.ts";
import { postRows, storeRows } from "./post-rows.ts";
import type { FileSource } from "./table-file.ts";
import { runInThread } from "./thread.ts";

const IMPORT_BATCH_ROWS = 2_000;
/** Chunks are small, because other users can't save anything while the service works on one. */
const PREVIEW_CHUNK_ROWS = 500;

/** The number of the last check. An older check stops, because nobody needs its result any more. */
let lastCheck = 0;

export async function dryRun(
  source: FileSource,
  sheet: number,
  mapping: ImportMapping,
): Promise<ImportResult> {
  const ownCheck = ++lastCheck;
  const file = await runInThread(
    "contactBatches",
    source,
    sheet,
    mapping,
    PREVIEW_CHUNK_ROWS,
    await readLocalFormat(),
  );
  const totals = { create: 0, update: 0, skip: 0, named_by_phone: 0 };
  const preview = { new_companies: 0, repeats_in_file: 0, bad_emails: 0 };
  const renamed: Renamed[] = [];
  for (const { rows, seenCompanies } of file.batches) {
    if (ownCheck !== lastCheck)
      throw new Error("The check was given up for what was begun after it.");
    const path = "/import/contacts/preview";
    const fields = { seen_companies: seenCompanies };
    const reply = await postRows<PreviewContactsReply>(path, rows, fields);
    addUp(totals, reply);
    addUp(preview, reply);
    renamed.push(...reply.renamed);
  }
  return {
    created: totals.create,
    updated: totals.update,
    skipped: file.skipped + totals.skip,
    errors: [],
    namedByPhone: totals.named_by_phone,
    preview: renamed.length > 0 ? { ...preview, renamed } : preview,
    ...warnings(await findMissingFields(file.customFields)),
  };
}

/** How people write in the account's country. */
export async function readLocalFormat(): Promise<LocalFormat> {
  const { user } = await workerApi<UserReply>("/me");
  return { country: user.country, isDayFirst: writesDayFirst(user.country) };
}

export interface ImportChoices {
  fileName: string;
  label: string | null;
  extraTags: string[];
  status: string | null;
  /** Whether the addresses in the file are those of the companies, too. */
  hasCompanyAddresses: boolean;
}

export function importContacts(
  source: FileSource,
  sheet: number,
  mapping: ImportMapping,
  choices: ImportChoices,
): Promise<ImportResult> {
  const run = () => storeContacts(source, sheet, mapping, choices);
  return longWork(`importing ${choices.fileName}`, run);
}

async function storeContacts(
  source: FileSource,
  sheet: number,
  mapping: ImportMapping,
  choices: ImportChoices,
): Promise<ImportResult> {
  lastCheck++;
  const { batches, skipped, dayFirst } = await runInThread(
    "contactBatches",
    source,
    sheet,
    mapping,
    IMPORT_BATCH_ROWS,
    await readLocalFormat(),
  );
  const batchId = randomUUID();
  const choiceFields = {
    batch_id: batchId,
    custom_name: choices.label?.trim().slice(0, IMPORT_NAME_MAX_LENGTH) || localMinute(new Date()),
    extra_tags: choices.extraTags.slice(0, MAX_EXTRA_TAGS),
    day_first: dayFirst,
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
  const missingFields = new Set<string>();
  const errors: string[] = [];
  let isIncomplete: true | undefined;

  for (const [i, batch] of batches.entries()) {
    const before = {
      handled: totals.created + totals.updated,
      skipped: totals.skipped,
      failed: totals.failed,
    };
    const last = i === batches.length - 1;
    const located = choices.hasCompanyAddresses ? batch.companiesWithAddress : [];
    const fields = {
      ...choiceFields,
      batch: last ? { last, before } : { last },
      ...(i === 0 ? { is_first: true } : {}),
    };
    try {
      const { reply, lacksAddresses } = await storeBatch(batch, fields, located);
      if (lacksAddresses && !errors.includes(NO_ADDRESSES)) errors.push(NO_ADDRESSES);
      addUp(totals, reply);
      for (const key of reply.custom_field_warnings ?? []) missingFields.add(key);
      const { partial_failure: notice } = reply;
      if (notice && !errors.includes(notice)) errors.push(notice);
    } catch (error) {
      if (i === 0) throw error;
      errors.push(stoppedMessage(batches, i, error as Error));
      isIncomplete = true;
      break;
    }
  }
  if (totals.bad_emails > 0) errors.push(badEmailsMessage(totals.bad_emails));
  return {
    created: totals.created,
    updated: totals.updated,
    skipped: skipped + totals.skipped + totals.failed,
    errors,
    batchId,
    ...(isIncomplete ? { isIncomplete } : {}),
    ...(batches.length > 0 ? { namedByPhone: totals.named_by_phone } : {}),
    ...warnings([...missingFields]),
  };
}

/** An older service refuses `companies_with_address`, so it gets the people without this field. */
async function storeBatch(
  { rows }: ContactBatch,
  fields: object,
  companies_with_address: string[],
) {
  const store = (more: object) =>
    storeRows<ImportContactsReply>("/import/contacts", rows, { ...fields, ...more });
  if (companies_with_address.length === 0) return { reply: await store({}) };
  try {
    return { reply: await store({ companies_with_address }) };
  } catch (error) {
    const { body } = error as Partial<WorkerApiError>;
    if (Object(body).field !== "companies_with_address") throw error;
    return { reply: await store({}), lacksAddresses: true };
  }
}

const NO_ADDRESSES = `The companies got no addresses. ${OUTDATED} Afterwards, import the same file again.`;

function addUp(totals: Record<string, number>, reply: object): void {
  const counts = reply as Record<string, number | undefined>;
  for (const key of Object.keys(totals)) totals[key] = (totals[key] ?? 0) + (counts[key] ?? 0);
}

async function findMissingFields(used: string[]): Promise<string[]> {
  if (used.length === 0) return [];
  const existing = new Set((await exportedFields("contact")).map(({ field_key }) => field_key));
  return used.filter((key) => !existing.has(key));
}

function warnings(keys: string[]): Pick<ImportResult, "customFieldWarnings"> {
  return keys.length > 0 ? { customFieldWarnings: keys } : {};
}

/** YYYY-MM-DD HH:MM, as on the review screen. */
function localMinute(time: Date): string {
  const local = new Date(time.getTime() - time.getTimezoneOffset() * 60_000);
  return local.toISOString().slice(0, 16).replace("T", " ");
}

function stoppedMessage(batches: ContactBatch[], failedIndex: number, error: Error): string {
  const rows = (some: ContactBatch[]) => count(some.reduce((sum, { size }) => sum + size, 0));
  return `The import stopped after ${rows(batches.slice(0, failedIndex))} of ${rows(batches)} rows: ${error.message} Import the same file again to add the rest; nobody is added twice.`;
}

function badEmailsMessage(n: number): string {
  return n === 1
    ? "1 email wasn't a valid address, so that contact was imported without one."
    : `${n} emails weren't valid addresses, so those contacts were imported without one.`;
}

function count(n: number): string {
  return n.toLocaleString("en");
}
