const MAX_HOURS = 1_000;

/** Reads "1:30", "45m", "1.5h" or "1h 30m" as seconds. Returns null for 0, for too much, and for other text. */
export function parseDuration(typed: string): number | null {
  const text = typed.trim().toLowerCase();
  const [, clockHours, clockMinutes] = /^(\d+):([0-5]\d)$/.exec(text) ?? [];
  const [, hours, minutes] =
    /^(?:(\d*[.,]?\d+)\s*h(?:ours?|rs?)?)?\s*(?:(\d+)\s*m(?:in(?:ute)?s?)?)?$/.exec(text) ?? [];
  const seconds = Math.round(
    Number(clockHours ?? hours?.replace(",", ".") ?? 0) * 3600 +
      Number(clockMinutes ?? minutes ?? 0) * 60,
  );
  return seconds > 0 && seconds <= MAX_HOURS * 3600 ? seconds : null;
}
