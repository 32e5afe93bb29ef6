/** A length of time as people type it. */

const MOST_HOURS = 1_000;

/** "1:30", "45m", "1.5h", "1h 30m" in seconds; null for nothing, for too much and for what can't be read. */
export function readLength(typed: string): number | null {
  const text = typed.trim().toLowerCase();
  const [, clockHours, clockMinutes] = /^(\d+):([0-5]\d)$/.exec(text) ?? [];
  const [, hours, minutes] =
    /^(?:(\d*[.,]?\d+)\s*h(?:ours?|rs?)?)?\s*(?:(\d+)\s*m(?:in(?:ute)?s?)?)?$/.exec(text) ?? [];
  const seconds = Math.round(
    Number(clockHours ?? hours?.replace(",", ".") ?? 0) * 3600 +
      Number(clockMinutes ?? minutes ?? 0) * 60,
  );
  return seconds > 0 && seconds <= MOST_HOURS * 3600 ? seconds : null;
}
