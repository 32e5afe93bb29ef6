/** A merge adds what is missing. A replace deletes the present rows first. Both run in one transaction. */
import type { RestoreReply } from "../../domain/api/data.ts";
import { restorePayments } from "../billing/cards/restored-payments.ts";
import { updateMergedBilling } from "../billing/merged-backup.ts";
import { storedSettings, storeGuessedCurrency } from "../billing/settings.ts";
import { planAllMessages } from "../calendar/message-jobs.ts";
import { joinRestored } from "../calendar/outside/after-restore.ts";
import { keepKnownDates } from "../calendar/restored-guests.ts";
import { updateDesigns } from "../campaigns/migrate-designs.ts";
import { pauseRestored } from "../campaigns/sending/queue.ts";
import { companySearch } from "../companies/companies.ts";
import { contactSearch } from "../contacts/contacts.ts";
import { readOlderNumbers } from "../contacts/numbers.ts";
import { refreshSearch } from "../core/records/search.ts";
import { refuse } from "../core/refusal.ts";
import type { Tx } from "../core/store/account.ts";
import { foldAgain } from "../core/store/folded.ts";
import { noteNumbersSetBack, noteRestored } from "../core/store/restored.ts";
import type { Value } from "../core/store/sqlite.ts";
import { cascadingLinks, type Tables, tablesWhere } from "../core/store/tables.ts";
import { placeRestoredDeals } from "../deals/deals.ts";
import { planRestoredDocuments } from "../documents/daily-job.ts";
import { restoreHtml } from "../email/backup.ts";
import { refetchSinceBackup } from "../phone/since-backup.ts";
import { backupTranslator } from "../tasks/days.ts";
import { giveUpLostTexts } from "../texts/outcome.ts";
import { deleteNewerRuns, planRestoredWorkflows } from "../workflows/after-restore.ts";
import { waitingTables } from "./backup.ts";
import { type BackupContent, type BackupRow, storeRows } from "./backup-rows.ts";
import { fillSettings } from "./backup-settings.ts";
import { removeDefaults } from "./default-stages.ts";
import { replaceFormerSentences } from "./former-sentences.ts";
import { matchExisting } from "./matching.ts";
import { clearForBackup } from "./reset.ts";

/** Refuses a backup if any of its rows can't be stored, because that row would be lost. */
export function replaceWithBackup(tx: Tx, tables: string[], backup: BackupContent): RestoreReply {
  const hasNumbers = hasIssuedNumbers(tx);
  const tablesInBackup = tables.filter((table) => backup.tables.includes(table));
  const { settled_currency } = storedSettings(tx);
  const restoreKnownDates = keepKnownDates(tx, "replace");
  clearForBackup(tx, tablesInBackup);
  deleteNewerRuns(tx, backup.madeAt);
  // Only these tables can still hold rows that the backup brings, too.
  const added = tablesWhere(tx.tables, ({ backup }) => backup === "added");
  const { reply, days } = storeBackup(tx, tables, backup, added);
  const [damage] = reply.errors;
  if (damage) {
    const what = `${damage.table.replaceAll("_", " ")} (${damage.rows}): ${damage.error}`;
    throw refuse("INVALID_BODY", `This backup is damaged. Nothing was changed. ${what}`);
  }
  days.finish();
  restoreKnownDates(backup.madeAt);
  // The backup may be from before the currency of its amounts was stored.
  if (settled_currency) storeGuessedCurrency(tx, settled_currency);
  noteRestored(tx);
  refetchSinceBackup(tx, backup.madeAt);
  if (!hasNumbers && hasIssuedNumbers(tx)) noteNumbersSetBack(tx);
  finishRestore(tx);
  restorePayments(tx, backup.madeAt);
  const isInUse = (table: string) =>
    tx.get(`SELECT id FROM ${table} WHERE deleted_at IS NULL LIMIT 1`) !== undefined;
  const kept_tables = tables.filter((table) => !tablesInBackup.includes(table) && isInUse(table));
  return { ...reply, kept_tables, ...restoreSettings(tx, backup) };
}

