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

/** "Toronto time" */
export function zoneInWords(zone: string): string {
  const city = zone.split("/").at(-1)?.replaceAll("_", " ") ?? "";
  return zone.includes("/") && !zone.startsWith("Etc/") ? `${city} time` : city;
}

/** Whether clocks in the two show other hours, be it only in summer. */
export function hoursDiffer(one: string, other: string, now: Temporal.Instant): boolean {
  const hourIn = (zone: string, months: number) =>
    now.add({ hours: 730 * months }).toZonedDateTimeISO(zone).offset;
  return one !== other && [0, 3, 6, 9].some((at) => hourIn(one, at) !== hourIn(other, at));
}

function zoned(epochMs: number, zone: string): Temporal.ZonedDateTime {
  return Temporal.Instant.fromEpochMilliseconds(epochMs).toZonedDateTimeISO(zone);
}
