/** How long a run waits, and why it may end there. */
import type { StepConfig, StopIf, WorkflowStep } from "../../domain/api/workflows.ts";
import { nextTime } from "../../domain/due-times.ts";
import { LONGEST_INLINE_WAIT } from "../../domain/workflows/waits.ts";
import { dateKeyInZone, zonedTimeToInstant } from "../../domain/zones.ts";
import { shownContact } from "../contacts/contacts.ts";
import { Refusal, refuse } from "../ground/refusal.ts";
import { hasMeetingSince, hasWrittenSince } from "../ground/sending/answers.ts";
import { accountZone } from "../ground/settings/zone.ts";
import { type Tx, update } from "../ground/store/account.ts";
import { timeAfter } from "../ground/store/times.ts";
import { LONGEST_HELD, lastMoment } from "./late.ts";
import type { Workflow } from "./rows.ts";
import { endRun, goOn, hold, keepResult, park, type Run } from "./runs.ts";
import { clockTime, contactOf, done, fill, skipped } from "./steps/acting.ts";
import { recordOf, valuesOf } from "./values.ts";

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

const DAY = 86_400_000;
/** A date from a record can be moved while a run waits for it, also to an earlier one. */
export const isMovable = ({ until_date: date }: StepConfig) => date?.includes("{{");

export function waitUntil(tx: Tx, run: Run, step: WorkflowStep, { until, output }: Length): void {
  const detail = `Until ${clockTime(tx, until)}`;
  keepResult(tx, run, step, { status: "paused", detail, error: null, output });
  const tomorrow = timeAfter(tx.now, DAY);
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
    keepResult(tx, run, step, reason ? skipped(reason) : done("The wait is over"));
    if (reason) return endedAs(tx, run, "skipped");
    const isForDay = isBeforeDate(step.config);
    run.is_for_day = Number(isForDay);
    run.sends_until = isForDay
      ? lastMoment(tx, day, true)
      : lastMoment(tx, due, run.triggered_by === "schedule");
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
  const now = Date.parse(tx.now);
  const { until_date: date, until_time: time } = config;
  if (date != null) {
    const day = dayIn(fill(date, valuesOf(tx, run)), zone);
    if (!day) return undefined;
    const due = day.add({ days: config.until_offset_days ?? 0 });
    return zonedTimeToInstant(due.toString(), time || "09:00", zone);
  }
  if (time) return nextTime({ zone, time }, now);
  return now + (config.delay_seconds ?? 0) * 1_000;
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

/** What has happened since the run began, of what is to end it. */
function whyStop(db: Tx, run: Run, { reply, meeting, optout }: StopIf): string | undefined {
  if (run.entity_id && !recordOf(db, run)) return "The record that it was about was deleted.";
  const id = contactOf({ values: valuesOf(db, run) });
  if (!id) return undefined;
  const { created_at: since } = run;
  if (reply && hasWrittenSince(db, id, since)) return "They replied.";
  if (meeting && hasMeetingSince(db, id, since)) return "They booked a meeting.";
  const hasOptedOut = () => shownContact(db, id).unsubscribed_channels.length > 0;
  return optout && hasOptedOut() ? "They opted out." : undefined;
}
