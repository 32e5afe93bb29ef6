/** What people have done since somebody last wrote to them. */
import type { Db } from "../store/sqlite.ts";

/** Whether the guest booked it or the shop put it down. */
export const hasMeetingSince = (db: Db, contactId: string | null, since: string): boolean =>
  db.get(
    `SELECT 1 FROM tasks
     WHERE contact_id = ? AND kind = 'meeting' AND created_at > ? AND deleted_at IS NULL LIMIT 1`,
    contactId,
    since,
  ) !== undefined;

/** By the time at which they wrote: it may be heard of much later. */
export const hasTextedSince = (db: Db, contactId: string | null, since: string): boolean =>
  db.get(
    `SELECT 1 FROM sms_messages
     WHERE contact_id = ? AND direction = 'inbound' AND coalesce(sent_at, created_at) > ? LIMIT 1`,
    contactId,
    since,
  ) !== undefined;
