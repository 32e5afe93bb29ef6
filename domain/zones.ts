/** Converts between points in time and the date and time in a time zone. */

/**
 * Returns epoch milliseconds, or NaN for a date or time that doesn't exist. If the clocks skip the time in spring, it
 * comes an hour later. If they repeat it in autumn, the first one counts.
 */
export function zonedTimeToInstant(date: string, time: string, zone: string): number {
  try {
    return Temporal.PlainDate.from(date).toZonedDateTime({ timeZone: zone, plainTime: time })
      .epochMilliseconds;
  } catch {
    return Number.NaN;
  }
}

/** Returns the date in the zone, as YYYY-MM-DD. */
export function dateKeyInZone(epochMs: number, zone: string): string {
  return zoned(epochMs, zone).toPlainDate().toString();
}

export function isZone(zone: string): boolean {
  try {
    // Temporal would also accept a whole time that contains a zone.
    new Intl.DateTimeFormat("en", { timeZone: zone });
    return true;
  } catch {
    return false;
  }
}

/** Returns "Toronto time" for "America/Toronto". */
export function zoneInWords(zone: string): string {
  const city = zone.split("/").at(-1)?.replaceAll("_", " ") ?? "";
  return zone.includes("/") && !zone.startsWith("Etc/") ? `${city} time` : city;
}

/** Whether clocks in the two zones show different times in any part of the year. */
export function hoursDiffer(one: string, other: string, now: Temporal.Instant): boolean {
  const hourIn = (zone: string, months: number) =>
    now.add({ hours: 730 * months }).toZonedDateTimeISO(zone).offset;
  return one !== other && [0, 3, 6, 9].some((at) => hourIn(one, at) !== hourIn(other, at));
}

function zoned(epochMs: number, zone: string): Temporal.ZonedDateTime {
  return Temporal.Instant.fromEpochMilliseconds(epochMs).toZonedDateTimeISO(zone);
}
