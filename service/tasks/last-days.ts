/**
 * Events of several whole days used to end at the midnight before their last day, unless they came from an outside
 * calendar. Now all end at the midnight after it. A migration uses this file, so it never changes.
 */
import type { Db } from "../core/store/sqlite.ts";

interface Row {
  id: string;
  due_at: string;
  end_at: string;
}

export function endAfterLastDays(db: Db): void {
  endTasksAfterLastDay(db);
  beginAtMidnight(db);
  db.run(
    "UPDATE task_series SET seconds = seconds + 86400 WHERE start_time = '00:00:00' AND seconds % 86400 = 0",
  );
}

/** Where the clocks skip midnight, as in Cairo, a series that began on such a day was stored with 1:00. */
function beginAtMidnight(db: Db): void {
  const series = db.all<{ id: string; zone: string; start_date: string }>(
    "SELECT id, zone, start_date FROM task_series WHERE start_time = '01:00:00' AND seconds IS NULL",
  );
  for (const { id, zone, start_date } of series) {
    if (Temporal.PlainDate.from(start_date).toZonedDateTime(zone).hour !== 1) continue;
    db.run("UPDATE task_series SET start_time = '00:00:00' WHERE id = ?", id);
  }
}

/** Only events that were entered here have a line "created" in the activity log. */
export function endTasksAfterLastDay(db: Db, ids?: readonly string[]): void {
  const rows = db.all<Row>(
    `SELECT id, due_at, end_at FROM tasks t WHERE end_at >= due_at AND kind <> 'task'
       AND (?1 IS NULL OR id IN (SELECT value FROM json_each(?1)))
       AND EXISTS (SELECT 1 FROM activity a
         WHERE a.entity_type = 'task' AND a.entity_id IN (t.id, t.recurrence_root) AND a.action = 'created')`,
    ids ? JSON.stringify(ids) : null,
  );
  const [user] = db.all<{ timezone: string | null }>("SELECT timezone FROM users");
  for (const { id, due_at, end_at } of rows) {
    const [start, end] = [due_at, end_at].map((time) =>
      Temporal.Instant.from(time).toZonedDateTimeISO(user?.timezone ?? "UTC"),
    ) as [Temporal.ZonedDateTime, Temporal.ZonedDateTime];
    if (!start.equals(start.startOfDay()) || !end.equals(end.startOfDay())) continue;
    const after = end.toPlainDate().add({ days: 1 }).toZonedDateTime(end.timeZoneId);
    const time = new Date(after.epochMilliseconds).toISOString();
    db.run("UPDATE tasks SET end_at = ? WHERE id = ?", time, id);
  }
}
