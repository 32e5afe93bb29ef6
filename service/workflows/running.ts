/**
 * Takes a run from step to step. Each acts in a transaction of its own, which also keeps how far the run has come: however
 * the service ends, no step is done twice and none is left out. Where others act, nobody may know; then the run says so.
 */
import type { WorkflowStep } from "../../domain/api/workflows.ts";
import { unreachedBy } from "../ground/jobs/attempt.ts";
import type { Job, JobHandler, Work } from "../ground/jobs/jobs.ts";
import { Refusal } from "../ground/refusal.ts";
import type { Account, Actor, Tx } from "../ground/store/account.ts";
import { actingAs, causedBy } from "../ground/store/acting.ts";
import { MAY_BE_DONE } from "../ground/store/restored.ts";
import type { Db } from "../ground/store/sqlite.ts";
import { unlocked } from "../ground/store/unlocked.ts";
import { hasHeard } from "../sending/heard.ts";
import { intoArm, nextFor } from "./place.ts";
import { findWorkflow, type Workflow } from "./rows.ts";
import { askOthers, endRun, findRun, goOn, keepResult, type Outcome, type Run } from "./runs.ts";
import { actingFor, clockTime, done } from "./steps/acting.ts";
import { ACTS, isOutside } from "./steps/index.ts";
import { isMet, recordOf } from "./values.ts";
import { endWithoutDate, lengthOf, waitUntil, wakes } from "./waits.ts";

export interface Payload {
  id: string;
  /** How often nobody was reached by the step that it has come to. */
  tries?: number;
}

/** For a run that was cut off: by the end of the service, or by a copy of the account's file that was brought back. */
export const endings: Pick<JobHandler<Payload>, "uncertain" | "broughtBack"> = {
  uncertain(tx, { id }) {
    const there = standing(tx, id);
    const step = there && nextFor(there.workflow.steps, there.run);
    if (step && !settle(tx, there, step, failed(UNKNOWN))) goOn(tx, id);
  },
  broughtBack(tx, { id }) {
    const there = standing(tx, id);
    if (there) endRun(tx, there.run, "expired", MAY_BE_DONE);
  },
};

export const runJob: JobHandler<Payload> = {
  async run(work) {
    const { account, job, payload } = work;
    for (;;) {
      await unlocked(account);
      const there = standing(account, payload.id);
      if (!there) return;
      const { run, workflow } = there;
      const hasWaited = run.status === "running" && run.results.at(-1)?.type === "delay";
      if (hasWaited && !recordOf(account, run)) {
        return (tx) => endRun(tx, run, "skipped", RECORD_GONE);
      }
      if (run.status === "paused") await hearAnswers(account, there);
      const isHeld = run.status === "paused" || !workflow.is_active;
      if (isHeld && !account.write((tx) => wakes(tx, run, workflow))) return;
      const step = nextFor(workflow.steps, run);
      if (!step) return (tx) => arrive(tx, run, step);
      if (isOutside(step.type)) return (tx) => askOthers(tx, run, job.due_at, payload.tries);
      if (takeStep(work, there, step)) return;
    }
  },
  replan(tx, { id }) {
    const there = standing(tx, id);
    if (!there) return;
    const { run, step } = waitOf(there);
    const length = step && lengthOf(tx, run, step.config);
    if (length) waitUntil(tx, run, step, length);
    else goOn(tx, id);
  },
  ...endings,
};

const UNKNOWN =
  "The service ended while this was under way. It may have been done, or not: nobody knows.";
const STEP_GONE = "The step that it had come to is no longer in the workflow.";
const UNEXPECTED = "This step failed for a reason that isn't known.";
const MOST_TRIES = 3;
const RECORD_GONE = "The record that it was about was deleted.";

/** Whether somebody has answered, or said STOP, is known only once their messages are fetched. */
async function hearAnswers(account: Account, there: Standing): Promise<void> {
  const { run, step } = waitOf(there);
  const { reply, optout } = step?.config.stop_if ?? {};
  if (!step || !(reply || optout)) return;
  const isForDay = step.config.until_date != null || run.triggered_by === "schedule";
  await hasHeard(account, isForDay ? "half an hour" : "a day");
}

