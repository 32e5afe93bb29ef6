/**
 * Finds meetings that exist twice. If another program has booked a meeting, and its bookings are imported, the same
 * meeting is also in the user's outside calendar, because that program has added it. Both become one meeting, whichever
 * is imported first, and Halvery adds no copy to the outside calendar.
 */
import type { Db } from "../core/store/sqlite.ts";

const IS_IMPORTED = `EXISTS (
  SELECT 1 FROM bookings b WHERE b.task_id = t.id AND b.import_key IS NOT NULL AND b.deleted_at IS NULL)`;
const HAS_EVENT = "EXISTS (SELECT 1 FROM outside_events e WHERE e.entry = t.id)";

const taskAt = (db: Db, start_at: string, condition: string): string | undefined =>
  db.get<{ id: string }>(
    `SELECT id FROM tasks t WHERE due_at = ? AND kind <> 'task' AND deleted_at IS NULL AND ${condition} LIMIT 1`,
    start_at,
  )?.id;

/** Returns an entry from an outside calendar that has no booking yet. */
export const findOutsideEntry = (db: Db, start_at: string): string | undefined =>
  taskAt(
    db,
    start_at,
    `EXISTS (SELECT 1 FROM outside_events e WHERE e.entry = t.id AND e.token IS NULL)
     AND NOT EXISTS (SELECT 1 FROM bookings b WHERE b.task_id = t.id AND b.deleted_at IS NULL)`,
  );

/** Returns an imported meeting that isn't linked to an event of an outside calendar yet. */
export const findImportedMeeting = (db: Db, start_at: string): string | undefined =>
  taskAt(db, start_at, `${IS_IMPORTED} AND NOT ${HAS_EVENT}`);

/** Whether the other program has added a task `t` to the outside calendar. */
export const IS_IN_OUTSIDE_CALENDAR = `(${IS_IMPORTED} AND NOT ${HAS_EVENT})`;
