/** Texts that wait for their time, or for the user because it has passed, and what becomes of them. */
import { schedule, unschedule } from "../ground/jobs/jobs.ts";
import { refuse } from "../ground/refusal.ts";
import { softDelete, type Tx, update } from "../ground/store/account.ts";
import { findText, WAITING } from "./texts.ts";

/** What the jobs that send them carry. */
export interface Waits {
  id: string;
  /** A person chose its time (`sending/late.ts`). */
  isPlanned?: boolean;
  /** It waits for the hours and limits of workflows. */
  isByWorkflow?: boolean;
  isForStranger?: boolean;
  /** It goes to the number that its contact has by then. */
  isToContact?: boolean;
}

export function sendAtTime(tx: Tx, payload: Waits, dueAt: string): void {
  const own = tx.get(
    `SELECT c.id FROM sms_messages m JOIN contacts c ON c.id = m.contact_id
     WHERE m.id = ? AND m.to_number IN (c.phone, c.phone_secondary)`,
    payload.id,
  );
  const whole = { ...payload, isToContact: own !== undefined };
  schedule(tx, { kind: "texts.send", key: payload.id, dueAt, payload: whole });
}

/** Takes back one that is still to go out. Asked again after it is gone, it has been cancelled all the same. */
export function cancelText(tx: Tx, id: string): void {
  const text = findText(tx, id);
  if (!text) return;
  if (text.twilio_sid || !["scheduled", "queued"].includes(text.status ?? "")) {
    throw refuse("CONFLICT", "This text has gone out already.");
  }
  for (const kind of ["texts.send", "texts.bulk"]) unschedule(tx, kind, id);
  softDelete(tx, "sms_messages", id);
}

/** Takes back all of a bulk send that is still to go out, and answers how many have gone. */
export function cancelSend(tx: Tx, id: string): number {
  for (const text of sameSend(tx, id)) {
    // One may be on its way just now.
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

/** What wasn't sent at its time goes out now. */
export function sendLate(tx: Tx, id: string, wholeSend = false): void {
  const late = sameSend(tx, id).filter((text) => text.error_message !== null);
  const wanted = late.filter((text) => wholeSend || text.id === id);
  if (wanted.length === 0) throw refuse("CONFLICT", "This text no longer waits.");
  for (const text of wanted) {
    // Should it be held up once more, they are asked again.
    const fields = { status: "queued", error_message: null, scheduled_send_at: tx.now };
    update(tx, "sms_messages", text.id, fields);
    // Those of a bulk send go by daylight, and each in its turn.
    const payload = { id: text.id, isPlanned: true };
    if (!text.template) sendAtTime(tx, payload, tx.now);
    else schedule(tx, { kind: "texts.bulk", key: text.id, dueAt: tx.now, payload });
  }
}

/** Those of a bulk send were written at one moment. */
function sameSend(tx: Tx, id: string) {
  return tx.all<{ id: string; error_message: string | null; template: string | null }>(
    `SELECT id, error_message, template FROM sms_messages WHERE ${WAITING} AND deleted_at IS NULL
     AND created_at = (SELECT created_at FROM sms_messages WHERE id = ?)`,
    id,
  );
}
