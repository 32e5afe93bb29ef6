/**
 * Takes runs from step to step. Each step and the progress of its run are saved in one transaction, so no step is done
 * twice or left out, whenever the service stops. Of steps that need another server, nobody may know whether they were
 * done. Then the run says so.
 */
import type { WorkflowStep } from "../../domain/api/workflows.ts";
import { isDiskFull } from "../../domain/storage-faults.ts";
import { unreachedParty } from "../core/jobs/attempt.ts";
import type { Job, JobContext, JobHandler } from "../core/jobs/jobs.ts";
import { Refusal } from "../core/refusal.ts";
import type { Account, Actor, Tx } from "../core/store/account.ts";
import { actingAs, causedBy } from "../core/store/acting.ts";
import { CAN_WAIT } from "../core/store/change.ts";
import type { Db } from "../core/store/sqlite.ts";
import { waitUntilFree } from "../core/store/wait-until-free.ts";
import { assertRepliesFetched } from "../sending/replies-fetched.ts";
import { daytimeNeed, maxWaitForReplies } from "./deadlines.ts";
import { leaveOut } from "./left-out.ts";
import { intoArm, nextStep } from "./next-step.ts";
import { findWorkflow, type Workflow } from "./rows.ts";
import {
  continueRun,
  endRun,
  findRun,
  type Outcome,
  planOutsideStep,
  type Run,
  saveResult,
} from "./runs.ts";
import { clockTime, done, stepContext } from "./steps/context.ts";
import { ACTIONS, isOutside } from "./steps/index.ts";
import { isMet, recordOf } from "./values.ts";
import { waitLength } from "./wait-length.ts";
import { endWithoutDate, resumeRun, setDeadlineForPassedDate, waitUntil } from "./waits.ts";

export interface RunPayload {
  id: string;
  /** How often the step couldn't reach its server. */
  tries?: number;
}

/**
 * Handles runs that were interrupted in a step, which may have been done. After an end of the service, this step counts as
 * failed. After an older copy of the account's file was restored, the whole run ends.
 */
export const interruptionHandlers: Pick<JobHandler<RunPayload>, "uncertain" | "broughtBack"> = {
  uncertain(tx, { id }) {
    const active = findActiveRun(tx, id);
    const step = active && nextStep(active.workflow.steps, active.run);
    if (step && !finishStep(tx, active, step, failed(OUTCOME_UNKNOWN))) continueRun(tx, id);
  },
  broughtBack(tx, { id }) {
    const active = findActiveRun(tx, id);
    if (active) leaveOut(tx, active.workflow, [active.run], "restored");
  },
};

export const runJob: JobHandler<RunPayload> = {
  async run(work) {
    const { account, job, payload } = work;
    for (;;) {
      await waitUntilFree(account);
      const active = findActiveRun(account, payload.id);
      if (!active) return;
      const { run, workflow } = active;
      const hasWaited = run.status === "running" && run.results.at(-1)?.type === "delay";
      if (hasWaited && !recordOf(account, run)) {
        return (tx) => endRun(tx, run, "skipped", RECORD_GONE);
      }
      if (run.status === "paused") await assertRepliesKnown(account, active);
      const isHeld = run.status === "paused" || !workflow.is_active;
      if (isHeld && !account.write((tx) => resumeRun(tx, run, workflow))) return;
      const step = nextStep(workflow.steps, run);
      if (!step) return (tx) => endWithoutStep(tx, run, step);
      if (isOutside(step.type)) return (tx) => planOutsideStep(tx, run, job.due_at, payload.tries);
      if (takeStep(work, active, step)) return;
    }
  },
  replan(tx, { id }) {
    const active = findActiveRun(tx, id);
    if (!active) return;
    const { run, step } = currentWait(active);
    const length = step && waitLength(tx, run, step.config);
    if (length) waitUntil(tx, run, step, length);
    else continueRun(tx, id);
  },
  ...interruptionHandlers,
};

const OUTCOME_UNKNOWN =
  "The service ended while this was under way. It may have been done, or not: nobody knows.";
const STEP_GONE = "The step that it had come to is no longer in the workflow.";
const UNEXPECTED = "This step failed for a reason that isn't known.";
const MAX_TRIES = 3;
const RECORD_GONE = "The record that it was about was deleted.";

/** Refuses while replies may not be fetched yet, if the wait ends with a reply or a STOP. */
async function assertRepliesKnown(account: Account, active: ActiveRun): Promise<void> {
  const { run, step } = currentWait(active);
  const maxWait = step && maxWaitForReplies(run, step.config);
  if (maxWait) await assertRepliesFetched(account, maxWait);
}

