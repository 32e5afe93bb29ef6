/**
 * The one running timer of an account. While it runs, a job sees each minute that it still does. So neither the
 * night that the computer slept through counts as work, nor a clock that was wrong.
 */
import type { TimeEntryFields } from "../../domain/api/time.ts";
import { type JobHandlers, schedule, timeAfter, unschedule } from "../jobs/jobs.ts";
import { type Tx, update } from "../store/account.ts";
import type { Db } from "../store/sqlite.ts";
import { addEntry, type EntryRow, secondsBetween } from "./entries.ts";

const SEEN = { kind: "time.seen", key: "" };
const MINUTE = 60_000;
/** A day's work away from the computer counts, a night doesn't. */
const LONGEST_ABSENCE = 10 * 60 * MINUTE;

export function runningTimer(db: Db): EntryRow | undefined {
  return db.get<EntryRow>("SELECT * FROM time_entries WHERE duration_sec IS NULL");
}

/** Answers the ids of the new entry and of the one whose timer it has stopped. */
export function startTimer(tx: Tx, fields: TimeEntryFields): { running: string; stopped?: string } {
  const stopped = stopTimer(tx);
  const running = addEntry(tx, fields, { started_at: tx.now, seen_at: tx.now });
  schedule(tx, { ...SEEN, dueAt: MINUTE });
  return { running, stopped };
}

/** Answers the id of the entry that was running. */
export function stopTimer(tx: Tx): string | undefined {
  const timer = runningTimer(tx);
  if (!timer) return undefined;
  end(tx, timer.id, seen(timer, tx.now));
  unschedule(tx, SEEN.kind, SEEN.key);
  return timer.id;
}

export const timerJobs: JobHandlers = {
  [SEEN.kind]: {
    run: () => (tx) => {
      const timer = runningTimer(tx);
      if (!timer) return;
      const { wasAway, ...times } = seen(timer, tx.now);
      if (wasAway) return end(tx, timer.id, times);
      update(tx, "time_entries", timer.id, times);
      schedule(tx, { ...SEEN, dueAt: MINUTE });
    },
  },
};

interface Times {
  started_at: string;
  /** Until then it has run. */
  seen_at: string;
}

function seen({ started_at, seen_at }: EntryRow, now: string): Times & { wasAway: boolean } {
  const last = seen_at ?? started_at;
  const absence = Date.parse(now) - Date.parse(last);
  if (absence > LONGEST_ABSENCE) return { started_at, seen_at: last, wasAway: true };
  // The clock was set back, and with it goes what has run so far.
  const start = absence < 0 ? timeAfter(started_at, absence) : started_at;
  return { started_at: start, seen_at: now, wasAway: false };
}

function end(tx: Tx, id: string, { started_at, seen_at }: Times): void {
  const duration_sec = secondsBetween(started_at, seen_at);
  update(tx, "time_entries", id, { started_at, duration_sec, seen_at: null });
}
