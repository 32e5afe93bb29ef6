/** How long a run waits, and why it may end there. */

import type { StepConfig, WorkflowStep } from "../../domain/api/workflows.ts";
import { nextTime } from "../../domain/due-times.ts";
import { DAY_MS } from "../../domain/durations.ts";
import { smsPhoneOf } from "../../domain/phone.ts";
import { LONGEST_INLINE_WAIT } from "../../domain/workflows/waits.ts";
import { dateKeyInZone, zonedTimeToInstant } from "../../domain/zones.ts";
import { Refusal, refuse } from "../ground/refusal.ts";
import { accountZone } from "../ground/settings/zone.ts";
import { type Tx, update } from "../ground/store/account.ts";
import { timeAfter } from "../ground/store/times.ts";
import { openFrom, timeToCall } from "../sending/placing.ts";
import { LONGEST_HELD, lastMoment } from "./late.ts";
import { intoArm, nextFor } from "./place.ts";
import type { Workflow } from "./rows.ts";
import { endRun, goOn, hold, keepResult, type Outcome, park, type Run } from "./runs.ts";
import { lastLeaves } from "./sent.ts";
import { clockTime, done, fill, skipped } from "./steps/acting.ts";
import { whyStop } from "./stopping.ts";
import { isMet, recordOf, valuesOf } from "./values.ts";

interface Length {
  until: string;
  /** It doesn't count as waiting, and nobody looks at the contact again. */
  isShort: boolean;
  output: object;
}

/** Nothing where the contact has no date in that field. */
export function lengthOf(tx: Tx, run: Run, config: StepConfig): Length | undefined {
  const end = endOfWait(tx, run, config);
  if (end === undefined) return undefined;
  const delay_seconds = Math.max(0, Math.ceil((end - Date.parse(tx.now)) / 1_000));
  const isUntil = config.until_date != null || Boolean(config.until_time);
  const isShort = !isUntil && delay_seconds <= LONGEST_INLINE_WAIT;
  const output = { delay_seconds, resumed_from: isShort ? "inline" : "cron" };
  return { until: new Date(end).toISOString(), isShort, output };
}

export function endWithoutDate(tx: Tx, run: Run, step: WorkflowStep): void {
  keepResult(tx, run, step, skipped("There is no date in that field, so the run ended here."));
  endRun(tx, run, "skipped");
}

/** A date from a record can be moved while a run waits for it, also to an earlier one. */
export const isMovable = ({ until_date: date }: StepConfig) => date?.includes("{{");

const waiting = (tx: Tx, until: string): Outcome => ({
  status: "paused",
  detail: `Until ${clockTime(tx, until)}`,
  error: null,
});

export function waitUntil(tx: Tx, run: Run, step: WorkflowStep, { until, output }: Length): void {
  keepResult(tx, run, step, { ...waiting(tx, until), output });
  const tomorrow = timeAfter(tx.now, DAY_MS);
  park(tx, run, until, isMovable(step.config) && tomorrow < until ? tomorrow : until);
}

const EXPIRED = "Its time had passed by more than 7 days, so it was closed.";
const STEP_GONE = "The step that it waited in is no longer there.";

/** Whether a run goes on that has waited, or whose workflow is switched off. */
export function wakes(tx: Tx, run: Run, { is_active, steps }: Workflow): boolean {
  const waited = run.results.find(({ status }) => status === "paused");
  const step = waited && steps.find(({ id }) => id === waited.id);
  const come = whatHasCome(tx, run, step);
  if (!come) return false;
  const { due, day } = come;
  if (timeAfter(due, LONGEST_HELD) <= tx.now) return endedAs(tx, run, "expired", EXPIRED);
  if (!is_active) {
    hold(tx, run.id, due);
    return false;
  }
  if (waited) {
    if (!step) return endedAs(tx, run, "failed", STEP_GONE);
    const reason = whyStop(tx, run, step.config.stop_if ?? {});
    if (reason) {
      keepResult(tx, run, step, skipped(reason));
      return endedAs(tx, run, "skipped");
    }
    const isForDay = isBeforeDate(step.config);
    run.is_for_day = Number(isForDay);
    run.sends_until = isForDay
      ? lastMoment(tx, day, true)
      : lastMoment(tx, due, run.triggered_by === "schedule");
    const opens = opensFor(tx, run, nextAction(tx, run, steps, step) ?? {});
    if (opens > tx.now && opens < run.sends_until) {
      keepResult(tx, run, step, waiting(tx, opens));
      park(tx, run, due, opens);
      return false;
    }
    keepResult(tx, run, step, done("The wait is over"));
  }
  const { sends_until, is_for_day } = run;
  update(tx, "workflow_runs", run.id, {
    status: "running",
    resumes_at: null,
    sends_until,
    is_for_day,
    error: null,
  });
  return true;
}

