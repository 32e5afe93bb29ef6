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

/** Some zones have several names, for example because they were renamed. `timeZonesOf` contains only one of them. */
export const canonicalZone = (zone: string): string =>
  new Intl.DateTimeFormat("en", { timeZone: zone }).resolvedOptions().timeZone;

export const timeZonesOf = (country: string): string[] =>
  new Intl.Locale(`und-${country}`).getTimeZones() ?? [];

/**
 * Returns "Pacific Time" in the US and Canada, where everybody says so, and "Berlin time" elsewhere. The name depends on
 * the day, because some places keep the same clocks in summer only.
 */
export function zoneInWords(zone: string, time: number | Date): string {
  if (["US", "CA"].some((country) => timeZonesOf(country).includes(canonicalZone(zone)))) {
    const format = new Intl.DateTimeFormat("en", { timeZone: zone, timeZoneName: "longGeneric" });
    const name = format.formatToParts(time).find(({ type }) => type === "timeZoneName");
    if (name) return name.value;
  }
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