export function mergeBackup(tx: Tx, tables: string[], backup: BackupContent): RestoreReply {
  const hasNumbers = hasIssuedNumbers(tx);
  const hasMail = tx.get("SELECT id FROM email_folders LIMIT 1") !== undefined;
  const isNewComputer = tx.get("SELECT id FROM contacts LIMIT 1") === undefined;
  const restoreDefaults = removeDefaults(tx, backup);
  const restoreKnownDates = keepKnownDates(tx, "merge");
  const { reply, days } = storeBackup(tx, tables, backup, tables);
  restoreDefaults();
  days.finish();
  restoreKnownDates(backup.madeAt);
  joinRestored(tx);
  updateMergedBilling(tx);
  restorePayments(tx, backup.madeAt);
  finishRestore(tx);
  // Only a mailbox that came with the backup fetches old emails again, which must not start anything.
  if (!hasMail || isNewComputer) noteRestored(tx);
  if (isNewComputer) refetchSinceBackup(tx, backup.madeAt);
  if (!hasNumbers && hasIssuedNumbers(tx)) noteNumbersSetBack(tx);
  return { ...reply, kept_tables: [], ...restoreSettings(tx, backup) };
}

const restoreSettings = (tx: Tx, { settings }: BackupContent) =>
  settings && fillSettings(tx, settings) ? { recording_off: true } : {};

/** The account that the backup is from may have issued more numbers since. */
const hasIssuedNumbers = (tx: Tx) =>
  tx.get("SELECT id FROM document_numbers LIMIT 1") !== undefined;

/**
 * `matched` are the tables in which the account may have the same rows under other ids. The caller has to call
 * `days.finish`.
 */
function storeBackup(tx: Tx, tables: string[], backup: BackupContent, matched: string[]) {
  const days = backupTranslator(tx, backup.timezone);
  const match = matchExisting(tx, matched);
  const known = [...tables, ...waitingTables(tx.tables)];
  const reply = storeRows(tx, known, uniqueFirst(tx.tables, backup), (table, row) =>
    isFinished(tx, table, row.id)
      ? null
      : match(table, days.translate(table, restoreHtml(tx, table, row))),
  );
  return { reply, days };
}

/** Returns whether work that waited when the backup was made has been done here since. */
function isFinished(tx: Tx, table: string, id: Value): boolean {
  const waiting = tx.tables[table]?.waiting;
  return (
    waiting !== undefined &&
    tx.get(`SELECT 1 FROM ${table} WHERE id = ? AND NOT (${waiting})`, id) !== undefined
  );
}

/** Puts rows first that are unique by name, such as tags, so that the rows that point to them can be changed. */
function uniqueFirst(tables: Tables, { tables: all, rows }: BackupContent): Iterable<BackupRow> {
  const first = tablesWhere(tables, ({ same }) => same !== undefined);
  const others = all.filter((table) => !first.includes(table));
  return rows([...first, ...others, ...waitingTables(tables)]);
}

/**
 * Updates content that older versions have written, and what depends on the restored rows: search texts, planned
 * messages, and deals without a stage.
 */
function finishRestore(tx: Tx): void {
  dropOrphans(tx);
  readOlderNumbers(tx);
  replaceFormerSentences(tx);
  updateDesigns(tx);
  refreshSearch(tx, contactSearch);
  refreshSearch(tx, companySearch);
  foldAgain(tx);
  giveUpLostTexts(tx);
  pauseRestored(tx);
  planAllMessages(tx);
  planRestoredDocuments(tx);
  planRestoredWorkflows(tx);
  const dealsWithoutStage = tx.all<{ id: string }>(
    `SELECT id FROM deals WHERE deleted_at IS NULL
     AND stage_id NOT IN (SELECT id FROM deal_stages WHERE deleted_at IS NULL)`,
  );
  placeRestoredDeals(
    tx,
    dealsWithoutStage.map((deal) => deal.id),
  );
}

/** A backup that was made while a tag was deleted lacks the tag, but has some of its links. */
function dropOrphans(tx: Tx): void {
  for (const parent of ["tags", "custom_fields"]) {
    for (const { table, column } of cascadingLinks(tx.tables, parent)) {
      tx.run(`DELETE FROM ${table} WHERE ${column} NOT IN (SELECT id FROM ${parent})`);
    }
  }
}
