/**
 * After a backup was restored, its numbers also get the texts and calls that have come since. Customers go on writing and
 * calling while the old computer is broken and the new one isn't set up yet.
 */
import type { Tx } from "../core/store/account.ts";
import { restoredAt } from "../core/store/restored.ts";

/**
 * Returns the last text to the number that the backup has. Returns undefined if the number didn't come with a backup,
 * because another program has taken its texts until now.
 */
export function lastTextInBackup(tx: Tx, phoneNumber: string): string | undefined {
  if (!restoredAt(tx)) return undefined;
  const number = tx.get<{ at: string }>(
    `SELECT coalesce(
       (SELECT max(sent_at) FROM sms_messages WHERE to_number = ?1 AND direction = 'inbound'), created_at) AS at
     FROM twilio_numbers WHERE phone_number = ?1 AND deleted_at IS NULL`,
    phoneNumber,
  );
  return number?.at;
}

/** The same for the calls of all numbers. */
export function lastCallInBackup(tx: Tx): string | undefined {
  const call = tx.get<{ at: string | null }>(
    `SELECT max(started_at) AS at FROM calls WHERE direction = 'inbound'
       AND EXISTS (SELECT 1 FROM twilio_lines WHERE created_at < ?)`,
    restoredAt(tx) ?? "",
  );
  return call?.at ?? undefined;
}

/** Call this after the restore, because the numbers may be connected here already. */
export function refetchSinceBackup(tx: Tx, madeAt = ""): void {
  for (const table of ["twilio_lines", "twilio_functions", "agent_accounts"]) {
    tx.run(`UPDATE ${table} SET asked_at = ? WHERE asked_at > ?`, madeAt || null, madeAt);
  }
  for (const { phone_number } of tx.all<{ phone_number: string }>(
    "SELECT phone_number FROM twilio_lines",
  )) {
    tx.run(
      "UPDATE twilio_lines SET created_at = min(created_at, ?) WHERE phone_number = ?",
      lastTextInBackup(tx, phone_number) ?? tx.now,
      phone_number,
    );
  }
  tx.run(
    "UPDATE twilio_functions SET created_at = min(created_at, ?)",
    lastCallInBackup(tx) ?? tx.now,
  );
}
