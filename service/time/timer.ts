/**
 * The one running timer of an account. Each desktop asks for it every minute, which sets `seen_at`, so that nights and
 * wrong clocks don't count as work. After some hours away, the user says whether they were work.
 */

import type { TimeEntryFields } from "../../domain/api/time.ts";
import { HOUR_MS } from "../../domain/durations.ts";
import { type Account, insert, type Tx, update } from "../core/store/account.ts";
import type { Db } from "../core/store/sqlite.ts";
import { canNote } from "../core/store/wait-until-free.ts";
import { addEntry, addToHistory, type EntryRow, secondsBetween } from "./entries.ts";

/** A longer absence ends the entry at the time when it began. */
const MAX_ABSENCE_MS = 10 * HOUR_MS;

const runningTimer = (db: Db): EntryRow | undefined =>
  db.get("SELECT * FROM time_entries WHERE duration_sec IS NULL");

/** Returns the ids of the new entry, and of the one that this has stopped. */
export function startTimer(tx: Tx, fields: TimeEntryFields): { running: string; stopped?: string } {
  const stopped = stopTimer(tx);
  const running = addEntry(tx, fields, { started_at: tx.now, seen_at: tx.now });
  return { running, stopped };
}

/** Stops the running timer, or only the one with the given id. Returns its id. */
export function stopTimer(tx: Tx, onlyId?: string): string | undefined {
  const timer = runningTimer(tx);
  if (!timer || (onlyId && onlyId !== timer.id)) return undefined;
  endEntry(tx, timer.id, timesUntil(tx.now, timer));
  return timer.id;
}

/** Stores that a desktop is running now. Returns the id of the running entry. */
export function refreshTimer(account: Account): string | undefined {
  const timer = runningTimer(account);
  if (!timer || !canNote(account)) return timer?.id;
  return account.write((tx) => {
    const times = timesUntil(tx.now, timer);
    if (times.seen_at !== tx.now) {
      endEntry(tx, timer.id, times);
      return undefined;
    }
    const last = timer.seen_at ?? timer.started_at;
    const isLong = Date.parse(tx.now) - Date.parse(last) > HOUR_MS;
    const away = isLong && { away_from: last, away_to: tx.now };
    update(tx, "time_entries", timer.id, { ...times, ...away });
    return timer.id;
  });
}

/** If the absence was no work, the entry ends where it began, and a new entry runs from its end. */
export function resolveAbsence(tx: Tx, id: string, wasWork: boolean): void {
  const timer = runningTimer(tx);
  if (timer?.id !== id || !timer.away_from || !timer.away_to) return;
  const { away_from, away_to, started_at } = timer;
  if (wasWork) {
    update(tx, "time_entries", id, NOT_AWAY);
    return;
  }
  endEntry(tx, id, { started_at, seen_at: away_from });
  const { contact_id, company_id, deal_id, description, is_billable, rate_minor, currency } = timer;
  const copied = {
    contact_id,
    company_id,
    deal_id,
    description,
    is_billable,
    rate_minor,
    currency,
  };
  insert(tx, "time_entries", { ...copied, started_at: away_to, seen_at: tx.now });
}

const NOT_AWAY = { away_from: null, away_to: null };

interface Times {
  started_at: string;
  /** The timer has run until then. */
  seen_at: string;
}

function timesUntil(now: string, { started_at, seen_at }: EntryRow): Times {
  const last = seen_at ?? started_at;
  const absence = Date.parse(now) - Date.parse(last);
  if (absence > MAX_ABSENCE_MS) return { started_at, seen_at: last };
  // If the clock was set back, the start moves with it, so that the time worked so far still counts.
  const start = new Date(Date.parse(started_at) + Math.min(absence, 0)).toISOString();
  return { started_at: start, seen_at: now };
}

function endEntry(tx: Tx, id: string, { started_at, seen_at }: Times): void {
  const duration_sec = secondsBetween(started_at, seen_at);
  update(tx, "time_entries", id, { ...NOT_AWAY, started_at, duration_sec, seen_at: null });
  addToHistory(tx, id);
}
