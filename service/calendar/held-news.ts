/**
 * A restored backup brings back former times. For a day, guests hear nothing of what it has changed, so that the owner can
 * correct the calendar first. What anybody changes afterwards is told at once.
 */
import { DAY_MS } from "../../domain/durations.ts";
import { daytimeFor } from "../../domain/quiet-hours.ts";
import { schedule } from "../core/jobs/jobs.ts";
import type { Tx } from "../core/store/account.ts";
import type { Db } from "../core/store/sqlite.ts";
import { timeAfter } from "../core/store/times.ts";
import { msLeft } from "./compare-dates.ts";
import type { News } from "./news.ts";
import { bookingLane } from "./outside/late-links.ts";
import { presentRepeat } from "./repeat-rule.ts";
import type { Booking } from "./rows.ts";

export const HELD_JOB = "calendar.tell-restored";

interface HeldNews {
  /** The id of the booking. */
  id: string;
  differences: string[];
}

export interface Difference {
  /** When the guest expects the meeting. Null if the guest knows of none. */
  from: string | null;
  /** When the calendar has it, or null. */
  to: string | null;
  /** The location in the calendar, if only that differs. */
  place?: string | null;
}

/** Call this after the restore. A meeting that is near is told sooner, but not at night if the morning is early enough. */
export function holdNews(tx: Tx, booking: Booking, news: News): void {
  const { id, timezone } = booking;
  const left = msLeft(tx, booking, tx.now);
  const time = timeAfter(tx.now, Math.min(DAY_MS, left / 2));
  const morning = daytimeFor("", time, timezone);
  const dueAt = Date.parse(morning) - Date.parse(tx.now) < left ? morning : time;
  const payload: HeldNews = { id, differences: namesOf(tx, booking, news) };
  schedule(tx, { kind: HELD_JOB, key: id, dueAt, payload, lane: bookingLane(booking) });
}

/** Whether all that the guest doesn't know comes from the backup, and still has to wait. */
export function isHeld(db: Db, booking: Booking, news: News): boolean {
  const job = db.get<{ payload: string }>(
    "SELECT payload FROM jobs WHERE kind = ? AND key = ?",
    HELD_JOB,
    booking.id,
  );
  if (!job) return false;
  const { differences }: HeldNews = JSON.parse(job.payload);
  return namesOf(db, booking, news).every((name) => differences.includes(name));
}

export function differencesIn({ told, start_at, location }: Booking, news: News): Difference[] {
  if (news.kind !== "meeting") return news.moved;
  const from = told === "cancelled" ? null : told;
  return [{ from, to: start_at, ...(from === start_at && { place: location }) }, ...news.moved];
}

const namesOf = (db: Db, booking: Booking, news: News): string[] => [
  ...differencesIn(booking, news).map(({ from, to, place }) =>
    JSON.stringify([from, to, from === to ? place : null]),
  ),
  ...(news.kind === "repeat" ? [presentRepeat(db, booking.task_id) ?? ""] : []),
];
