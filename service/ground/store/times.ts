/** Times as they are stored, as text. */
import { DAY_MS } from "../../../domain/durations.ts";

export const timeAfter = (time: string, wait: number): string =>
  new Date(Date.parse(time) + wait).toISOString();

/** Since 1970, as workflows and their connections tell them. */
export const secondsOf = (time: string | null): number | null =>
  time === null ? null : Math.floor(Date.parse(time) / 1_000);

/**
 * How far back to ask others for what is new: to the last time, unless that was noted while the clock was ahead, or else
 * to the beginning, a month at most.
 */
export function askedSince(last: string | null, beginning: string, now: Date): number {
  const begun = Date.parse(beginning);
  if (!last) return begun;
  const time = Date.parse(last);
  return time <= now.getTime() ? time : Math.max(begun, now.getTime() - MONTH);
}

const MONTH = 31 * DAY_MS;
