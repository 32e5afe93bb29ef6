/** Lets runs wait, and decides whether they continue after it. */
import type { StepConfig, WorkflowStep } from "../../domain/api/workflows.ts";
import { DAY_MS } from "../../domain/durations.ts";
import { smsPhoneOf } from "../../domain/phone.ts";
import { Refusal } from "../core/refusal.ts";
import { type Tx, update } from "../core/store/account.ts";
import { timeAfter } from "../core/store/times.ts";
import { nextSendTime, timeToCall } from "../sending/workflow-times.ts";
import { comingSteps } from "./coming-steps.ts";
import {
  daytimeNeed,
  isForScheduledDay,
  isOfDays,
  MAX_DELAY_MS,
  reminderDeadline,
  runDeadline,
} from "./deadlines.ts";
import { leaveOut } from "./left-out.ts";
import type { Workflow } from "./rows.ts";
import {
  continueRun,
  endRun,
  holdRun,
  type Outcome,
  pauseRun,
  type Run,
  saveResult,
} from "./runs.ts";
import { clockTime, done, skipped } from "./steps/context.ts";
import { stopReason } from "./stop-reasons.ts";
import { recordOf, valuesOf } from "./values.ts";
import { endAfterLastMessage, type WaitLength, waitLength } from "./wait-length.ts";

export function endWithoutDate(tx: Tx, run: Run, step: WorkflowStep): void {
  saveResult(tx, run, step, skipped("There is no date in that field, so the run ended here."));
  endRun(tx, run, "skipped");
}

/** A date that comes from a record can change while a run waits for it, also to an earlier one. */
export const hasMovableDate = ({ until_date: date }: StepConfig) => date?.includes("{{");

const pausedUntil = (tx: Tx, until: string): Outcome => ({
  status: "paused",
  detail: `Until ${clockTime(tx, until)}`,
  error: null,
});

export function waitUntil(
  tx: Tx,
  run: Run,
  step: WorkflowStep,
  { until, output }: WaitLength,
): void {
  saveResult(tx, run, step, { ...pausedUntil(tx, until), output });
  const tomorrow = timeAfter(tx.now, DAY_MS);
  pauseRun(tx, run, until, hasMovableDate(step.config) && tomorrow < until ? tomorrow : until);
}

const isExpired = (tx: Tx, due: string): boolean => timeAfter(due, MAX_DELAY_MS) <= tx.now;
const STEP_GONE = "The step that it waited in is no longer there.";

/**
 * Continues a run that has waited or whose workflow was switched off, if it may continue now. Returns whether it does.
 */
export function resumeRun(tx: Tx, run: Run, workflow: Workflow): boolean {
  const { is_active, steps } = workflow;
  const waited = run.results.find(({ status }) => status === "paused");
  const step = waited && steps.find(({ id }) => id === waited.id);
  const dueTimes = dueTimesOf(tx, run, step);
  if (!dueTimes) return false;
  const { due, day } = dueTimes;
  const isTooLate = isExpired(tx, due);
  if (!is_active && !isTooLate) {
    holdRun(tx, run.id, due);
    return false;
  }
  const reason = step && stopReason(tx, run, step.config.stop_if ?? {});
  if (reason) {
    saveResult(tx, run, step, skipped(reason));
    return endAs(tx, run, "skipped");
  }
  if (isTooLate) {
    leaveOut(tx, workflow, [run], "late");
    return false;
  }
  if (waited) {
    if (!step) return endAs(tx, run, "failed", STEP_GONE);
    if (isOfDays(step.config)) run.has_waited_days = 1;
    const isForDay = isBeforeDate(step.config);
    const sendsUntil = setDeadline(tx, run, step.config, isForDay ? day : due, isForDay);
    run.due_at = due;
    update(tx, "workflow_runs", run.id, { due_at: due });
    const [next] = comingSteps(tx, run, steps, step.id);
    const earliest = earliestTimeFor(tx, run, next);
    if (earliest > tx.now && earliest < sendsUntil) {
      saveResult(tx, run, step, pausedUntil(tx, earliest));
      pauseRun(tx, run, due, earliest);
      return false;
    }
    saveResult(tx, run, step, done("The wait is over"));
  }
  update(tx, "workflow_runs", run.id, { status: "running", resumes_at: null, error: null });
  return true;
}

