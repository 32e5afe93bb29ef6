/** Wall time and instants: what a clock on the wall of a time zone shows, and when that is. */

/**
 * When a wall time comes, in epoch milliseconds; NaN for a date or time that doesn't exist. A time that the clocks
 * skip in spring comes as much later; of a time that comes twice in autumn, the first counts.
 */
export function zonedTimeToInstant(date: string, time: string, zone: string): number {
  try {
    return Temporal.PlainDate.from(date).toZonedDateTime({ timeZone: zone, plainTime: time })
      .epochMilliseconds;
  } catch {
    return Number.NaN;
  }
}

/** The `YYYY-MM-DD` that a calendar in the zone shows at an instant. */
export function dateKeyInZone(epochMs: number, zone: string): string {
  return zoned(epochMs, zone).toPlainDate().toString();
}

export function isZone(zone: string): boolean {
  try {
    // Temporal would take the zone out of a whole time.
    new Intl.DateTimeFormat("en", { timeZone: zone });
    return true;
  } catch {
    return false;
  }
}

function zoned(epochMs: number, zone: string): Temporal.ZonedDateTime {
  return Temporal.Instant.fromEpochMilliseconds(epochMs).toZonedDateTimeISO(zone);
}
