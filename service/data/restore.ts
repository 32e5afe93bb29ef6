/**
 * Puts a backup into the account, all within one transaction. A merge adds what is missing; a replace first takes out
 * what is there, table by table.
 */
import type { RestoreReply } from "../../domain/api/data.ts";
import { recallPayments } from "../billing/cards/recalled.ts";
import { settleBilling } from "../billing/merged-backup.ts";
import { settleCurrency, storedSettings } from "../billing/settings.ts";
import { planAllMessages } from "../calendar/message-jobs.ts";
import { joinRestored } from "../calendar/outside/after-restore.ts";
import { pauseRestored } from "../campaigns/sending/queue.ts";
import { companySearch } from "../companies/companies.ts";
import { contactSearch } from "../contacts/contacts.ts";
import { readOlderNumbers } from "../contacts/numbers.ts";
import { placeRestoredDeals } from "../deals/deals.ts";
import { planRestoredDocuments } from "../documents/days.ts";
import { withFormat } from "../email/backup.ts";
import { refreshSearch } from "../ground/records/search.ts";
import { refuse } from "../ground/refusal.ts";
import type { Tx } from "../ground/store/account.ts";
import { foldAnew } from "../ground/store/folded.ts";
import { noteNumbersSetBack, noteRestored } from "../ground/store/restored.ts";
import { partsOf, type Tables, tablesWhere } from "../ground/store/tables.ts";
import { backupTranslator } from "../tasks/days.ts";
import { giveUpLostTexts } from "../texts/outcome.ts";
import { keepOlderRuns, settleRestored } from "../workflows/workflows.ts";
import { type BackupContent, type BackupRow, storeRows } from "./backup-rows.ts";
import { takeSettings } from "./carried.ts";
import { replaceFormerSentences } from "./former-sentences.ts";
import { giveWayTo } from "./giving-way.ts";
import { matching } from "./matching.ts";
import { clearForBackup } from "./reset.ts";

/** Refuses a backup of which any row can't be stored: nothing may be lost in the exchange. */
export function replaceWithBackup(tx: Tx, tables: string[], backup: BackupContent): RestoreReply {
  const hasNumbers = givesNumbers(tx);
  const held = tables.filter((table) => backup.tables.includes(table));
  const { settled_currency } = storedSettings(tx);
  clearForBackup(tx, held);
  // The others have been emptied. Of these the account may have got more since.
  const added = tablesWhere(tx.tables, ({ backup }) => backup === "added");
  const { reply, days } = storeBackup(tx, tables, backup, added);
  const [damage] = reply.errors;
  if (damage) {
    const what = `${damage.table.replaceAll("_", " ")} (${damage.rows}): ${damage.error}`;
    throw refuse("INVALID_BODY", `This backup is damaged. Nothing was changed. ${what}`);
  }
  days.finish();
  // The backup may be older than the day on which the currency of its amounts was settled.
  if (settled_currency) settleCurrency(tx, settled_currency);
  noteRestored(tx);
  fetchSince(tx, backup.madeAt);
  if (!hasNumbers && givesNumbers(tx)) noteNumbersSetBack(tx);
  settle(tx);
  recallPayments(tx, backup.madeAt);
  keepOlderRuns(tx, backup.madeAt);
  const isInUse = (table: string) =>
    tx.get(`SELECT id FROM ${table} WHERE deleted_at IS NULL LIMIT 1`) !== undefined;
  const kept_tables = tables.filter((table) => !held.includes(table) && isInUse(table));
  return { ...reply, kept_tables, ...takeCarried(tx, backup) };
}

/** The texts, calls and talks since the backup was made went with the records that it replaced. They are fetched again. */
function fetchSince(tx: Tx, madeAt = ""): void {
  for (const table of ["twilio_lines", "twilio_functions", "agent_accounts"]) {
    tx.run(`UPDATE ${table} SET asked_at = ? WHERE asked_at > ?`, madeAt || null, madeAt);
  }
}

export function mergeBackup(tx: Tx, tables: string[], backup: BackupContent): RestoreReply {
  const hasNumbers = givesNumbers(tx);
  const hasMail = tx.get("SELECT id FROM email_folders LIMIT 1") !== undefined;
  const takeBack = giveWayTo(tx, backup);
  const { reply, days } = storeBackup(tx, tables, backup, tables);
  takeBack();
  days.finish();
  joinRestored(tx);
  settleBilling(tx);
  recallPayments(tx, backup.madeAt);
  settle(tx);
  // What is there stays known. Only a mailbox that came along brings what it has got since.
  if (!hasMail) noteRestored(tx);
  if (!hasNumbers && givesNumbers(tx)) noteNumbersSetBack(tx);
  return { ...reply, kept_tables: [], ...takeCarried(tx, backup) };
}

const takeCarried = (tx: Tx, { settings }: BackupContent) =>
  settings && takeSettings(tx, settings) ? { recording_off: true } : {};

/** Another account's go on there, perhaps. Those that are given out here stay known. */
const givesNumbers = (tx: Tx) => tx.get("SELECT id FROM document_numbers LIMIT 1") !== undefined;

/** Only rows of the tables `matched` may be here already under other ids. The days are still to be settled. */
function storeBackup(tx: Tx, tables: string[], backup: BackupContent, matched: string[]) {
  const days = backupTranslator(tx, backup.timezone);
  const match = matching(tx, matched);
  const reply = storeRows(tx, tables, onceFirst(tx.tables, backup), (table, row) =>
    match(table, days.translate(table, withFormat(tx, table, row))),
  );
  return { reply, days };
}

/** What an account has once by name comes first, so that what points to it can follow. */
function onceFirst(tables: Tables, { tables: held, rows }: BackupContent): Iterable<BackupRow> {
  const first = tablesWhere(tables, ({ same }) => same !== undefined);
  return rows([...first, ...held.filter((table) => !first.includes(table))]);
}

/** What the rows don't bring by themselves: codes of problems, search texts, what was to be sent later, and a place for every deal. */
function settle(tx: Tx): void {
  dropOrphans(tx);
  readOlderNumbers(tx);
  replaceFormerSentences(tx);
  refreshSearch(tx, contactSearch);
  refreshSearch(tx, companySearch);
  foldAnew(tx);
  giveUpLostTexts(tx);
  pauseRestored(tx);
  planAllMessages(tx);
  planRestoredDocuments(tx);
  settleRestored(tx);
  const homeless = tx.all<{ id: string }>(
    `SELECT id FROM deals WHERE deleted_at IS NULL
     AND stage_id NOT IN (SELECT id FROM deal_stages WHERE deleted_at IS NULL)`,
  );
  placeRestoredDeals(
    tx,
    homeless.map((deal) => deal.id),
  );
}

/** A backup that was made while a tag was taken from thousands lacks the tag, but not all of its links. */
function dropOrphans(tx: Tx): void {
  for (const thing of ["tags", "custom_fields"]) {
    for (const { table, column } of partsOf(tx.tables, thing)) {
      tx.run(`DELETE FROM ${table} WHERE ${column} NOT IN (SELECT id FROM ${thing})`);
    }
  }
}
