/** Runs that wait follow what happens meanwhile to the record that they are about. */
import { WORKFLOW_TRIGGER_EVENTS } from "../../domain/events.ts";
import type { ProblemCode } from "../../domain/problems.ts";
import { listen } from "../ground/jobs/events.ts";
import { type Tx, update } from "../ground/store/account.ts";
import type { Db } from "../ground/store/sqlite.ts";
import { findWorkflow } from "./rows.ts";
import { endRun, findRun, goOn } from "./runs.ts";
import { MERGED, STILL_WRITING } from "./sent.ts";
import { isMovable } from "./waits.ts";

/** With those of a contact's deals and tasks, which may wait for one of the contact's own dates. */
const WAITING = `
  SELECT id FROM workflow_runs WHERE status = 'paused' AND deleted_at IS NULL AND entity_id IN (
    SELECT ?1 UNION ALL SELECT id FROM deals WHERE contact_id = ?1
    UNION ALL SELECT id FROM tasks WHERE contact_id = ?1)`;

const CHANGES = WORKFLOW_TRIGGER_EVENTS.filter((name) => /\.(updated|rescheduled)$/.test(name));

/** An appointment was moved, and with it the time of its reminder. */
export const lookingAgain = listen(
  CHANGES,
  (tx, { entity_id }) => {
    for (const { id } of tx.all<{ id: string }>(WAITING, entity_id)) {
      if (waitsForDate(tx, id)) goOn(tx, id);
    }
  },
  { wants: ({ entity_id }, db) => db.get(`${WAITING} LIMIT 1`, entity_id) },
);

function waitsForDate(db: Db, id: string): boolean {
  const run = findRun(db, id);
  const waited = run?.results.find(({ status }) => status === "paused");
  const steps = run && waited && findWorkflow(db, run.workflow_id)?.steps;
  return Boolean(steps?.some((step) => step.id === waited?.id && isMovable(step.config)));
}

/** Ends the runs of a merged double in workflows in which the contact who stays waits, too: nobody gets a message twice. */
export const joiningMerged = listen(
  ["contact.deleted"],
  (tx, { entity_id: gone, payload }) => endDoubles(tx, gone, payload.merged_into),
  { wants: ({ payload }) => payload.merged_into },
);

function endDoubles(tx: Tx, gone: string, kept: string | undefined): void {
  const waiting = tx.all<{ id: string; workflow_id: string; began_for: string }>(
    `SELECT id, workflow_id, began_for FROM workflow_runs
     WHERE entity_id = ? AND deleted_at IS NULL AND (status = 'paused' OR id IN (${STILL_WRITING}))`,
    kept,
  );
  const [theirs = [], own = []] = [true, false].map((isGone) =>
    waiting.filter(({ began_for }) => (began_for === gone) === isGone),
  );
  for (const run of theirs) {
    if (own.some(({ workflow_id }) => workflow_id === run.workflow_id)) {
      endRun(tx, run, "skipped", MERGED);
      update(tx, "workflow_runs", run.id, { problem_code: "MERGED" satisfies ProblemCode });
    } else tx.run("UPDATE workflow_runs SET began_for = ? WHERE id = ?", kept, run.id);
  }
}
