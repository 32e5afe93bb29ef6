/**
 * Home shows what callers have left, until somebody has played or opened it, or called back. Ilvy's part of a call is in
 * `ai_calls`, with the same `call_sid`.
 */
import { phoneKey } from "../../../domain/phone.ts";
import type { Account, Tx } from "../../core/store/account.ts";
import { canNote } from "../../core/store/wait-until-free.ts";

const TABLES = ["calls", "ai_calls"];

export function stopWaiting(tx: Tx, callSid: string): void {
  for (const table of TABLES) {
    tx.run(`UPDATE ${table} SET is_waiting = 0 WHERE call_sid = ? AND is_waiting = 1`, callSid);
  }
}

/** Call this when somebody reads or hears a call, also if nothing may be written at the moment. */
export function noteOpened(account: Account, callSid: string | null): void {
  const isWaiting = TABLES.some((table) =>
    account.get(`SELECT 1 FROM ${table} WHERE call_sid = ? AND is_waiting = 1`, callSid),
  );
  if (callSid && isWaiting && canNote(account)) account.write((tx) => stopWaiting(tx, callSid));
}

export function noteCalledBack(tx: Tx, number: string | null, at: string): void {
  const key = phoneKey(number);
  if (!key) return;
  const waiting = tx.all<{ call_sid: string; number: string | null }>(
    `SELECT call_sid, from_number AS number FROM calls WHERE is_waiting = 1 AND started_at < ?1
     UNION SELECT call_sid, phone_number FROM ai_calls WHERE is_waiting = 1 AND started_at < ?1`,
    at,
  );
  for (const call of waiting) if (phoneKey(call.number) === key) stopWaiting(tx, call.call_sid);
}