/** The step that the run comes to, through branches as they decide now. */
function nextAction(tx: Tx, run: Run, steps: WorkflowStep[], { id = "" }: WorkflowStep) {
  let after = id;
  for (;;) {
    const step = nextFor(steps, { ...run, after_step: after });
    if (step?.type !== "branch") return step;
    after = intoArm(step, isMet(tx, step.config.condition, run) ? "then" : "else");
  }
}

/**
 * Returns when the step may reach somebody. Until then the run stays in its wait, so that what happens meanwhile still counts:
 * they answer, pay, or move their appointment.
 */
function opensFor(tx: Tx, run: Run, { type }: Partial<WorkflowStep> = {}): string {
  if (type === "ilvy_call") {
    return timeToCall(tx, { to: smsPhoneOf(valuesOf(tx, run).contact) ?? "" });
  }
  if (type !== "send_sms" && type !== "send_email") return tx.now;
  const day = { until: run.sends_until, isForDay: run.is_for_day === 1 };
  return new Date(openFrom(tx, tx.now, day)).toISOString();
}

/** On the date, or some days before it: "See you tomorrow" is true on one day only. */
const isBeforeDate = ({ until_date, until_offset_days }: StepConfig): boolean =>
  until_date != null && (until_offset_days ?? 0) <= 0;

function endedAs(...end: Parameters<typeof endRun>): false {
  endRun(...end);
  return false;
}

interface Come {
  /** Since when it could go on. */
  due: string;
  /** The time that it waited for, which may have been moved. */
  day: string;
}

/** Nothing where the time of a run hasn't come, or it ends here. */
function whatHasCome(tx: Tx, run: Run, step: WorkflowStep | undefined): Come | undefined {
  const due = run.resumes_at ?? tx.now;
  if (!step) return { due, day: due };
  if (!isMovable(step.config) || !recordOf(tx, run)) {
    if (due <= tx.now) return { due, day: due };
    // It was looked at for a date that the step no longer has.
    goOn(tx, run.id, due);
    return undefined;
  }
  try {
    const length = lengthOf(tx, run, step.config);
    if (length && length.until <= tx.now) {
      const { until: day } = length;
      // Brought forward, it has come just now. Moved far into the past, it is no reason to close the run.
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

function endOfWait(tx: Tx, run: Run, config: StepConfig): number | undefined {
  const zone = accountZone(tx);
  const { until_date: date, until_time: time } = config;
  if (date != null) {
    const day = dayIn(fill(date, valuesOf(tx, run)), zone);
    if (!day) return undefined;
    const due = day.add({ days: config.until_offset_days ?? 0 });
    return zonedTimeToInstant(due.toString(), time || "09:00", zone);
  }
  // If the message before this wait goes on Monday, "a day later" is Tuesday.
  const start = Date.parse(lastLeaves(tx, run));
  if (time) return nextTime({ zone, time }, start);
  return start + (config.delay_seconds ?? 0) * 1_000;
}

function dayIn(text: string, zone: string): Temporal.PlainDate | undefined {
  if (!text) return undefined;
  try {
    const day = text.includes("T") ? dateKeyInZone(Date.parse(text), zone) : text;
    return Temporal.PlainDate.from(day, { overflow: "reject" });
  } catch {
    throw refuse("INVALID_BODY", `"${text.slice(0, 80)}" is not a date such as 2027-03-08`);
  }
}
