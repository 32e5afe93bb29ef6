/**
 * Finds open times for booking pages. A calendar with hundreds of series takes seconds to search. So the days are
 * searched in chunks, with pauses for other requests, and once for all who ask at the same time.
 */
import { setImmediate } from "node:timers/promises";
import type { MeetingType } from "../../domain/api/calendar.ts";
import { limitPerCaller, MAX_TURN_MS } from "../core/http/limit-per-caller.ts";
import type { Account } from "../core/store/account.ts";
import { findOpenTimes } from "./bookings.ts";
import { addDays, bookableDays, type Days } from "./open-times.ts";

const TIMEOUT_MS = 60_000;
/** Each chunk also reads some days before and after it, so smaller ones don't pay. */
const MIN_DAYS = 7;
const inTurn = limitPerCaller({ maxMs: TIMEOUT_MS });
const running = new WeakMap<Account, Map<string, Promise<number[]>>>();

/** Returns epoch milliseconds. `moved` is the meeting that is to be moved. */
export async function findOpenTimesInChunks(
  account: Account,
  type: MeetingType,
  asked: Days,
  moved?: string,
): Promise<number[]> {
  const days = bookableDays(type, asked, account.now().getTime());
  const searches = running.get(account) ?? new Map<string, Promise<number[]>>();
  running.set(account, searches);
  const key = JSON.stringify([type, days, moved]);
  const sameSearch = searches.get(key);
  if (sameSearch) return sameSearch;
  const found = inTurn(account.id, () => searchInChunks(account, type, days, moved));
  searches.set(key, found);
  return found.finally(() => searches.delete(key));
}

async function searchInChunks(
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
    found.push(...findOpenTimes(account, type, { from: first, to: last }, now, moved));
    const tookLong = performance.now() - start > MAX_TURN_MS / 2;
    length = tookLong ? Math.max(MIN_DAYS, length / 2) : length * 2;
    first = addDays(last, 1);
    if (first <= to) await setImmediate();
  }
  return found;
}
