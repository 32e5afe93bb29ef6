import type { StepConfig } from "../api/workflows.ts";

/** Clears the end time and date of a wait that has a duration. */
export const CLEAR_WAIT_UNTIL = {
  until_time: null,
  until_date: null,
  until_offset_days: null,
} as const;

/**
 * In seconds. A run doesn't stop for a wait of up to this length, even within a branch, and doesn't check the contact
 * again.
 */
const MAX_INLINE_WAIT_SECONDS = 60;

export const isShortWait = ({ until_date, until_time, delay_seconds }: StepConfig): boolean =>
  until_date == null && !until_time && (delay_seconds ?? 0) <= MAX_INLINE_WAIT_SECONDS;

const UNITS = { days: 86_400, hours: 3_600, minutes: 60, seconds: 1 } as const;
export type WaitUnit = keyof typeof UNITS;

export const secondsOf = (value: number, unit: WaitUnit): number =>
  Math.max(0, Math.floor(value * UNITS[unit]));

/** Uses the largest unit that gives a whole number. */
export function splitDelaySeconds(seconds: number): { value: number; unit: WaitUnit } {
  if (!(seconds > 0)) return { value: 0, unit: "minutes" };
  const units = Object.keys(UNITS) as WaitUnit[];
  const unit = units.find((name) => seconds % UNITS[name] === 0) ?? "seconds";
  return { value: seconds / UNITS[unit], unit };
}

export function formatDelaySeconds(seconds: number): string {
  const tenths = (of: number) => Math.round((seconds / of) * 10) / 10;
  if (seconds < 60) return `${seconds}s`;
  if (seconds < UNITS.hours) return `${Math.round(seconds / 60)}m`;
  return seconds < UNITS.days ? `${tenths(UNITS.hours)}h` : `${tenths(UNITS.days)}d`;
}
