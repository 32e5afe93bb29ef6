/**
 * Keeps the copies of series in outside calendars. They are found by the names of their dates, so these names follow when
 * a date gets another day or leaves its series. So the copies keep what people have added there.
 */
import type { Tx } from "../core/store/account.ts";
import type { Db } from "../core/store/sqlite.ts";

/** `day` is the day that the series gives the date, wherever it was moved to since. */
export const nameOfDate = (root: string, day: string): string => `${root}_${day}`;

/** Returns the copies of all dates from a day on. */
export const copiesFrom = (db: Db, root: string, from: string) =>
  db.all<{ id: string; entry: string }>(
    "SELECT id, entry FROM outside_events WHERE entry >= ? AND entry < ?",
    nameOfDate(root, from),
    `${root}_a`,
  );

/** Renames the copies of all dates from a day on. */
export function renameCopies(
  tx: Tx,
  root: string,
  from: string,
  newName: (day: string) => string,
): void {
  for (const { id, entry } of copiesFrom(tx, root, from)) {
    const day = entry.slice(root.length + 1);
    tx.run("UPDATE outside_events SET entry = ? WHERE id = ?", newName(day), id);
  }
}
