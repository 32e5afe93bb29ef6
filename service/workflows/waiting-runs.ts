/** Updates waiting runs when their record changes or is merged. */
import { WORKFLOW_TRIGGER_EVENTS } from "../../domain/events.ts";
import type { ProblemCode } from "../../domain/problems.ts";
import { listen } from "../core/jobs/events.ts";
import { type Tx, update } from "../core/store/account.ts";
import type { Db } from "../core/store/sqlite.ts";
import { findWorkflow } from "./rows.ts";
import { continueRun, endRun, findRun } from "./runs.ts";
import { MERGED, SELECT_RUNS_WITH_UNSENT } from "./sent-messages.ts";
import { hasMovableDate } from "./waits.ts";

/** Also finds the runs of a contact's deals and tasks, because these may wait for a date of the contact. */
const SELECT_WAITING_RUNS = `
  SELECT id FROM workflow_runs WHERE status = 'paused' AND deleted_at IS NULL AND entity_id IN (
    SELECT ?1 UNION ALL SELECT id FROM deals WHERE contact_id = ?1
    UNION ALL SELECT id FROM tasks WHERE contact_id = ?1)`;

const CHANGE_EVENTS = WORKFLOW_TRIGGER_EVENTS.filter((name) =>
  /\.(updated|rescheduled)$/.test(name),
);

/** An appointment may have moved, and its reminder with it. */
export const onRecordChanged = listen(
  CHANGE_EVENTS,
  (tx, { entity_id }) => {
    for (const { id } of tx.all<{ id: string }>(SELECT_WAITING_RUNS, entity_id)) {
      if (waitsForDate(tx, id)) continueRun(tx, id);
    }
  },
  { wants: ({ entity_id }, db) => db.get(`${SELECT_WAITING_RUNS} LIMIT 1`, entity_id) },
);

function waitsForDate(db: Db, id: string): boolean {
  const run = findRun(db, id);
  const waited = run?.results.find(({ status }) => status === "paused");
  const steps = run && waited && findWorkflow(db, run.workflow_id)?.steps;
  return Boolean(steps?.some((step) => step.id === waited?.id && hasMovableDate(step.config)));
}

/**
 * Ends runs of a merged contact in workflows in which the kept contact waits, too, so that nobody gets a message twice.
 */
export const onContactMerged = listen(
  ["contact.deleted"],
  (tx, { entity_id: gone, payload }) => endDuplicateRuns(tx, gone, payload.merged_into),
  { wants: ({ payload }) => payload.merged_into },
);

function endDuplicateRuns(tx: Tx, gone: string, kept: string | undefined): void {
  const waiting = tx.all<{ id: string; workflow_id: string; began_for: string }>(
    `SELECT id, workflow_id, began_for FROM workflow_runs
     WHERE entity_id = ? AND deleted_at IS NULL AND (status = 'paused' OR id IN (${SELECT_RUNS_WITH_UNSENT}))`,
    kept,
  );
  // The runs belong to the kept contact now. `began_for` still contains the contact for whom they began.
  const [runsOfGone = [], runsOfKept = []] = [true, false].map((isGone) =>
    waiting.filter(({ began_for }) => (began_for === gone) === isGone),
  );
  for (const run of runsOfGone) {
    if (runsOfKept.some(({ workflow_id }) => workflow_id === run.workflow_id)) {
      endRun(tx, run, "skipped", MERGED);
      update(tx, "workflow_runs", run.id, { problem_code: "MERGED" satisfies ProblemCode });
    } else tx.run("UPDATE workflow_runs SET began_for = ? WHERE id = ?", kept, run.id);
  }
}
