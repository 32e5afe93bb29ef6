/**
 * Remembers the messages that guests get from the owner's number and mailbox. They may wait there for hours, for
 * example while a server is down. So none is written twice, and outdated ones are cancelled.
 */

import { type JobHandler, schedule } from "../core/jobs/jobs.ts";
import { Refusal } from "../core/refusal.ts";
import { insert, type Tx, update } from "../core/store/account.ts";
import { cancelEmail } from "../email/write.ts";
import { cancelText } from "../texts/waiting.ts";

export interface MessageTopic {
  booking_id: string;
  /** "news", or the hours before the start for a reminder. */
  topic: string;
  /** The start or "cancelled", and whatever else makes this another message. */
  start_at: string;
  /** Nobody needs the message after this time. */
  until: string;
  /** If this address has changed, the email is written again. The text isn't, because it has arrived. */
  email: string | null;
}

interface MessageRow {
  id: string;
  start_at: string;
  text_id: string | null;
  email_id: string | null;
}

/** `write` returns the id of the message. It isn't called if that message was written before. */
export function writeOnce(
  tx: Tx,
  about: MessageTopic,
  column: "text_id" | "email_id",
  write: () => string,
): void {
  const row = startMessage(tx, about);
  const isReaddressed = column === "email_id" && hasOtherAddress(tx, row.email_id, about.email);
  if (row[column] && !isReaddressed) return;
  if (isReaddressed) cancelMessages(tx, { ...row, text_id: null });
  update(tx, "booking_messages", row.id, { [column]: write() });
}

const hasOtherAddress = (tx: Tx, id: string | null, email: string | null): boolean =>
  tx.get(
    "SELECT 1 FROM email_messages WHERE id = ? AND lower(to_json ->> '$[0].email') <> lower(?)",
    id,
    email,
  ) !== undefined;

function startMessage(tx: Tx, { booking_id, topic, start_at, until }: MessageTopic): MessageRow {
  const rows = tx.all<MessageRow & { topic: string }>(
    "SELECT id, topic, start_at, text_id, email_id FROM booking_messages WHERE booking_id = ?",
    booking_id,
  );
  const written = rows.find((row) => row.topic === topic);
  if (written?.start_at === start_at) return written;
  // News cancels all waiting messages. A reminder cancels only its former version.
  const former = topic === "news" ? rows : rows.filter((row) => row === written);
  for (const row of former) {
    cancelMessages(tx, row);
    tx.run("DELETE FROM booking_messages WHERE id = ?", row.id);
  }
  // After an outage, the guest gets only the latest reminder of this date.
  const earlier = rows.filter((row) => row.topic !== "news" && row.start_at === start_at);
  if (topic !== "news") for (const row of earlier) cancelMessages(tx, row);
  schedule(tx, {
    kind: "calendar.late",
    key: booking_id,
    dueAt: until,
    payload: { id: booking_id },
  });
  const id = insert(tx, "booking_messages", { booking_id, topic, start_at });
  return { id, start_at, text_id: null, email_id: null };
}

/** Cancels messages that still wait when the meeting begins. */
export const dropLateJob: JobHandler<{ id: string }> = {
  run:
    ({ payload: { id } }) =>
    (tx) => {
      const rows = tx.all<MessageRow>("SELECT * FROM booking_messages WHERE booking_id = ?", id);
      for (const row of rows) cancelMessages(tx, row);
    },
};

/** Messages that were sent or have failed stay for the owner to see. */
function cancelMessages(tx: Tx, { text_id, email_id }: MessageRow): void {
  const email = tx.get(
    "SELECT id FROM email_messages WHERE id = ? AND folder = 'scheduled' AND deleted_at IS NULL",
    email_id,
  );
  if (text_id) ignoreRefusal(() => cancelText(tx, text_id));
  if (email_id && email) ignoreRefusal(() => cancelEmail(tx, email_id));
}

/** A message that is being sent at this moment can't be cancelled any more. */
function ignoreRefusal(cancel: () => void): void {
  try {
    cancel();
  } catch (error) {
    if (!(error instanceof Refusal)) throw error;
  }
}
