/** Empties an account of its records and leaves how it is set up. */
import { insert, type Tx } from "../ground/store/account.ts";
import { tablesWhere } from "../ground/store/tables.ts";

export function resetRecords(tx: Tx): void {
  keepStoppedNumbers(tx);
  for (const table of tablesWhere(tx.tables, ({ reset }) => reset === "emptied")) {
    tx.run(`DELETE FROM ${table}`);
  }
  // Whatever came to a number before is asked for no more, as if the number had just been brought in.
  tx.run("UPDATE twilio_lines SET created_at = ?", tx.now);
  tx.run("UPDATE twilio_functions SET created_at = ?", tx.now);
}

/** Makes room for the tables that a backup brings. What was derived from the records goes as well. */
export function clearForBackup(tx: Tx, brought: string[]): void {
  for (const [table, { backup, reset }] of Object.entries(tx.tables)) {
    const leaves =
      backup === "none" ? reset === "emptied" : backup === "replaced" && brought.includes(table);
    if (leaves) tx.run(`DELETE FROM ${table}`);
  }
}

/** An opt-out names its contact, who is about to go: the number has to speak for them when they are added again. */
function keepStoppedNumbers(tx: Tx): void {
  const stopped = tx.all<{ phone: string }>(
    `SELECT phone FROM (
       SELECT c.phone FROM campaign_unsubscribes u JOIN contacts c ON c.id = u.contact_id
         WHERE u.channel = 'sms' AND u.deleted_at IS NULL
       UNION SELECT c.phone_secondary FROM campaign_unsubscribes u JOIN contacts c ON c.id = u.contact_id
         WHERE u.channel = 'sms' AND u.deleted_at IS NULL)
     WHERE phone IS NOT NULL
       AND phone NOT IN (SELECT phone_number FROM comm_optout_contacts WHERE deleted_at IS NULL)`,
  );
  for (const { phone } of stopped) insert(tx, "comm_optout_contacts", { phone_number: phone });
}
