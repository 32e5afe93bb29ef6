/** Turns counts per minute in UTC into counts per day in the user's time zone. */
import type { DaySeries } from "../../domain/api/dashboard.ts";

const SUMMARY_DAYS = 30;

export interface MinuteCount {
  /** YYYY-MM-DDTHH:MM in UTC. */
  m: string;
  n: number;
}

/** Returns the last 30 days, up to the day of `now`. */
export function dayCounts(rows: MinuteCount[], now: Temporal.ZonedDateTime): DaySeries {
  const midnights = midnightsUntil(now);
  const series_30d = new Array<number>(SUMMARY_DAYS).fill(0);
  for (const { m, n } of rows) {
    const minute = String(m).replace(" ", "T");
    const day = midnights.findLastIndex((midnight) => midnight <= minute);
    if (series_30d[day] !== undefined && isMinute(minute)) series_30d[day] += n;
  }
  return { series_30d, delta_7d: series_30d.slice(-7).reduce((sum, n) => sum + n, 0) };
}

/** The UTC date to count from, early enough for every time zone. */
export function firstDate(now: Temporal.ZonedDateTime): string {
  return now.toPlainDate().subtract({ days: SUMMARY_DAYS }).toString();
}

/** The starts of these days and of tomorrow, to the minute in UTC. */
function midnightsUntil(now: Temporal.ZonedDateTime): string[] {
  return Array.from({ length: SUMMARY_DAYS + 1 }, (_, i) =>
    now
      .toPlainDate()
      .subtract({ days: SUMMARY_DAYS - 1 - i })
      .toZonedDateTime(now.timeZoneId)
      .toInstant()
      .toString()
      .slice(0, 16),
  );
}

function isMinute(text: string): boolean {
  return /^\d{4}-\d\d-\d\dT\d\d:\d\d$/.test(text);
}
