/**
 * A meeting that another program has booked is also in the user's outside calendar, where that program has put it. Both
 * become one meeting here, whichever comes in first, and no copy goes back.
 */
import type { Db } from "../ground/store/sqlite.ts";

const IS_IMPORTED = `EXISTS (
  SELECT 1 FROM bookings b WHERE b.task_id = t.id AND b.import_key IS NOT NULL AND b.deleted_at IS NULL)`;
const HAS_EVENT = "EXISTS (SELECT 1 FROM outside_events e WHERE e.entry = t.id)";

const taskAt = (db: Db, start_at: string, condition: string): string | undefined =>
  db.get<{ id: string }>(
    `SELECT id FROM tasks t WHERE due_at = ? AND kind <> 'task' AND deleted_at IS NULL AND ${condition} LIMIT 1`,
    start_at,
  )?.id;

/** Returns an entry from an outside calendar that has no booking yet. */
export const entryFromOutside = (db: Db, start_at: string): string | undefined =>
  taskAt(
    db,
    start_at,
    `EXISTS (SELECT 1 FROM outside_events e WHERE e.entry = t.id AND e.token IS NULL)
     AND NOT EXISTS (SELECT 1 FROM bookings b WHERE b.task_id = t.id AND b.deleted_at IS NULL)`,
  );

/** Returns an imported meeting that has no event there yet. */
export const importedMeeting = (db: Db, start_at: string): string | undefined =>
  taskAt(db, start_at, `${IS_IMPORTED} AND NOT ${HAS_EVENT}`);

/** Whether the other program has put a task `t` there. */
export const IS_THERE_ALREADY = `(${IS_IMPORTED} AND NOT ${HAS_EVENT})`;
