/** User settings that a backup holds beside its tables, because older versions refuse tables that they don't know. */
import { z } from "zod";
import { type Tx, update } from "../core/store/account.ts";
import type { Db } from "../core/store/sqlite.ts";
import { updateAnsweringSoon } from "../phone/answering/scheduling.ts";

const flag = z.int().min(0).max(1).nullable();
const line = z.string().max(100).nullable();

export const backupSettings = z.object({
  sms_optout_append_enabled: flag,
  sms_optout_append_mode: z.enum(["first", "every"]),
  sms_optout_disclosure_text: line,
  mobile_fallback_number: line,
  call_forwarding_enabled: flag,
  call_recording_enabled: flag,
  /** Documents and public pages show this name unless the user has set another one for them. Older backups lack it. */
  company_name: z.string().max(200).nullish(),
});
type BackupSettings = z.output<typeof backupSettings>;

export const readSettings = (db: Pick<Db, "all">): BackupSettings | undefined =>
  db.all<BackupSettings>(`SELECT ${Object.keys(backupSettings.shape).join(", ")} FROM users`)[0];

/**
 * Fills in the settings that the account doesn't have yet. Returns whether calls were recorded, which needs a new
 * consent.
 */
export function fillSettings(tx: Tx, fromBackup: BackupSettings): boolean {
  const present = readSettings(tx);
  const { mobile_fallback_number, call_forwarding_enabled } = fromBackup;
  const { company_name } = fromBackup;
  if (!present?.company_name && company_name) update(tx, "users", tx.userId, { company_name });
  const { sms_optout_append_enabled, sms_optout_append_mode, sms_optout_disclosure_text } =
    fromBackup;
  if (!present?.sms_optout_append_enabled && !present?.sms_optout_disclosure_text) {
    const line = { sms_optout_append_enabled, sms_optout_append_mode, sms_optout_disclosure_text };
    update(tx, "users", tx.userId, line);
  }
  if (!present?.mobile_fallback_number) {
    update(tx, "users", tx.userId, { mobile_fallback_number, call_forwarding_enabled });
    updateAnsweringSoon(tx);
  }
  return fromBackup.call_recording_enabled === 1 && present?.call_recording_enabled !== 1;
}
