/** Says in emails and texts what has changed about the dates of a series. */
import type { Account } from "../core/store/account.ts";
import { datesBesideRule, type MovedDate } from "./compare-dates.ts";
import { toldDates } from "./known-dates.ts";
import { locationForGuest } from "./places.ts";
import { knowsLaterDates, toldRule } from "./repeat-rule.ts";
import type { Booking } from "./rows.ts";
import { nextDate } from "./series-dates.ts";
import { describeStart, describeTimes } from "./times.ts";

export const HAS_NEW_LOCATION = "has a new place.";
export const HAS_MOVED = "has moved. The new time is:";
/** If more dates have changed in the same way, the message names only the first ones. */
export const MAX_DATES = 3;

/** Names appointments that the customer may otherwise think to be cancelled or moved with the others. */
export const keptLines = (
  account: Account,
  booking: Booking,
  what: string,
  from: string,
): string[] =>
  datesBesideRule(account, booking, from).map(
    (start) => `${what} on ${describeStart(account, booking, start)} takes place.`,
  );

/** Names each date. If all later ones have changed alike, says so, also of those that are too far away to be compared. */
export function changeLines(
  account: Account,
  booking: Booking,
  what: string,
  moved: MovedDate[],
): string[] {
  const lineOn = (time: string, words: string) =>
    `${what} on ${describeStart(account, booking, time)} ${words}`;
  const [, , third, ...later] = moved;
  const last = later.at(-1);
  const areAlike = third && last && later.every((date) => isAlike(third, date));
  // If other dates come in between, the customer couldn't tell which ones are meant.
  const isSummed =
    areAlike && later.length > 1 && (third.to || !nextDate(account, booking, third.from));
  const lines = (isSummed ? moved.slice(0, MAX_DATES) : moved).flatMap(({ from, to, place }) => {
    if (!to) return [lineOn(from, "is cancelled.")];
    const where = place ? [`Where: ${locationForGuest(place)}`] : [];
    if (to === from) return [lineOn(from, HAS_NEW_LOCATION), ...where];
    return [lineOn(from, HAS_MOVED), describeTimes(account, booking, to), ...where];
  });
  if (isSummed && third.to) return [...lines, `So it is with ${later.length} later dates.`];
  const lastNamed = isSummed ? third : moved.at(-1);
  if (!lastNamed || !(isSummed || endsEarlier(account, booking, lastNamed))) return lines;
  return [
    ...lines,
    `So it is with all later dates${toldRule(account, booking, lastNamed.from)}.`,
    ...keptLines(account, booking, what, lastNamed.from),
  ];
}

/** Whether a series ends with this change, although its guest expects dates after the last one that is stored. */
function endsEarlier(account: Account, booking: Booking, { from, to }: MovedDate): boolean {
  const [day, start] = toldDates(booking).sort().at(-1) ?? [];
  return (
    !to && start === from && knowsLaterDates(booking, day) && !nextDate(account, booking, from)
  );
}

const isAlike = (first: MovedDate, { from, to, place }: MovedDate): boolean =>
  first.to ? first.to === first.from && to === from && place === first.place : !to;
