/** Computes when it is too late for a run, or for its messages. */
import type { ActionType, StepConfig } from "../../domain/api/workflows.ts";
import { nextOpenTime } from "../../domain/due-times.ts";
import { DAY_MS, HOUR_MS } from "../../domain/durations.ts";
import { DAYTIME, mayBeNear } from "../../domain/quiet-hours.ts";
import { wholeDaysOf } from "../../domain/whole-days.ts";
import { nextFire } from "../../domain/workflows/schedule.ts";
import { isShortWait } from "../../domain/workflows/waits.ts";
import { zonedTimeToInstant } from "../../domain/zones.ts";
import { accountZone } from "../core/settings/zone.ts";
import type { Tx } from "../core/store/account.ts";
import { CAN_WAIT } from "../core/store/change.ts";
import type { About } from "../core/store/messages.ts";
import { timeAfter } from "../core/store/times.ts";
import type { MaxWait } from "../sending/replies-fetched.ts";
import { hasSetHours, isLate, nextSendTime } from "../sending/workflow-times.ts";
import { isMessage } from "./causes.ts";
import { findWorkflow } from "./rows.ts";
import type { Run } from "./runs.ts";
import { fill } from "./steps/context.ts";
import { valuesOf } from "./values.ts";

/** The steps that reach people. */
export const MESSAGE_STEPS: ActionType[] = ["send_sms", "send_email", "ilvy_call"];

/** Runs and messages that are delayed for longer than this are dropped. */
export const MAX_DELAY_MS = 7 * DAY_MS;

/** A run that begins shortly before midnight gets this time, too, because sending to hundreds takes a while. */
const MIN_TIME_TO_SEND_MS = HOUR_MS;

/** Returns until when a run may write: until midnight if its messages are only right on that day. */
export function runDeadline(tx: Tx, due: string, isForDay: boolean): string {
  if (!isForDay) return timeAfter(due, MAX_DELAY_MS);
  return new Date(
    Math.max(midnightAfter(tx, due, 1), Date.parse(due) + MIN_TIME_TO_SEND_MS),
  ).toISOString();
}

/**
 * Returns until when a run may write that was planned for the day of a date, or for some days before. If it is too late for the
 * planned day, messages such as "Bring your papers" are still right until the date's own day begins.
 */
export function reminderDeadline(
  tx: Tx,
  run: Run,
  { until_date, until_offset_days: offset }: StepConfig,
  planned: string,
): string {
  const start = startTime(tx, fill(until_date ?? "", valuesOf(tx, run)));
  // "See you today" is wrong once the appointment has begun, unless the run began even later.
  if (start && planned < start && run.created_at < start && !offset) return start;
  const endOfDay = runDeadline(tx, planned, true);
  if (endOfDay > tx.now || !offset) return endOfDay;
  return new Date(midnightAfter(tx, planned, -offset)).toISOString();
}

/** Returns the time of an appointment, but nothing for whole days. */
function startTime(tx: Tx, date: string): string | undefined {
  // A text field may contain anything, such as "Tuesday".
  if (!date.includes("T") || Number.isNaN(Date.parse(date))) return undefined;
  const isWholeDay = wholeDaysOf({ due_at: date }, accountZone(tx));
  return isWholeDay ? undefined : new Date(date).toISOString();
}

function midnightAfter(tx: Tx, time: string, days: number): number {
  const zone = accountZone(tx);
  const day = Temporal.Instant.from(time).toZonedDateTimeISO(zone).toPlainDate();
  return zonedTimeToInstant(`${day.add({ days })}`, "00:00", zone);
}

/** Returns whether the run has waited for an appointment, or for a time before one, that has begun by now. */
export function hasAppointmentBegun(tx: Tx, run: Run): boolean {
  const { until_date, until_offset_days: offset } = lastWait(tx, run) ?? {};
  if (!until_date || (offset ?? 0) > 0) return false;
  const start = startTime(tx, fill(until_date, valuesOf(tx, run)));
  return start !== undefined && start <= tx.now;
}

