/** Warns before an import is undone whose records have notes, tasks and the like by now. */
import { sentenceFor } from "../core/records/deletion-warnings.ts";
import { addedByBatch, wasAddedBy } from "../core/records/undo.ts";
import type { Account } from "../core/store/account.ts";
import { mapWithPauses } from "../core/store/chunks.ts";

/** Where people's work on a record is stored, with the column that holds the record's id. */
const WORK = {
  contacts: {
    notes: "contact_id",
    tasks: "contact_id",
    record_files: "entity_id",
    deals: "contact_id",
    invoices: "contact_id",
  },
  deals: { notes: "deal_id", tasks: "deal_id", record_files: "entity_id" },
};

export async function warningsBeforeUndo(account: Account, batchId: string): Promise<string[]> {
  const count = async (table: keyof typeof WORK) => {
    const conditions = Object.entries(WORK[table]).map(
      ([part, column]) =>
        `EXISTS (SELECT 1 FROM ${part} w WHERE w.${column} = t.id AND w.deleted_at IS NULL)`,
    );
    const sql = `SELECT count(*) AS n FROM ${table} t WHERE deleted_at IS NULL
      AND id IN (SELECT value FROM json_each(?)) AND (${conditions.join(" OR ")})`;
    const counts = await mapWithPauses(
      addedByBatch(account, batchId, table),
      (ids) => account.get<{ n: number }>(sql, JSON.stringify(ids))?.n ?? 0,
    );
    return counts.reduce((sum, n) => sum + n, 0);
  };
  const [contacts, deals] = [await count("contacts"), await count("deals")];
  const ofContacts =
    "notes, tasks, files, deals or invoices by now. Deals and invoices stay without their contact, the rest is deleted, too.";
  const ofDeals = "notes, tasks or files by now, which are deleted, too.";
  return [
    sentenceFor(contacts, [`1 contact has ${ofContacts}`, `# contacts have ${ofContacts}`]),
    sentenceFor(deals, [`1 deal has ${ofDeals}`, `# deals have ${ofDeals}`]),
    ...endingWorkflows(account, batchId),
  ].filter((warning) => warning !== undefined);
}

/** Names the workflows that were started for tagged contacts, and still wait, such as for the date of a renewal. */
function endingWorkflows(account: Account, batchId: string) {
  const workflows = account.all<{ name: string; waiting: number }>(
    `SELECT w.name, count(*) AS waiting FROM workflow_runs r JOIN workflows w ON w.id = r.workflow_id
     WHERE r.status = 'paused' AND ${wasAddedBy("r.id")} AND w.deleted_at IS NULL
     GROUP BY w.id ORDER BY w.name`,
    batchId,
  );
  return workflows.map(({ name, waiting }) => {
    const ends = `The workflow “${name}” ends for`;
    return sentenceFor(waiting, [
      `${ends} 1 contact who waits in it.`,
      `${ends} # contacts who wait in it.`,
    ]);
  });
}
