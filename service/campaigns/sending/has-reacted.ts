/** Checks whether a recipient has already reacted in one of the ways that make a step unnecessary. */
import type { Db } from "../../core/store/sqlite.ts";
import { hasMeetingSince, hasWrittenSince } from "../../sending/answers.ts";
import type { Recipient } from "./recipients.ts";
import type { Step } from "./steps.ts";

export function hasReacted(db: Db, recipient: Recipient, { skip }: Step): boolean {
  const { id, contact_id, replied_at, joined_in, created_at } = recipient;
  const mail = db.get<{ opened_at: string | null; clicked_at: string | null }>(
    // The plus makes SQLite use the index of the recipient. By the channel it would read all emails that were ever
    // sent.
    `SELECT opened_at, clicked_at FROM campaign_messages WHERE recipient_id = ? AND +channel = 'email'
     ORDER BY sent_at DESC, rowid DESC LIMIT 1`,
    id,
  );
  const contact = db.get<{ status_id: string | null }>(
    "SELECT status_id FROM contacts WHERE id = ?",
    contact_id,
  );
  return Boolean(
    (skip.open && mail?.opened_at) ||
      (skip.click && mail?.clicked_at) ||
      // An email or text about something else is a reply, too.
      (skip.reply && (replied_at || hasWrittenSince(db, contact_id, created_at))) ||
      (skip.status && (contact?.status_id ?? null) !== joined_in) ||
      (skip.meeting && hasMeetingSince(db, contact_id, created_at)),
  );
}