function currentWait({ run, workflow }: ActiveRun) {
  const waited = run.results.find(({ status }) => status === "paused");
  return { run, step: waited && workflow.steps.find(({ id }) => id === waited.id) };
}

export interface ActiveRun {
  run: Run;
  workflow: Workflow;
}

export function findActiveRun(db: Db, id: string): ActiveRun | undefined {
  const run = findRun(db, id);
  const workflow = run && findWorkflow(db, run.workflow_id);
  const isUnderWay = run?.status === "running" || run?.status === "paused";
  return workflow && isUnderWay ? { run, workflow } : undefined;
}

function endWithoutStep(tx: Tx, run: Run, end: null | undefined): void {
  if (end === null) endRun(tx, run, "completed");
  else endRun(tx, run, "failed", STEP_GONE);
}

/** True if the run has ended, or continues in a later job. */
type HasStopped = boolean;

function takeStep({ account, job }: JobContext, active: ActiveRun, step: WorkflowStep): HasStopped {
  try {
    return account.write((tx) => doStep(tx, active, step));
  } catch (error) {
    const outcome = failureOf(error, job);
    return account.write((tx) => {
      const now = findActiveRun(tx, active.run.id);
      return !now || finishStep(tx, now, step, outcome);
    });
  }
}

function doStep(tx: Tx, active: ActiveRun, step: WorkflowStep): HasStopped {
  const { run, workflow } = active;
  if (step.type === "delay") return waitIn(tx, active, step);
  if (step.type === "branch") {
    const passed = isMet(tx, step.config.condition, run);
    const arm = passed ? "then" : "else";
    const output = { passed, ran: step.config[arm]?.length ?? 0 };
    const detail = passed ? "The condition held" : "The condition didn't hold";
    return finishStep(tx, active, step, done(detail, output), intoArm(step, arm));
  }
  const context = {
    ...stepContext(tx, run, step),
    tx: causedBy(actingAs(tx, actorOf(workflow)), causesOf(tx, run)),
  };
  const act = ACTIONS[step.type as keyof typeof ACTIONS];
  return finishStep(tx, active, step, act(context));
}

/** Another workflow may start with the tag that this run adds. Its texts can wait if those of this run can. */
const causesOf = (tx: Tx, run: Run): string[] =>
  daytimeNeed(tx, run) === "everywhere" ? [...new Set([...run.causes, CAN_WAIT])] : run.causes;

export const actorOf = ({ id, name }: Workflow): Actor => ({ kind: "workflow", id, name });

export function finishStep(
  tx: Tx,
  { run, workflow }: ActiveRun,
  step: WorkflowStep,
  outcome: Outcome,
  after?: string,
): HasStopped {
  saveResult(tx, run, step, outcome, after);
  if (outcome.status === "failed" && step.on_error !== "continue") {
    endRun(tx, run, "failed", outcome.error);
    return true;
  }
  const isLast = nextStep(workflow.steps, run) === null;
  if (isLast) endRun(tx, run, "completed");
  return isLast;
}

function waitIn(tx: Tx, active: ActiveRun, step: WorkflowStep): HasStopped {
  const { run } = active;
  const length = waitLength(tx, run, step.config);
  if (!length) endWithoutDate(tx, run, step);
  else if (length.until <= tx.now) {
    if (step.config.until_date != null)
      setDeadlineForPassedDate(tx, run, step.config, length.until);
    return finishStep(tx, active, step, done("Its time had come", length.output));
  } else if (length.isShort) {
    const detail = `Until ${clockTime(tx, length.until)}`;
    saveResult(tx, run, step, done(detail, length.output));
    continueRun(tx, run.id, length.until);
  } else waitUntil(tx, run, step, length);
  return true;
}

const failed = (error: string): Outcome => ({ status: "failed", detail: null, error });

/** Unexpected errors and lost connections may be over soon, so the job is tried again first. On a full disk, it waits for room. */
export function failureOf(error: unknown, { tries }: Pick<Job, "tries">): Outcome {
  if (isDiskFull(error)) throw error;
  const isRefusal = error instanceof Refusal;
  if ((!isRefusal || unreachedParty(error)) && tries < MAX_TRIES) throw error;
  if (isRefusal) return failed(error.message);
  console.error("[workflows]", error);
  return failed(UNEXPECTED);
}
