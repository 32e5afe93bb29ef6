/**
 * Guests who booked in another program, from which the meeting was imported. That program may tell them about changes, so
 * Halvery doesn't, and the user has to know.
 */
import { countWarning } from "../core/records/deletion-warnings.ts";
import type { Db } from "../core/store/sqlite.ts";

const IS_IMPORTED = "b.import_key IS NOT NULL AND b.deleted_at IS NULL";

export const untoldWarning = countWarning(
  ["tasks"],
  (ofThese, now) => `SELECT count(DISTINCT b.id) AS n FROM tasks t
    JOIN bookings b ON b.task_id = coalesce(t.recurrence_root, t.id) AND ${IS_IMPORTED}
    WHERE t.${ofThese} AND t.deleted_at IS NULL AND t.due_at > '${now}'`,
  [
    "The guest booked in another program and hears nothing from Halvery. Cancel it there, too, or tell them yourself.",
    "# guests booked in another program and hear nothing from Halvery. Cancel their meetings there, too, or tell them yourself.",
  ],
);

/** Returns the name of a guest who hears nothing of a move. */
export function untoldGuest(
  db: Db,
  id: string,
  from: string | null,
  now: string,
): string | undefined {
  return db.get<{ name: string }>(
    `SELECT b.name FROM tasks t
     JOIN bookings b ON b.task_id = coalesce(t.recurrence_root, t.id) AND ${IS_IMPORTED}
     WHERE t.id = ?1 AND t.due_at IS NOT ?2 AND (t.due_at > ?3 OR ?2 > ?3)`,
    id,
    from,
    now,
  )?.name;
}
