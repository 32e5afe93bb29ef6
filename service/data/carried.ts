/**
 * Settings of the user that go along with a backup. They stand beside its tables, as the time zone does: an older version
 * refuses a table that it doesn't know.
 */
import { z } from "zod";
import { type Tx, update } from "../ground/store/account.ts";
import type { Db } from "../ground/store/sqlite.ts";
import { answerAnew } from "../phone/answering/renewal.ts";

const flag = z.int().min(0).max(1).nullable();
const line = z.string().max(100).nullable();

export const carried = z.object({
  sms_optout_append_enabled: flag,
  sms_optout_append_mode: z.enum(["first", "every"]),
  sms_optout_disclosure_text: line,
  mobile_fallback_number: line,
  call_forwarding_enabled: flag,
  call_recording_enabled: flag,
  /** By which papers and guests' pages name the shop that has told no other. Older backups lack it. */
  company_name: z.string().max(200).nullish(),
});
type Carried = z.output<typeof carried>;

export const carriedSettings = (db: Pick<Db, "all">): Carried | undefined =>
  db.all<Carried>(`SELECT ${Object.keys(carried.shape).join(", ")} FROM users`)[0];

/** The account's own stay. Answers whether calls were recorded, which takes a new consent. */
export function takeSettings(tx: Tx, brought: Carried): boolean {
  const own = carriedSettings(tx);
  const { mobile_fallback_number, call_forwarding_enabled } = brought;
  const { company_name } = brought;
  if (!own?.company_name && company_name) update(tx, "users", tx.userId, { company_name });
  const { sms_optout_append_enabled, sms_optout_append_mode, sms_optout_disclosure_text } = brought;
  if (!own?.sms_optout_append_enabled && !own?.sms_optout_disclosure_text) {
    const line = { sms_optout_append_enabled, sms_optout_append_mode, sms_optout_disclosure_text };
    update(tx, "users", tx.userId, line);
  }
  if (!own?.mobile_fallback_number) {
    update(tx, "users", tx.userId, { mobile_fallback_number, call_forwarding_enabled });
    answerAnew(tx);
  }
  return brought.call_recording_enabled === 1 && own?.call_recording_enabled !== 1;
}
