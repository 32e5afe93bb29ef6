/** Creates, changes and deletes workflows. */
import type { WorkflowSummary } from "../../domain/api/workflows.ts";
import { assertNoConflict } from "../core/records/changes.ts";
import { problemOf } from "../core/records/uses.ts";
import { refuse } from "../core/refusal.ts";
import { insert, softDelete, type Tx, update } from "../core/store/account.ts";
import type { Db } from "../core/store/sqlite.ts";
import { secondsOf } from "../core/store/times.ts";
import { checkDefinition, type WorkflowChanges, type WorkflowInput } from "./definition.ts";
import { allWorkflows, columnsOf, type Workflow, workflowById } from "./rows.ts";
import { continueHeldRuns, countWaitingRuns } from "./runs.ts";
import { nextFiring, planFiring } from "./schedule.ts";
import { sendHeldMessages } from "./sent-messages.ts";

const MAX_WORKFLOWS = 50;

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
    paused_runs: countWaitingRuns(db, id),
    consecutive_failures: workflow.consecutive_failures,
    last_status: workflow.last_status,
    problem: problemOf(workflow),
    last_run_at: secondsOf(workflow.last_run_at),
    next_fire_at: next === undefined ? null : Math.floor(next / 1_000),
    last_fired_at: secondsOf(workflow.last_fired_at),
  };
}

export function createWorkflow(tx: Tx, given: WorkflowInput): Workflow {
  const whole = checkDefinition(tx, given);
  if (allWorkflows(tx).length >= MAX_WORKFLOWS) {
    throw refuse("CONFLICT", `An account can have ${MAX_WORKFLOWS} workflows. Delete one first.`);
  }
  return withPlannedStart(tx, insert(tx, "workflows", columnsOf(whole)));
}

/** Runs that are waiting continue with the new steps. */
export function updateWorkflow(
  tx: Tx,
  id: string,
  { before: formerValues, ...changes }: WorkflowChanges,
): Workflow {
  const before = workflowById(tx, id);
  const next = checkDefinition(tx, { ...before, ...changes });
  if (formerValues) {
    const given = Object.entries(next).filter(([name]) => Object.hasOwn(changes, name));
    assertNoConflict(before, Object.fromEntries(given), formerValues);
  }
  const whole = columnsOf(next);
  const isNewSchedule = whole.trigger_config !== columnsOf(before).trigger_config;
  const isResumed = Boolean(whole.is_active) && !before.is_active;
  update(tx, "workflows", id, {
    ...whole,
    // Otherwise the next failure would switch the workflow off again.
    ...((isResumed || changes.reset_failures) && { consecutive_failures: 0, last_status: null }),
    ...(isResumed && { missing: null }),
    ...(isNewSchedule && { last_fired_at: null }),
  });
  if (isResumed) {
    continueHeldRuns(tx, id);
    sendHeldMessages(tx, id);
  }
  return withPlannedStart(tx, id);
}

/** Running runs end, because they no longer find their workflow. */
export function deleteWorkflow(tx: Tx, id: string): void {
  const isGone = !softDelete(tx, "workflows", id);
  if (isGone && !tx.get("SELECT id FROM workflows WHERE id = ?", id)) workflowById(tx, id);
}

function withPlannedStart(tx: Tx, id: string): Workflow {
  const workflow = workflowById(tx, id);
  planFiring(tx, workflow);
  return workflow;
}
