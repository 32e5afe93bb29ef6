/** Texts that wait for their time, or for the user if their time has passed. */
import { schedule, unschedule } from "../core/jobs/jobs.ts";
import { refuse } from "../core/refusal.ts";
import { softDelete, type Tx, update } from "../core/store/account.ts";
import { findText, WAITING } from "./texts.ts";

/** The payload of jobs that send texts. */
export interface SendPayload {
  id: string;
  /** A person chose its time (`sending/missed-times.ts`). */
  isPlanned?: boolean;
  /** The text waits for the hours and limits of workflows. */
  isByWorkflow?: boolean;
  isForStranger?: boolean;
  /** The text goes to the number that its contact has at that time. */
  isToContact?: boolean;
}

export function sendAtTime(tx: Tx, payload: SendPayload, dueAt: string): void {
  const ownNumber = tx.get(
    `SELECT c.id FROM sms_messages m JOIN contacts c ON c.id = m.contact_id
     WHERE m.id = ? AND m.to_number IN (c.phone, c.phone_secondary)`,
    payload.id,
  );
  const whole = { ...payload, isToContact: ownNumber !== undefined };
  schedule(tx, { kind: "texts.send", key: payload.id, dueAt, payload: whole });
}

/** Cancels a text that wasn't sent yet. If it is cancelled already, nothing happens. */
export function cancelText(tx: Tx, id: string): void {
  const text = findText(tx, id);
  if (!text) return;
  if (text.twilio_sid || !["scheduled", "queued"].includes(text.status ?? "")) {
    throw refuse("CONFLICT", "This text has gone out already.");
  }
  for (const kind of ["texts.send", "texts.bulk"]) unschedule(tx, kind, id);
  softDelete(tx, "sms_messages", id);
}

/** Cancels all texts of a bulk send that weren't sent yet, and returns how many were sent. */
export function cancelSend(tx: Tx, id: string): number {
  for (const text of sameSend(tx, id)) {
    // One of them may be being sent right now.
    if (!isBeingSent(tx, text.id)) cancelText(tx, text.id);
  }
  return tx.get<{ gone: number }>(
    `SELECT count(*) AS gone FROM sms_messages WHERE direction = 'outbound' AND deleted_at IS NULL
     AND status NOT IN ('failed', 'canceled') AND created_at = (SELECT created_at FROM sms_messages WHERE id = ?)`,
    id,
  )?.gone as number;
}

const isBeingSent = (tx: Tx, id: string): boolean =>
  tx.get("SELECT 1 FROM jobs WHERE key = ? AND kind = 'texts.bulk' AND state = 'sending'", id) !==
  undefined;

export function sendLate(tx: Tx, id: string, wholeSend = false): void {
  const late = sameSend(tx, id).filter((text) => text.error_message !== null);
  const selected = late.filter((text) => wholeSend || text.id === id);
  if (selected.length === 0) throw refuse("CONFLICT", "This text no longer waits.");
  for (const text of selected) {
    // If the text is late again, the user is asked again.
    const fields = { status: "queued", error_message: null, scheduled_send_at: tx.now };
    update(tx, "sms_messages", text.id, fields);
    // Texts of a bulk send are sent one by one, and only during the day.
    const payload = { id: text.id, isPlanned: true };
    if (!text.template) sendAtTime(tx, payload, tx.now);
    else schedule(tx, { kind: "texts.bulk", key: text.id, dueAt: tx.now, payload });
  }
}

/** Texts of a bulk send have the same `created_at`. */
function sameSend(tx: Tx, id: string) {
  return tx.all<{ id: string; error_message: string | null; template: string | null }>(
    `SELECT id, error_message, template FROM sms_messages WHERE ${WAITING} AND deleted_at IS NULL
     AND created_at = (SELECT created_at FROM sms_messages WHERE id = ?)`,
    id,
  );
}
