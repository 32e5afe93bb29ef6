/** When it is too late for what a run does. */
import { DAY_MS, HOUR_MS } from "../../domain/durations.ts";
import { nextFire } from "../../domain/workflows/schedule.ts";
import { zonedTimeToInstant } from "../../domain/zones.ts";
import { accountZone } from "../ground/settings/zone.ts";
import type { Tx } from "../ground/store/account.ts";
import { timeAfter } from "../ground/store/times.ts";
import { isMessage } from "./causes.ts";
import { findWorkflow } from "./rows.ts";
import type { Run } from "./runs.ts";

/** What is held for longer than this past its time is better not done at all. */
export const LONGEST_HELD = 7 * DAY_MS;

/** What is due shortly before midnight, for hundreds of people, takes a while. */
const JUST_AFTER = HOUR_MS;

/** Returns until when a run may write that was due at this time. What belongs to a day would mislead on the next one. */
export function lastMoment(tx: Tx, due: string, isForDay: boolean): string {
  if (!isForDay) return timeAfter(due, LONGEST_HELD);
  const zone = accountZone(tx);
  const day = Temporal.Instant.from(due).toZonedDateTimeISO(zone).toPlainDate();
  const midnight = zonedTimeToInstant(`${day.add({ days: 1 })}`, "00:00", zone);
  return new Date(Math.max(midnight, Date.parse(due) + JUST_AFTER)).toISOString();
}

/**
 * Returns until when a message may go that the run writes now. An answer is as old as the letter that it answers, while
 * others want to hear of each letter that comes in late. What a schedule has written on its day waits for open hours and
 * for room until the schedule writes again.
 */
export function untilFor(tx: Tx, run: Run, isAnswer: boolean): string {
  const { sends_until, triggered_by, is_for_day, workflow_id } = run;
  const counts = isAnswer || !isMessage(triggered_by);
  const last = (counts && sends_until) || timeAfter(tx.now, LONGEST_HELD);
  if (triggered_by !== "schedule" || is_for_day || last <= tx.now) return last;
  const schedule = findWorkflow(tx, workflow_id)?.trigger_config;
  const next = schedule && nextFire(schedule, Date.parse(tx.now));
  return next ? new Date(next).toISOString() : timeAfter(tx.now, LONGEST_HELD);
}

export const TOO_LATE = "Left out: it was too late for this by then.";
