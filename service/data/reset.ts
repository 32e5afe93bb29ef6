/** Empties an account of its records and leaves how it is set up. */
import { insert, type Tx } from "../store/account.ts";

/** Who asked not to be written to stays on these lists, also when a backup from before is put back. */
export const DO_NOT_CONTACT = ["campaign_unsubscribes", "comm_optout_contacts"];

const KEPT = [
  ...DO_NOT_CONTACT,
  "settings",
  "pipelines",
  "deal_stages",
  "contact_statuses",
  "saved_views",
  "custom_fields",
  "email_accounts",
  "email_send_as",
  "twilio_numbers",
];

export function resetRecords(tx: Tx, tables: string[]): void {
  keepStoppedNumbers(tx);
  for (const table of tables) {
    if (!KEPT.includes(table)) tx.run(`DELETE FROM ${table}`);
  }
  forgetEvents(tx);
}

/** Stored events carry copies of the records. */
export function forgetEvents(tx: Tx): void {
  tx.run("DELETE FROM events");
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
