export const MINUTE_MS = 60_000;
export const HOUR_MS = 60 * MINUTE_MS;
export const DAY_MS = 24 * HOUR_MS;

/** How long the message with "Undo" is shown after a deletion. */
export const UNDO_SHOWN_MS = 8_000;

/** Returns "45m", "2h" or "1h 31m". */
export function formatDurationShort(seconds: number): string {
  const minutes = Math.max(0, Math.round(seconds / 60));
  const hours = Math.floor(minutes / 60);
  const rest = minutes % 60;
  if (hours === 0) return `${rest}m`;
  return rest === 0 ? `${hours}h` : `${hours}h ${rest}m`;
}

/** Returns "1.5" for 90 minutes, as the quantity of an invoice line. */
export const formatHoursDecimal = (seconds: number): string =>
  String(Number((seconds / 3600).toFixed(6)));
