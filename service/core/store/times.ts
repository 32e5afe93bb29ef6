/** Calculates with times as they are stored, which is as text. */
import { DAY_MS } from "../../../domain/durations.ts";

export const timeAfter = (time: string, wait: number): string =>
  new Date(Date.parse(time) + wait).toISOString();

/** Converts a time to seconds since 1970, the form that workflows and their connections use. */
export const secondsOf = (time: string | null): number | null =>
  time === null ? null : Math.floor(Date.parse(time) / 1_000);

/**
 * Returns the time from which to fetch new entries of a provider: the last fetch. If that is in the future, because the clock was
 * ahead then, returns the beginning, but at most a month ago.
 */
export function fetchSince(last: string | null, beginning: string, now: Date): number {
  const begun = Date.parse(beginning);
  if (!last) return begun;
  const time = Date.parse(last);
  return time <= now.getTime() ? time : Math.max(begun, now.getTime() - MONTH_MS);
}

const MONTH_MS = 31 * DAY_MS;
