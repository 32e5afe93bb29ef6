/** Compares what a guest was last told with the present meeting. All messages about changes begin here. */
import { dateKeyInZone } from "../../domain/zones.ts";
import type { Db } from "../core/store/sqlite.ts";
import { MAX_DATES } from "./changed-dates.ts";
import { newLocation } from "./known-dates.ts";
import { comingParts, newRepeat, type RepeatPart } from "./repeat-rule.ts";
import type { Booking } from "./rows.ts";
import { exceptions, type MovedDate, meetingsOf, movedDates, nextDate } from "./series-dates.ts";

export type News =
  /** The guest is invited, or a single meeting has changed. `parts` say how it repeats. */
  | { kind: "meeting"; parts: RepeatPart[]; moved: MovedDate[] }
  /** Single dates of a series have changed. */
  | { kind: "dates"; moved: MovedDate[] }
  /** The series repeats in another way. `moved` are the dates that differ from its rule, or come before it. */
  | { kind: "repeat"; part: RepeatPart; former: string | null; moved: MovedDate[] };

/** Returns undefined if the guest knows everything. */
export function newsFor(db: Db, booking: Booking, now: string): News | undefined {
  const { start_at, told, told_dates, told_repeat, repeats, task_id } = booking;
  if (booking.is_imported) return undefined;
  if (!told || told === "cancelled") {
    // A booking that was cancelled before its guest was told needs no message.
    if (!start_at) return undefined;
    if (!repeats) return { kind: "meeting", parts: [], moved: [] };
    const parts = comingParts(db, task_id, now);
    return { kind: "meeting", parts, moved: exceptions(db, booking, now) };
  }
  if (repeats && start_at) {
    const news = repeatNews(db, booking, now);
    if (news) return news;
  }
  // Checks each date of a series, because the first one may be long over.
  if (told_dates || (repeats && told_repeat)) {
    const moved = movedDates(db, booking, now);
    return moved.length > 0 ? { kind: "dates", moved } : undefined;
  }
  return hasSingleChanged(db, booking, now) ? { kind: "meeting", parts: [], moved: [] } : undefined;
}

function repeatNews(db: Db, booking: Booking, now: string): News | undefined {
  const { told_dates, told_repeat, task_id } = booking;
  const moved = movedDates(db, booking, now);
  // The meeting has just begun to repeat, or the booking comes from a backup that doesn't name the rule.
  const isRuleUnknown = !told_repeat && (!told_dates || moved.length > MAX_DATES);
  const unknown = isRuleUnknown ? comingParts(db, task_id, now).at(-1) : undefined;
  const change = unknown
    ? { part: unknown, former: null, knownFrom: "", isLonger: true }
    : newRepeat(db, booking, now);
  if (!change) return undefined;
  const { part, former, knownFrom, isLonger } = change;
  const [first] = moved;
  const hasEnded = first && !nextDate(db, booking, first.from);
  // The messages about the end of a series, and about its last date alone, name the dates.
  if (first && (hasEnded || !part.repeats || !(former || isLonger))) return undefined;
  // The new rule doesn't say what happens to dates before it, or to dates that followed a third rule.
  const dayOf = (start: string) => dateKeyInZone(Date.parse(start), part.stretch.zone);
  const named = moved.filter(({ from }) => from < part.first || dayOf(from) < knownFrom);
  const starts = new Set(named.map(({ from }) => from));
  const others = exceptions(db, booking, now, part.first).filter(({ from }) => !starts.has(from));
  return { kind: "repeat", part, former, moved: [...named, ...others] };
}

function hasSingleChanged(db: Db, booking: Booking, now: string): boolean {
  const { start_at, told, contact_id } = booking;
  if (!told) return false;
  if (start_at === told) return told > now && newLocation(booking, told, booking) !== undefined;
  if (start_at || !contact_id || told <= now) return true;
  return !meetingsOf(db, contact_id, now, told).has(told);
}
