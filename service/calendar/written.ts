/**
 * What guests get from the owner's own number and mailbox. It may wait there for hours, as when a server is down, so each
 * message is remembered with its booking: none is written twice, and none goes out that is no longer true.
 */

import { takeBackEmail } from "../email/write.ts";
import { type JobHandler, schedule } from "../ground/jobs/jobs.ts";
import { Refusal } from "../ground/refusal.ts";
import { insert, type Tx, update } from "../ground/store/account.ts";
import { cancelText } from "../texts/waiting.ts";

export interface About {
  booking_id: string;
  /** "news", or the hours before the start for a reminder. */
  topic: string;
  /** What it tells: the start, or "cancelled", and whatever else makes it another message. */
  start_at: string;
  /** After this time nobody needs it. */
  until: string;
  /** Its mail is written again for another address; a text has arrived all the same. */
  email: string | null;
}

interface Written {
  id: string;
  start_at: string;
  text_id: string | null;
  email_id: string | null;
}

/** `write` answers the message's id. It isn't called again for the same. */
export function writeOnce(
  tx: Tx,
  about: About,
  column: "text_id" | "email_id",
  write: () => string,
): void {
  const row = rowFor(tx, about);
  const isElsewhere = column === "email_id" && wentElsewhere(tx, row.email_id, about.email);
  if (row[column] && !isElsewhere) return;
  if (isElsewhere) takeBack(tx, { ...row, text_id: null });
  update(tx, "booking_messages", row.id, { [column]: write() });
}

const wentElsewhere = (tx: Tx, id: string | null, email: string | null): boolean =>
  tx.get(
    "SELECT 1 FROM email_messages WHERE id = ? AND lower(to_json ->> '$[0].email') <> lower(?)",
    id,
    email,
  ) !== undefined;

function rowFor(tx: Tx, { booking_id, topic, start_at, until }: About): Written {
  const rows = tx.all<Written & { topic: string }>(
    "SELECT id, topic, start_at, text_id, email_id FROM booking_messages WHERE booking_id = ?",
    booking_id,
  );
  const known = rows.find((row) => row.topic === topic);
  if (known?.start_at === start_at) return known;
  // News take the place of everything that still waits, reminders that of the one before.
  const former = topic === "news" ? rows : rows.filter((row) => row === known);
  for (const row of former) {
    takeBack(tx, row);
    tx.run("DELETE FROM booking_messages WHERE id = ?", row.id);
  }
  schedule(tx, {
    kind: "calendar.late",
    key: booking_id,
    dueAt: until,
    payload: { id: booking_id },
  });
  const id = insert(tx, "booking_messages", { booking_id, topic, start_at });
  return { id, start_at, text_id: null, email_id: null };
}

/** When the meeting begins, nobody needs to hear of it any more. */
export const lateJob: JobHandler<{ id: string }> = {
  run:
    ({ payload: { id } }) =>
    (tx) => {
      const rows = tx.all<Written>("SELECT * FROM booking_messages WHERE booking_id = ?", id);
      for (const row of rows) takeBack(tx, row);
    },
};

/** What has gone out, or failed for good, stays for the owner to see. */
function takeBack(tx: Tx, { text_id, email_id }: Written): void {
  const email = tx.get(
    "SELECT id FROM email_messages WHERE id = ? AND folder = 'scheduled' AND deleted_at IS NULL",
    email_id,
  );
  if (text_id) unlessTooLate(() => cancelText(tx, text_id));
  if (email_id && email) unlessTooLate(() => takeBackEmail(tx, email_id));
}

function unlessTooLate(takeBack: () => void): void {
  try {
    takeBack();
  } catch (error) {
    if (!(error instanceof Refusal)) throw error;
  }
}