/** Sets until when the steps after a wait may write, and returns this time. */
function setDeadline(tx: Tx, run: Run, config: StepConfig, due: string, isForDay: boolean): string {
  const sends_until = isForDay
    ? reminderDeadline(tx, run, config, due)
    : runDeadline(tx, due, isForScheduledDay(run));
  Object.assign(run, { sends_until, is_for_day: Number(isForDay) });
  const { is_for_day, has_waited_days } = run;
  update(tx, "workflow_runs", run.id, { sends_until, is_for_day, has_waited_days });
  return sends_until;
}

/**
 * Call this if a wait for a date would have ended before it began. Its messages are sent at once while they are still right:
 * "See you tomorrow" until the date's own day begins, and "See you today" until that day ends. Messages for the day of a date
 * that has long passed aren't held back, because they may be about something that began then.
 */
export function setDeadlineForPassedDate(
  tx: Tx,
  run: Run,
  config: StepConfig,
  planned: string,
): void {
  const isLongOver = !config.until_offset_days && runDeadline(tx, planned, true) <= tx.now;
  const isForDay = isBeforeDate(config) && !isLongOver;
  setDeadline(tx, run, config, isForDay ? planned : tx.now, isForDay);
}

/** Until this time the run stays in its wait, so that replies, payments and moved appointments still count. */
function earliestTimeFor(tx: Tx, run: Run, { type }: Partial<WorkflowStep> = {}): string {
  if (type !== "send_sms" && type !== "send_email" && type !== "ilvy_call") return tx.now;
  const to = smsPhoneOf(valuesOf(tx, run).contact) ?? "";
  if (type === "ilvy_call") return timeToCall(tx, { to });
  const message = {
    channel: type === "send_sms" ? "text" : "email",
    to,
    until: run.sends_until,
    isForDay: run.is_for_day === 1,
    needsDaytime: daytimeNeed(tx, run),
    due: run.due_at ?? undefined,
  } as const;
  return new Date(nextSendTime(tx, tx.now, message)).toISOString();
}

/** Such waits lead to messages like "See you tomorrow", which are only right on one day. */
const isBeforeDate = ({ until_date, until_offset_days }: StepConfig): boolean =>
  until_date != null && (until_offset_days ?? 0) <= 0;

function endAs(...end: Parameters<typeof endRun>): false {
  endRun(...end);
  return false;
}

interface DueTimes {
  /** When the run was first able to continue. */
  due: string;
  /** The end of the wait, as the record says now. */
  day: string;
}

/** Returns undefined if the run isn't due yet, or has ended here. */
function dueTimesOf(tx: Tx, run: Run, step: WorkflowStep | undefined): DueTimes | undefined {
  const due = run.resumes_at ?? tx.now;
  if (!step) return { due, day: due };
  if (!hasMovableDate(step.config) || !recordOf(tx, run)) {
    if (due > tx.now) {
      // The run was checked for a date that its step no longer uses.
      continueRun(tx, run.id, due);
      return undefined;
    }
    const end = endAfterLastMessage(tx, run, step.config);
    if (!end || end <= tx.now || isExpired(tx, due)) return { due, day: due };
    saveResult(tx, run, step, pausedUntil(tx, end));
    pauseRun(tx, run, end);
    return undefined;
  }
  try {
    const length = waitLength(tx, run, step.config);
    if (length && length.until <= tx.now) {
      const { until: day } = length;
      // If the date is earlier now, the run counts as due from this moment. A date far in the past must not make it
      // expire.
      const [, since = day] = [day, due, tx.now].sort();
      return { due: since, day };
    }
    if (length) waitUntil(tx, run, step, length);
    else endWithoutDate(tx, run, step);
  } catch (error) {
    if (!(error instanceof Refusal)) throw error;
    endRun(tx, run, "failed", error.message);
  }
  return undefined;
}
