/** What guests know of their meetings: the dates and locations that they were last told. */
import { insert, type Tx, update } from "../core/store/account.ts";
import type { Value } from "../core/store/sqlite.ts";
import { presentRepeat } from "./repeat-rule.ts";

/** Each is JSON, or null. */
export interface KnownDates {
  /** The starts of a series, by the day in the series. */
  told_dates: string | null;
  /** The locations, by start. */
  told_places: string | null;
  /** The rule of a series (`repeat-rule.ts`). */
  told_repeat: string | null;
}

export const toldDates = ({ told_dates }: Pick<KnownDates, "told_dates">): [string, string][] =>
  Object.entries(JSON.parse(told_dates ?? "{}"));

export const toldLocations = ({
  told_places,
}: Pick<KnownDates, "told_places">): Record<string, string | null> =>
  JSON.parse(told_places ?? "{}");

export const toldLocation = (known: KnownDates, start: string | null): string | null =>
  toldLocations(known)[start ?? ""] ?? null;

/** Returns the location of a date, if the guest knows another one. */
export function newLocation(
  known: KnownDates,
  start: string,
  { location }: { location: string | null },
) {
  const places = toldLocations(known);
  return start in places && location && location !== places[start] ? location : undefined;
}

/** Call this when dates of a series get other days, so that each is compared with the right one. */
export function moveKnownDates(
  tx: Tx,
  root: string,
  from: string,
  newDay: (day: string) => string,
): void {
  const guests = tx.all<{ id: string; told_dates: string }>(
    "SELECT id, told_dates FROM bookings WHERE task_id = ? AND told_dates IS NOT NULL AND deleted_at IS NULL",
    root,
  );
  for (const { id, ...guest } of guests) {
    const known = toldDates(guest);
    const newDays = known.map(([day]) => (day < from ? day : newDay(day)));
    // Dates that don't follow a new rule keep their day. If another date gets it, they take a day that is free now.
    const free = known.map(([day]) => day).filter((day) => !newDays.includes(day));
    const dates = known.map(([day, start], i) => {
      const isTaken = newDays.some((other, at) => other === day && at !== i);
      return [(newDays[i] === day && isTaken && free.pop()) || newDays[i], start];
    });
    update(tx, "bookings", id, { told_dates: JSON.stringify(Object.fromEntries(dates)) });
  }
}

/**
 * The dates that leave a series: all from a day on, or a single one, with its former start. A date that was deleted has no
 * day any more.
 */
type LeavingDates = { from: string } | { day: string | null; start: string };

interface GuestRow extends KnownDates {
  id: string;
  told: string | null;
  [column: string]: Value;
}

/**
 * Call this when dates leave the series `root` and go on as the task or series `id`. The guests of the series become
 * guests there, too, with what they know of these dates. So they hear only what really changes for them.
 */
export function passOnGuests(tx: Tx, root: string, id: string, dates: LeavingDates): void {
  const guests = tx.all<GuestRow>(
    "SELECT * FROM bookings WHERE task_id = ? AND told IS NOT 'cancelled' AND deleted_at IS NULL",
    root,
  );
  for (const { id: bookingId, ...guest } of guests) {
    const known = toldDates(guest);
    const leaves = ([day, start]: [string, string]) =>
      "from" in dates ? day >= dates.from : dates.day ? day === dates.day : start === dates.start;
    const leaving = known.filter(leaves);
    insert(tx, "bookings", {
      ...guest,
      task_id: id,
      ...("from" in dates
        ? { told_dates: JSON.stringify(Object.fromEntries(leaving)) }
        : knownAlone(guest, leaving[0]?.[1] ?? startBeyond(guest, dates))),
    });
    const staying = known.filter((date) => !leaves(date));
    update(tx, "bookings", bookingId, {
      told_dates: guest.told_dates && JSON.stringify(Object.fromEntries(staying)),
      told_repeat: guest.told_repeat && toldUntil(tx, root, guest.told_repeat, dates),
    });
  }
}

/** If the last dates leave a series, it hasn't ended for its guests, who hear there what becomes of these dates. */
function toldUntil(tx: Tx, root: string, told_repeat: string, dates: LeavingDates): string {
  const told = JSON.parse(told_repeat);
  const areLast = "from" in dates || (told.until && dates.day === told.until);
  const { until }: { until?: string | null } = JSON.parse(presentRepeat(tx, root) ?? "{}");
  return areLast && until ? JSON.stringify({ ...told, until }) : told_repeat;
}

const knownAlone = ({ told }: { told: string | null }, start: string | null) => ({
  told: told && start,
  told_dates: null,
  told_repeat: null,
});

/**
 * Guests know a date that is further away than all in the list, because they know how often the series repeats, and until
 * when.
 */
function startBeyond(guest: KnownDates, { day, start }: { day: string | null; start: string }) {
  const { until }: { until?: string | null } = JSON.parse(guest.told_repeat ?? "{}");
  const isBeyond = guest.told_dates && toldDates(guest).every(([, other]) => other < start);
  return day && isBeyond && !(until && until < day) ? start : null;
}
