/** Lets workflows go on after a backup was restored. */
import { DAY_MS } from "../../domain/durations.ts";
import type { Tx } from "../core/store/account.ts";
import { timeAfter } from "../core/store/times.ts";
import { leaveOut } from "./left-out.ts";
import { allWorkflows, type Workflow } from "./rows.ts";
import { continueRun, findRun, type Run } from "./runs.ts";
import { planFiring } from "./schedule.ts";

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
    planRestoredRuns(tx, workflow);
  }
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
