/** Times as guests read them. */
import { wholeDaysOf } from "../../domain/whole-days.ts";
import { dateKeyInZone } from "../../domain/zones.ts";
import type { Db } from "../store/sqlite.ts";
import { accountZone } from "../tasks/dates.ts";
import type { Booking } from "./rows.ts";

/** When a meeting begins, or one date of it. Whole days are named alone, and are the same for guests elsewhere. */
export function startInWords(
  db: Db,
  { task_id, timezone }: Pick<Booking, "task_id" | "timezone">,
  start: string,
): string {
  const zone = accountZone(db);
  const times = db.get<{ due_at: string }>(
    "SELECT due_at, end_at FROM tasks WHERE id = ?",
    task_id,
  );
  const days = times && wholeDaysOf(times, zone);
  if (!days) return timeInWords(start, timezone);
  const first = Temporal.PlainDate.from(dateKeyInZone(Date.parse(start), zone));
  const length = Temporal.PlainDate.from(days.first).until(days.after);
  const last = first.add(length).subtract({ days: 1 });
  const named = [first, last].map((day) => day.toLocaleString("en", { dateStyle: "full" }));
  return [...new Set(named)].join(" to ");
}

/** "Thursday, May 21, 2026 at 1:00 PM, Toronto time" */
export function timeInWords(time: string, zone: string): string {
  const date = new Date(time);
  const day = date.toLocaleDateString("en", { dateStyle: "full", timeZone: zone });
  const clock = date.toLocaleTimeString("en", { timeStyle: "short", timeZone: zone });
  return `${day} at ${clock.replace(/\s/g, " ")}, ${zoneInWords(zone)}`;
}

function zoneInWords(zone: string): string {
  const city = zone.split("/").at(-1)?.replaceAll("_", " ") ?? "";
  return zone.includes("/") && !zone.startsWith("Etc/") ? `${city} time` : city;
}
