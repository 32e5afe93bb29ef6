/** Computes when it is too late for a run, or for its messages. */
import { DAY_MS, HOUR_MS } from "../../domain/durations.ts";
import { nextFire } from "../../domain/workflows/schedule.ts";
import { zonedTimeToInstant } from "../../domain/zones.ts";
import { accountZone } from "../core/settings/zone.ts";
import type { Tx } from "../core/store/account.ts";
import { timeAfter } from "../core/store/times.ts";
import { isMessage } from "./causes.ts";
import { findWorkflow } from "./rows.ts";
import type { Run } from "./runs.ts";

/** Runs and messages that are delayed for longer than this are dropped. */
export const MAX_DELAY_MS = 7 * DAY_MS;

/** A run that begins shortly before midnight gets this time, too, because sending to hundreds takes a while. */
const MIN_TIME_TO_SEND_MS = HOUR_MS;

/** Returns until when a run may write: until midnight if its messages are only right on that day. */
export function runDeadline(tx: Tx, due: string, isForDay: boolean): string {
  if (!isForDay) return timeAfter(due, MAX_DELAY_MS);
  const zone = accountZone(tx);
  const day = Temporal.Instant.from(due).toZonedDateTimeISO(zone).toPlainDate();
  const midnight = zonedTimeToInstant(`${day.add({ days: 1 })}`, "00:00", zone);
  return new Date(Math.max(midnight, Date.parse(due) + MIN_TIME_TO_SEND_MS)).toISOString();
}

/**
 * Returns until when a message may be sent. Replies count from the time of the message that they answer, notices to
 * others don't. Messages of a schedule may wait until it runs again.
 */
export function messageDeadline(tx: Tx, run: Run, isAnswer: boolean): string {
  const { sends_until, triggered_by, is_for_day, workflow_id } = run;
  const counts = isAnswer || !isMessage(triggered_by);
  const last = (counts && sends_until) || timeAfter(tx.now, MAX_DELAY_MS);
  if (triggered_by !== "schedule" || is_for_day || last <= tx.now) return last;
  const schedule = findWorkflow(tx, workflow_id)?.trigger_config;
  const next = schedule && nextFire(schedule, Date.parse(tx.now));
  return next ? new Date(next).toISOString() : timeAfter(tx.now, MAX_DELAY_MS);
}

export const TOO_LATE = "Left out: it was too late for this by then.";
