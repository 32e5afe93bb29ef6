/**
 * Home shows what callers have left, until somebody has played or opened it, or called back. Ilvy's part of a call is in
 * `ai_calls`, with the same `call_sid`.
 */
import { formatPhone, phoneKey } from "../../../domain/phone.ts";
import { contactName } from "../../../domain/rows/sql.ts";
import { type Account, type Tx, update } from "../../core/store/account.ts";
import { canNote } from "../../core/store/wait-until-free.ts";
import { createOwnerTask } from "../../tasks/owner-tasks.ts";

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

interface Party {
  number: string | null;
  contact_id: string | null;
}

/** The user may call the contact's other number. */
export function noteCalledBack(tx: Tx, called: Party, at: string): void {
  const key = phoneKey(called.number);
  const waiting = tx.all<Party & { call_sid: string }>(
    `SELECT call_sid, from_number AS number, contact_id FROM calls WHERE is_waiting = 1 AND started_at < ?1
     UNION SELECT call_sid, phone_number, contact_id FROM ai_calls WHERE is_waiting = 1 AND started_at < ?1`,
    at,
  );
  for (const { call_sid, number, contact_id } of waiting) {
    const isSameContact = contact_id !== null && contact_id === called.contact_id;
    if (isSameContact || (key && phoneKey(number) === key)) stopWaiting(tx, call_sid);
  }
}

/** Creates a task, because a message that can't be played would wait on Home forever. */
export function reportLostMessage(tx: Tx, id: string): void {
  const call = tx.get<Party & { call_sid: string; name: string }>(
    `SELECT c.call_sid, c.contact_id, c.from_number AS number, ${contactName("p")} AS name
     FROM calls c LEFT JOIN contacts p ON p.id = c.contact_id AND p.deleted_at IS NULL
     WHERE c.id = ? AND c.is_waiting = 1 AND c.deleted_at IS NULL`,
    id,
  );
  if (!call) return;
  stopWaiting(tx, call.call_sid);
  update(tx, "calls", id, { voicemail_read_at: tx.now });
  createOwnerTask(tx, call, {
    title: `${call.name || formatPhone(call.number) || "Somebody"} left a voicemail that can't be played`,
    notes: "Twilio didn't deliver its recording. Call back to hear what they wanted.",
  });
}
