/**
 * What another program has booked stands in the user's calendar elsewhere, too, where that program has put it. Both are
 * one meeting here, whichever came in first, and no copy goes there.
 */
import type { Db } from "../ground/store/sqlite.ts";

const IMPORTED = `EXISTS (
  SELECT 1 FROM bookings b WHERE b.task_id = t.id AND b.import_key IS NOT NULL AND b.deleted_at IS NULL)`;
const ELSEWHERE = "EXISTS (SELECT 1 FROM outside_events e WHERE e.entry = t.id)";

const taskAt = (db: Db, start_at: string, condition: string): string | undefined =>
  db.get<{ id: string }>(
    `SELECT id FROM tasks t WHERE due_at = ? AND kind <> 'task' AND deleted_at IS NULL AND ${condition} LIMIT 1`,
    start_at,
  )?.id;

/** An entry that came from there, and that no booking belongs to yet. */
export const entryBroughtIn = (db: Db, start_at: string): string | undefined =>
  taskAt(
    db,
    start_at,
    `EXISTS (SELECT 1 FROM outside_events e WHERE e.entry = t.id AND e.token IS NULL)
     AND NOT EXISTS (SELECT 1 FROM bookings b WHERE b.task_id = t.id AND b.deleted_at IS NULL)`,
  );

/** An imported meeting that no event there belongs to yet. */
export const importedMeeting = (db: Db, start_at: string): string | undefined =>
  taskAt(db, start_at, `${IMPORTED} AND NOT ${ELSEWHERE}`);

/** Of a task `t`: the program that booked it has put it there itself. */
export const STANDS_THERE = `(${IMPORTED} AND NOT ${ELSEWHERE})`;