/** Returns whether a wait takes a day or longer. */
export const isOfDays = ({ until_date, delay_seconds }: StepConfig): boolean =>
  until_date != null || (delay_seconds ?? 0) * 1_000 >= DAY_MS;

/** What a schedule writes belongs to the day on which it ran, unless the run has waited for days since. */
export const isForScheduledDay = ({ triggered_by, has_waited_days }: Run): boolean =>
  triggered_by === "schedule" && !has_waited_days;

/** Returns how long a run waits for replies that can't be fetched yet, if one of them would end it after this wait. */
export function maxWaitForReplies(run: Run, wait: StepConfig): MaxWait | undefined {
  const { reply, optout } = wait.stop_if ?? {};
  if (!reply && !optout) return undefined;
  const isForDay = wait.until_date != null || (isForScheduledDay(run) && !isOfDays(wait));
  return isForDay ? "half an hour" : "a day";
}

/**
 * Returns until when a message may be sent. Replies count from the time of the message that they answer, notices to
 * others don't, unless they are for a certain day. Messages of a schedule may wait until it runs again.
 */
export function messageDeadline(tx: Tx, run: Run, isAnswer: boolean): string {
  const { sends_until, triggered_by, is_for_day, workflow_id } = run;
  const counts = isAnswer || is_for_day || !isMessage(triggered_by);
  const last = (counts && sends_until) || timeAfter(tx.now, MAX_DELAY_MS);
  if (!isForScheduledDay(run) || is_for_day || last <= tx.now) return last;
  const schedule = findWorkflow(tx, workflow_id)?.trigger_config;
  const next = schedule && nextFire(schedule, Date.parse(tx.now));
  return next ? new Date(next).toISOString() : timeAfter(tx.now, MAX_DELAY_MS);
}

/**
 * Returns whether a text of this run has to wait for the day. Answers within the hour don't, and neither does what a person
 * has started or planned for an hour of the night, such as a schedule at 6:30 for the staff.
 */
export function daytimeNeed(tx: Tx, run: Run): About["needsDaytime"] {
  const { triggered_by, due_at, has_waited_days, causes } = run;
  if (isLate(tx, due_at)) return "everywhere";
  const wait = lastWait(tx, run);
  const hasChosenHour = wait
    ? wait.until_time || wait.until_date != null
    : triggered_by === "schedule";
  if (hasChosenHour) {
    const planned = Date.parse(due_at ?? tx.now);
    return nextOpenTime(DAYTIME, planned, accountZone(tx)) === planned ? "abroad" : undefined;
  }
  const canWait = triggered_by === "schedule" || has_waited_days || causes.includes(CAN_WAIT);
  return canWait ? "everywhere" : undefined;
}

function lastWait(tx: Tx, { workflow_id, results }: Run): StepConfig | undefined {
  const steps = findWorkflow(tx, workflow_id)?.steps ?? [];
  return results
    .filter(({ type }) => type === "delay")
    .map(({ id }) => steps.find((step) => step.id === id)?.config ?? {})
    .findLast((config) => !isShortWait(config));
}

/** Texts of a schedule wait for people abroad until it is day there, which may be on another day. */
export const isAbroad = (tx: Tx, to: string): boolean =>
  !to.includes("@") && !mayBeNear(to, tx.now, accountZone(tx));

/**
 * "Open today" is wrong tomorrow. So a text of a schedule that was held up until night is left out, unless the shop has set
 * hours for which its texts wait.
 */
export function hasMissedDay(tx: Tx, run: Run, to: string, planned: string | null): boolean {
  const { sends_until, is_for_day } = run;
  if (!sends_until || is_for_day || !isForScheduledDay(run)) return false;
  if (!isLate(tx, planned) || hasSetHours(tx) || isAbroad(tx, to)) return false;
  const message = { channel: "text", to, needsDaytime: "everywhere" } as const;
  return nextSendTime(tx, tx.now, message) >= Date.parse(sends_until);
}

export const TOO_LATE = "Left out: it was too late for this by then.";
