/** Deletes the records of an account, and keeps its settings. */
import { insert, type Tx } from "../core/store/account.ts";
import { tablesWhere } from "../core/store/tables.ts";

export function resetRecords(tx: Tx): void {
  keepOptedOutNumbers(tx);
  for (const table of tablesWhere(tx.tables, ({ reset }) => reset === "emptied")) {
    tx.run(`DELETE FROM ${table}`);
  }
  // Texts and calls from before the reset aren't fetched again.
  tx.run("UPDATE twilio_lines SET created_at = ?", tx.now);
  tx.run("UPDATE twilio_functions SET created_at = ?", tx.now);
}

/** Empties the tables that the backup brings, and those that are derived from records. */
export function clearForBackup(tx: Tx, tablesInBackup: string[]): void {
  for (const [table, { backup, reset }] of Object.entries(tx.tables)) {
    const isCleared =
      backup === "none"
        ? reset === "emptied"
        : backup === "replaced" && tablesInBackup.includes(table);
    if (isCleared) tx.run(`DELETE FROM ${table}`);
  }
}

/**
 * Opt-outs are linked to contacts, which are about to be deleted. The number is stored, so that the opt-out counts
 * again when the contact is added again.
 */
function keepOptedOutNumbers(tx: Tx): void {
  const optedOut = tx.all<{ phone: string }>(
    `SELECT phone FROM (
       SELECT c.phone FROM campaign_unsubscribes u JOIN contacts c ON c.id = u.contact_id
         WHERE u.channel = 'sms' AND u.deleted_at IS NULL
       UNION SELECT c.phone_secondary FROM campaign_unsubscribes u JOIN contacts c ON c.id = u.contact_id
         WHERE u.channel = 'sms' AND u.deleted_at IS NULL)
     WHERE phone IS NOT NULL
       AND phone NOT IN (SELECT phone_number FROM comm_optout_contacts WHERE deleted_at IS NULL)`,
  );
  for (const { phone } of optedOut) insert(tx, "comm_optout_contacts", { phone_number: phone });
}
