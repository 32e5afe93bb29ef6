/** The one way in which workflows are made and changed. */
import type { WorkflowSummary } from "../../domain/api/workflows.ts";
import { keepOthersChanges } from "../ground/records/changes.ts";
import { problemOf } from "../ground/records/naming.ts";
import { refuse } from "../ground/refusal.ts";
import { insert, softDelete, type Tx, update } from "../ground/store/account.ts";
import type { Db } from "../ground/store/sqlite.ts";
import { secondsOf } from "../ground/store/times.ts";
import { type Changes, checked, type Given } from "./body.ts";
import { allWorkflows, columnsOf, type Workflow, workflowById } from "./rows.ts";
import { goOnWithHeld, waitingRuns } from "./runs.ts";
import { nextFiring, planFiring } from "./schedule.ts";
import { sendHeld } from "./sent.ts";

const MOST = 50;

export const listWorkflows = (db: Db, now: Date): WorkflowSummary[] =>
  allWorkflows(db).map((workflow) => summaryOf(db, workflow, now));

export function summaryOf(db: Db, workflow: Workflow, now: Date): WorkflowSummary {
  const { id } = workflow;
  const next = nextFiring(workflow, now.getTime());
  return {
    id,
    name: workflow.name,
    description: workflow.description,
    is_active: workflow.is_active,
    trigger_type: workflow.trigger_type,
    trigger_event: workflow.trigger_event,
    trigger_config: workflow.trigger_config,
    condition: workflow.condition,
    steps: workflow.steps,
    paused_runs: waitingRuns(db, id),
    consecutive_failures: workflow.consecutive_failures,
    last_status: workflow.last_status,
    problem: problemOf(workflow),
    last_run_at: secondsOf(workflow.last_run_at),
    next_fire_at: next === undefined ? null : Math.floor(next / 1_000),
    last_fired_at: secondsOf(workflow.last_fired_at),
  };
}

export function createWorkflow(tx: Tx, given: Given): Workflow {
  const whole = checked(tx, given);
  if (allWorkflows(tx).length >= MOST) {
    throw refuse("CONFLICT", `An account can have ${MOST} workflows. Delete one first.`);
  }
  return planned(tx, insert(tx, "workflows", columnsOf(whole)));
}

/** Runs that wait in it go on by its new steps. */
export function updateWorkflow(
  tx: Tx,
  id: string,
  { before: began, ...changes }: Changes,
): Workflow {
  const before = workflowById(tx, id);
  const next = checked(tx, { ...before, ...changes });
  if (began) {
    const given = Object.entries(next).filter(([name]) => Object.hasOwn(changes, name));
    keepOthersChanges(before, Object.fromEntries(given), began);
  }
  const whole = columnsOf(next);
  const isNewSchedule = whole.trigger_config !== columnsOf(before).trigger_config;
  const isResumed = Boolean(whole.is_active) && !before.is_active;
  update(tx, "workflows", id, {
    ...whole,
    // Or the next failure would switch it off again.
    ...((isResumed || changes.reset_failures) && { consecutive_failures: 0, last_status: null }),
    ...(isResumed && { missing: null }),
    ...(isNewSchedule && { last_fired_at: null }),
  });
  if (isResumed) {
    goOnWithHeld(tx, id);
    sendHeld(tx, id);
  }
  return planned(tx, id);
}

/** With its runs: those under way find nothing to go on with. */
export function deleteWorkflow(tx: Tx, id: string): void {
  const isGone = !softDelete(tx, "workflows", id);
  if (isGone && !tx.get("SELECT id FROM workflows WHERE id = ?", id)) workflowById(tx, id);
}

/**
 * Deletes runs that are newer than the backup which has replaced everything, because their records are gone. Older runs go on,
 * so that appointments which come back keep their reminders.
 */
export function keepOlderRuns(tx: Tx, madeAt = ""): void {
  tx.run(
    "DELETE FROM workflow_runs WHERE created_at >= ? OR workflow_id NOT IN (SELECT id FROM workflows)",
    madeAt,
  );
}

/** A backup brings no times to fire at. */
export function settleRestored(tx: Tx): void {
  for (const workflow of allWorkflows(tx)) planFiring(tx, workflow);
}

function planned(tx: Tx, id: string): Workflow {
  const workflow = workflowById(tx, id);
  planFiring(tx, workflow);
  return workflow;
}