/** The step in which the run waits, if any. */
function waitOf({ run, workflow }: Standing) {
  const waited = run.results.find(({ status }) => status === "paused");
  return { run, step: waited && workflow.steps.find(({ id }) => id === waited.id) };
}

export interface Standing {
  run: Run;
  workflow: Workflow;
}

export function standing(db: Db, id: string): Standing | undefined {
  const run = findRun(db, id);
  const workflow = run && findWorkflow(db, run.workflow_id);
  const isUnderWay = run?.status === "running" || run?.status === "paused";
  return workflow && isUnderWay ? { run, workflow } : undefined;
}

function arrive(tx: Tx, run: Run, end: null | undefined): void {
  if (end === null) endRun(tx, run, "completed");
  else endRun(tx, run, "failed", STEP_GONE);
}

/** The run is over, or goes on at another time. */
type StopsHere = boolean;

function takeStep({ account, job }: Work, there: Standing, step: WorkflowStep): StopsHere {
  try {
    return account.write((tx) => carryOut(tx, there, step));
  } catch (error) {
    const outcome = failureOf(error, job);
    return account.write((tx) => {
      const now = standing(tx, there.run.id);
      return !now || settle(tx, now, step, outcome);
    });
  }
}

function carryOut(tx: Tx, there: Standing, step: WorkflowStep): StopsHere {
  const { run, workflow } = there;
  if (step.type === "delay") return waitIn(tx, there, step);
  if (step.type === "branch") {
    const passed = isMet(tx, step.config.condition, run);
    const arm = passed ? "then" : "else";
    const output = { passed, ran: step.config[arm]?.length ?? 0 };
    const detail = passed ? "The condition held" : "The condition didn't hold";
    return settle(tx, there, step, done(detail, output), intoArm(step, arm));
  }
  const acting = {
    ...actingFor(tx, run, step),
    tx: causedBy(actingAs(tx, actorOf(workflow)), run.causes),
  };
  const act = ACTS[step.type as keyof typeof ACTS];
  return settle(tx, there, step, act(acting));
}

export const actorOf = ({ id, name }: Workflow): Actor => ({ kind: "workflow", id, name });

export function settle(
  tx: Tx,
  { run, workflow }: Standing,
  step: WorkflowStep,
  outcome: Outcome,
  after?: string,
): StopsHere {
  keepResult(tx, run, step, outcome, after);
  if (outcome.status === "failed" && step.on_error !== "continue") {
    endRun(tx, run, "failed", outcome.error);
    return true;
  }
  const isLast = nextFor(workflow.steps, run) === null;
  if (isLast) endRun(tx, run, "completed");
  return isLast;
}

function waitIn(tx: Tx, there: Standing, step: WorkflowStep): StopsHere {
  const { run } = there;
  const length = lengthOf(tx, run, step.config);
  if (!length) endWithoutDate(tx, run, step);
  else if (length.until <= tx.now) {
    return settle(tx, there, step, done("Its time had come", length.output));
  } else if (length.isShort) {
    const detail = `Until ${clockTime(tx, length.until)}`;
    keepResult(tx, run, step, done(detail, length.output));
    goOn(tx, run.id, length.until);
  } else waitUntil(tx, run, step, length);
  return true;
}

const failed = (error: string): Outcome => ({ status: "failed", detail: null, error });

/** What isn't a refusal may pass, such as a full disk, and so does a missing connection. */
export function failureOf(error: unknown, { tries }: Job): Outcome {
  const isRefusal = error instanceof Refusal;
  if ((!isRefusal || unreachedBy(error)) && tries < MOST_TRIES) throw error;
  if (isRefusal) return failed(error.message);
  console.error("[workflows]", error);
  return failed(UNEXPECTED);
}
