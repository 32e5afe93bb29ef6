/** Days without a time are stored as midnights of the account's time zone. Keeps them on their days in another zone. */
import { convertWholeDays } from "../../domain/whole-days.ts";
import { accountZone } from "../core/settings/zone.ts";
import type { Tx } from "../core/store/account.ts";
import type { Value } from "../core/store/sqlite.ts";
import { endTasksAfterLastDay } from "./last-days.ts";
import { isOfWholeDays } from "./series.ts";

interface Times {
  due_at: string | null;
  end_at: string | null;
}

export function onZoneChange(tx: Tx, from: string, to: string): void {
  const tasks = tx.all<Times & { id: string }>(
    "SELECT id, due_at, end_at FROM tasks WHERE due_at IS NOT NULL",
  );
  for (const task of tasks) {
    const { due_at, end_at } = convertWholeDays(task, from, to);
    if (due_at === task.due_at && end_at === task.end_at) continue;
    tx.run("UPDATE tasks SET due_at = ?, end_at = ? WHERE id = ?", due_at, end_at, task.id);
  }
  const series = tx.all<SeriesRow>("SELECT * FROM task_series WHERE zone = ?", from);
  for (const { id } of series.filter(isOfWholeDays)) {
    tx.run("UPDATE task_series SET zone = ? WHERE id = ?", to, id);
  }
  // Outside calendars are read anew, because their whole days need the new midnights.
  tx.run("UPDATE outside_calendars SET cursor = NULL");
}

type SeriesRow = { id: string; zone: string; start_time: string; seconds: number | null };
type Fields = Record<string, Value>;

/** Translates rows of a backup to this account's time zone. Call `finish` once all rows are stored. */
export function backupTranslator(tx: Tx, zone: string | undefined) {
  const accountTimeZone = accountZone(tx);
  /** Older backups don't name their time zone. */
  const withoutZone: string[] = [];
  return {
    translate(table: string, row: Fields): Fields {
      if (table === "task_series" && isOfWholeDays(row as SeriesRow)) {
        const { seconds } = row as SeriesRow;
        if (!zone && seconds !== null) return { ...row, seconds: seconds + DAY_SECONDS };
        return row.zone === zone ? { ...row, zone: accountTimeZone } : row;
      }
      if (table !== "tasks") return row;
      if (zone)
        return { ...row, ...convertWholeDays(row as unknown as Times, zone, accountTimeZone) };
      withoutZone.push(row.id as string);
      return row;
    },
    finish: () => endTasksAfterLastDay(tx, withoutZone),
  };
}

const DAY_SECONDS = 86_400;
