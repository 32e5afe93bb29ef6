/**
 * The open times of long periods, as pages offer them. A calendar with hundreds of series takes seconds to look through, so
 * it is done in portions, between which others get their turn, and once for all who ask at the same time.
 */
import { setImmediate } from "node:timers/promises";
import type { MeetingType } from "../../domain/api/calendar.ts";
import { LONGEST_TURN, turns } from "../ground/http/turns.ts";
import type { Account } from "../ground/store/account.ts";
import { openStarts } from "./bookings.ts";
import { addDays, bookableDays, type Days } from "./open-times.ts";

const LONGEST = 60_000;
/** Days. Each portion looks through some before and after it, too. */
const SHORTEST_PORTION = 7;
const inTurn = turns({ longest: LONGEST });
const underWay = new WeakMap<Account, Map<string, Promise<number[]>>>();

/** In epoch milliseconds; without a meeting that is to be moved. */
export async function offeredTimes(
  account: Account,
  type: MeetingType,
  asked: Days,
  moved?: string,
): Promise<number[]> {
  const days = bookableDays(type, asked, account.now().getTime());
  const theirs = underWay.get(account) ?? new Map<string, Promise<number[]>>();
  underWay.set(account, theirs);
  const key = JSON.stringify([type, days, moved]);
  const known = theirs.get(key);
  if (known) return known;
  const found = inTurn(account.id, () => lookThrough(account, type, days, moved));
  theirs.set(key, found);
  return found.finally(() => theirs.delete(key));
}

async function lookThrough(
  account: Account,
  type: MeetingType,
  { from, to }: Days,
  moved?: string,
): Promise<number[]> {
  const now = account.now().getTime();
  const found: number[] = [];
  let length = 28;
  for (let first = from; first <= to; ) {
    const end = addDays(first, length);
    const last = end <= to ? addDays(end, -1) : to;
    const start = performance.now();
    found.push(...openStarts(account, type, { from: first, to: last }, now, moved));
    const tookLong = performance.now() - start > LONGEST_TURN / 2;
    length = tookLong ? Math.max(SHORTEST_PORTION, length / 2) : length * 2;
    first = addDays(last, 1);
    if (first <= to) await setImmediate();
  }
  return found;
}
