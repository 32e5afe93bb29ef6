/** Compares what a guest was last told with the present meeting. All messages about changes begin here. */
import { dateKeyInZone } from "../../domain/zones.ts";
import type { Db } from "../core/store/sqlite.ts";
import { MAX_DATES } from "./changed-dates.ts";
import {
  compareDates,
  datesBesideRule,
  exceptions,
  type MovedDate,
  meetingsOf,
  movedDates,
} from "./compare-dates.ts";
import { newLocation } from "./known-dates.ts";
import {
  comingParts,
  compareRepeat,
  endOf,
  type RepeatChange,
  type RepeatPart,
} from "./repeat-rule.ts";
import type { Booking } from "./rows.ts";
import { nextDate } from "./series-dates.ts";

export type News =
  /** The guest is invited, or a single meeting has changed. `parts` say how it repeats. */
  | { kind: "meeting"; parts: RepeatPart[]; moved: MovedDate[] }
  /** Single dates of a series have changed. */
  | { kind: "dates"; moved: MovedDate[] }
  /** The series repeats in another way. `moved` are the dates that differ from its rule, or come before it. */
  | {
      kind: "repeat";
      parts: [RepeatPart, ...RepeatPart[]];
      former: string | null;
      moved: MovedDate[];
    };

/** Returns undefined if the guest knows everything. */
export function newsFor(db: Db, booking: Booking, now: string): News | undefined {
  const { start_at, told, told_dates, told_repeat, repeats, task_id } = booking;
  if (booking.is_imported) return undefined;
  if (!told || told === "cancelled") {
    // A booking that was cancelled before its guest was told needs no message.
    if (!start_at) return undefined;
    if (!repeats) return { kind: "meeting", parts: [], moved: [] };
    const parts = comingParts(db, task_id, now);
    // Dates that were deleted before the first one don't concern this guest.
    return { kind: "meeting", parts, moved: exceptions(db, booking, now, parts[0]?.first) };
  }
  // Checks each date of a series, because the first one may be long over.
  const moved = repeats || told_dates ? movedDates(db, booking, now) : [];
  const news = repeats && start_at ? repeatNews(db, booking, moved, now) : undefined;
  if (news) return news;
  if (told_dates || (repeats && told_repeat)) {
    return moved.length > 0 ? { kind: "dates", moved } : undefined;
  }
  return hasSingleChanged(db, booking, now) ? { kind: "meeting", parts: [], moved: [] } : undefined;
}

/** Says how a series repeats now, if its guest doesn't know that. Returns undefined if the changed dates say enough. */
function repeatNews(db: Db, booking: Booking, moved: MovedDate[], now: string): News | undefined {
  const coming = comingParts(db, booking.task_id, now);
  const part = coming.at(-1);
  const change = part && findRuleChange(db, booking, part, moved);
  if (!change) return undefined;
  const { former, knownFrom, isOtherRule, isLonger, isShorter } = change;
  const [first] = moved;
  const { newDay, last, lastDay } = compareDates(db, booking, now, isLonger ? part.first : "");
  if (!newDay && !isOtherRule && !isLonger && !isShorter) return undefined;
  if (first && !newDay) {
    const hasEnded = !nextDate(db, booking, first.from);
    // The messages about the end of a series, and about its last date alone, name the dates.
    if (hasEnded || !part.repeats || !(isOtherRule || isLonger)) return undefined;
  }
  // Otherwise the known dates after the end still take place in another series.
  const end = endOf(part) ?? "";
  const isAboutLaterDates =
    isLonger || part.first > last || end > lastDay || (isShorter && end === lastDay);
  if (!first && !newDay && !isAboutLaterDates) return undefined;

  // The owner may have changed the rule twice before the guest was told.
  const firstPart = coming.findIndex((each) => newDay && newDay <= (endOf(each) ?? "9999"));
  // Without a new date, `firstPart` is -1, which stands for the last part.
  const [next = part, ...later] = coming.slice(firstPart);
  // The new rule doesn't say what happens to dates before it, to dates that followed a third rule, or to single ones.
  const dayOf = (start: string) => dateKeyInZone(Date.parse(start), part.stretch.zone);
  const besideRule = new Set<string | null>(datesBesideRule(db, booking, now));
  const named = moved.filter(
    ({ from, to }) => from < next.first || dayOf(from) < knownFrom || besideRule.has(to),
  );
  const starts = new Set(named.map(({ from }) => from));
  const others = exceptions(db, booking, now, next.first).filter(({ from }) => !starts.has(from));
  return {
    kind: "repeat",
    parts: [next, ...later],
    former: isOtherRule || isShorter ? former : null,
    moved: [...named, ...others].sort((one, other) => (one.from < other.from ? -1 : 1)),
  };
}

/** Returns undefined if the guest needn't hear of the rule. */
function findRuleChange(
  db: Db,
  { told_dates, told_repeat }: Booking,
  part: RepeatPart,
  moved: MovedDate[],
): RepeatChange | undefined {
  if (told_repeat) return compareRepeat(db, part, told_repeat);
  // The meeting has just begun to repeat, or the booking comes from a backup that doesn't name the rule.
  const isRuleNew = !told_dates || moved.length > MAX_DATES;
  return isRuleNew
    ? { former: null, knownFrom: "", isOtherRule: false, isLonger: true, isShorter: false }
    : undefined;
}

function hasSingleChanged(db: Db, booking: Booking, now: string): boolean {
  const { start_at, told, contact_id } = booking;
  if (!told) return false;
  if (start_at === told) return told > now && newLocation(booking, told, booking) !== undefined;
  if (start_at || !contact_id || told <= now) return true;
  return !meetingsOf(db, contact_id, now, told).has(told);
}
