/** Lets workflows go on after a backup was restored. */
import { DAY_MS } from "../../domain/durations.ts";
import type { Tx } from "../core/store/account.ts";
import { timeAfter } from "../core/store/times.ts";
import { leaveOut } from "./left-out.ts";
import { allWorkflows, type Workflow } from "./rows.ts";
import { beginRun, continueRun, findRun, type Run } from "./runs.ts";
import { nextFiring, planFiring } from "./schedule.ts";

/**
 * Call this before a backup replaces everything, because the records of newer runs are deleted with it. Older runs continue,
 * so that restored appointments keep their reminders.
 */
export function deleteNewerRuns(tx: Tx, madeAt = ""): void {
  tx.run("DELETE FROM workflow_runs WHERE created_at >= ?", madeAt);
}

/** Backups contain no jobs, so schedules and waiting runs are planned again. */
export function planRestoredWorkflows(tx: Tx): void {
  tx.run("DELETE FROM workflow_runs WHERE workflow_id NOT IN (SELECT id FROM workflows)");
  for (const workflow of allWorkflows(tx)) {
    planFiring(tx, workflow);
    leaveOutPassedTime(tx, workflow);
    planRestoredRuns(tx, workflow);
  }
}

/** If a workflow was planned for a single time, which has passed since the backup was made, it may have run since, or not. */
function leaveOutPassedTime(tx: Tx, workflow: Workflow): void {
  if (workflow.trigger_config?.recurrence !== "one_time" || workflow.last_fired_at) return;
  const planned = nextFiring(workflow, 0);
  if (planned === undefined || planned > Date.parse(tx.now)) return;
  const at = new Date(planned).toISOString();
  tx.run("UPDATE workflows SET last_fired_at = ? WHERE id = ?", at, workflow.id);
  const run = findRun(tx, beginRun(tx, workflow, { triggered_by: "schedule", at }));
  if (run?.status === "running") leaveOut(tx, workflow, [run], "restored");
}

/** Runs that were here before have a job, and stay as they are. */
function planRestoredRuns(tx: Tx, workflow: Workflow): void {
  const added = tx.all<{ id: string }>(
    `SELECT id FROM workflow_runs
     WHERE workflow_id = ? AND status = 'paused' AND deleted_at IS NULL
       AND id NOT IN (SELECT key FROM jobs WHERE kind IN ('workflows.run', 'workflows.ask'))`,
    workflow.id,
  );
  const tomorrow = timeAfter(tx.now, DAY_MS);
  const due: Run[] = [];
  for (const run of added.flatMap(({ id }) => findRun(tx, id) ?? [])) {
    const end = run.resumes_at ?? "";
    // The former computer may have gone on with these since the backup was made.
    if (end <= tx.now) due.push(run);
    // The date for which a run waits may change, so the run is checked each day.
    else continueRun(tx, run.id, [end, tomorrow].sort()[0]);
  }
  leaveOut(tx, workflow, due, "restored");
}
