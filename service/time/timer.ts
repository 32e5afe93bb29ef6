/**
 * The one running timer of an account. Each desktop asks for it every minute, by which it is known to go on. So neither
 * the night that a computer slept through counts as work, nor a clock that was wrong. Whoever comes back after some hours
 * says whether they were work: it may have been a day at a customer's.
 */

import type { TimeEntryFields } from "../../domain/api/time.ts";
import { HOUR_MS } from "../../domain/durations.ts";
import { type Account, insert, type Tx, update } from "../ground/store/account.ts";
import type { Db } from "../ground/store/sqlite.ts";
import { canNote } from "../ground/store/unlocked.ts";
import { addEntry, type EntryRow, secondsBetween, tellWork } from "./entries.ts";

/** Nobody works for longer without their computer. */
const LONGEST_ABSENCE = 10 * HOUR_MS;

const runningTimer = (db: Db): EntryRow | undefined =>
  db.get("SELECT * FROM time_entries WHERE duration_sec IS NULL");

/** Answers the ids of the new entry and of the one whose timer it has stopped. */
export function startTimer(tx: Tx, fields: TimeEntryFields): { running: string; stopped?: string } {
  const stopped = stopTimer(tx);
  const running = addEntry(tx, fields, { started_at: tx.now, seen_at: tx.now });
  return { running, stopped };
}

/** Answers the id of the entry that was running, unless another one was meant. */
export function stopTimer(tx: Tx, meant?: string): string | undefined {
  const timer = runningTimer(tx);
  if (!timer || (meant && meant !== timer.id)) return undefined;
  end(tx, timer.id, timesAt(tx.now, timer));
  return timer.id;
}

/** Answers the id of the running entry, after ending it if everybody was away for too long. */
export function seeTimer(account: Account): string | undefined {
  const timer = runningTimer(account);
  if (!timer || !canNote(account)) return timer?.id;
  return account.write((tx) => {
    const times = timesAt(tx.now, timer);
    if (times.seen_at !== tx.now) {
      end(tx, timer.id, times);
      return undefined;
    }
    const last = timer.seen_at ?? timer.started_at;
    const isAsked = Date.parse(tx.now) - Date.parse(last) > HOUR_MS;
    const away = isAsked && { away_from: last, away_to: tx.now };
    update(tx, "time_entries", timer.id, { ...times, ...away });
    return timer.id;
  });
}

/** Where it was no work, the entry ends when they left, and its timer has run anew since they are back. */
export function answerAway(tx: Tx, id: string, wasWork: boolean): void {
  const timer = runningTimer(tx);
  if (timer?.id !== id || !timer.away_from || !timer.away_to) return;
  const { away_from, away_to, started_at } = timer;
  if (wasWork) {
    update(tx, "time_entries", id, NOT_AWAY);
    return;
  }
  end(tx, id, { started_at, seen_at: away_from });
  const { contact_id, company_id, deal_id, description, is_billable, rate_minor, currency } = timer;
  const same = { contact_id, company_id, deal_id, description, is_billable, rate_minor, currency };
  insert(tx, "time_entries", { ...same, started_at: away_to, seen_at: tx.now });
}

const NOT_AWAY = { away_from: null, away_to: null };

interface Times {
  started_at: string;
  /** Until then it has run. */
  seen_at: string;
}

function timesAt(now: string, { started_at, seen_at }: EntryRow): Times {
  const last = seen_at ?? started_at;
  const absence = Date.parse(now) - Date.parse(last);
  if (absence > LONGEST_ABSENCE) return { started_at, seen_at: last };
  // The clock was set back, and with it goes what has run so far.
  const start = new Date(Date.parse(started_at) + Math.min(absence, 0)).toISOString();
  return { started_at: start, seen_at: now };
}

function end(tx: Tx, id: string, { started_at, seen_at }: Times): void {
  const duration_sec = secondsBetween(started_at, seen_at);
  update(tx, "time_entries", id, { ...NOT_AWAY, started_at, duration_sec, seen_at: null });
  tellWork(tx, id);
}
