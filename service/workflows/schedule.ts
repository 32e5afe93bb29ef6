/** Starts scheduled workflows. Each has one job, at its next time. If several times were missed, it starts once. */
import { nextFire } from "../../domain/workflows/schedule.ts";
import { MAX_CONTACTS_TOGETHER } from "../../domain/workflows/triggers.ts";
import { type JobHandler, schedule, unschedule } from "../core/jobs/jobs.ts";
import type { Tx } from "../core/store/account.ts";
import { MAY_BE_DONE } from "../core/store/restored.ts";
import type { Db } from "../core/store/sqlite.ts";
import { MAX_DELAY_MS } from "./deadlines.ts";
import { findWorkflow, type Workflow } from "./rows.ts";
import { addFailedRun, beginRun } from "./runs.ts";

const FIRE = "workflows.fire";
/** Other writes wait while these runs are started. */
const BATCH_SIZE = 50;

export function nextFiring(workflow: Workflow, after: number): number | undefined {
  const { is_active, trigger_type, trigger_config: config } = workflow;
  return is_active && trigger_type === "scheduled" && config ? nextFire(config, after) : undefined;
}

export function planFiring(tx: Tx, workflow: Workflow, after = Date.parse(tx.now)): void {
  const { id } = workflow;
  const due = nextFiring(workflow, after);
  unschedule(tx, FIRE, id);
  if (due === undefined) return;
  schedule(tx, { kind: FIRE, key: id, dueAt: new Date(due).toISOString(), payload: { id } });
}

export const fireJob: JobHandler<{ id: string }> = {
  run:
    ({ payload, job }) =>
    (tx) => {
      const workflow = findWorkflow(tx, payload.id);
      if (!workflow?.is_active || workflow.trigger_type !== "scheduled") return;
      tx.run("UPDATE workflows SET last_fired_at = ? WHERE id = ?", tx.now, workflow.id);
      // If the clock was set back, the same time must not count twice.
      planFiring(tx, workflow, Math.max(Date.parse(tx.now), Date.parse(job.due_at)));
      const { audience } = workflow.trigger_config ?? {};
      const at = lastMissedTime(workflow, job.due_at, tx.now);
      if (!audience) return void beginRun(tx, workflow, { triggered_by: "schedule", at });
      const contacts = contactsWith(tx, audience.tags);
      if (!contacts) addFailedRun(tx, workflow, "schedule", NO_TAG);
      else if (contacts.length > MAX_CONTACTS_TOGETHER) {
        addFailedRun(tx, workflow, "schedule", TOO_MANY);
      } else beginRuns(tx, { id: workflow.id, contacts, at }, job.due_at);
    },
  replan(tx, { id }) {
    const workflow = findWorkflow(tx, id);
    if (workflow) planFiring(tx, workflow);
  },
  broughtBack(tx, { id }) {
    const workflow = findWorkflow(tx, id);
    if (workflow) planFiring(tx, workflow);
    addUncertainRun(tx, workflow);
  },
};

/**
 * Returns the last time that was missed. If it was today, messages for today are still sent after days without the
 * program.
 */
function lastMissedTime(workflow: Workflow, due: string, now: string): string {
  const end = Date.parse(now);
  let last = Date.parse(due);
  let next = nextFiring(workflow, Math.max(last, end - MAX_DELAY_MS));
  while (next !== undefined && next <= end) {
    last = next;
    next = nextFiring(workflow, next);
  }
  return new Date(last).toISOString();
}

function addUncertainRun(tx: Tx, workflow: Workflow | undefined): void {
  if (workflow?.is_active) addFailedRun(tx, workflow, "schedule", MAY_BE_DONE);
}

const NO_TAG = "None of its tags is there any more. Pick them anew.";
const TOO_MANY = `More than ${MAX_CONTACTS_TOGETHER} contacts have these tags. Narrow them down.`;

interface PendingRuns {
  id: string;
  contacts: string[];
  at?: string;
}

export const startRunsJob: JobHandler<PendingRuns> = {
  run:
    ({ payload, job }) =>
    (tx) =>
      beginRuns(tx, payload, job.due_at),
  broughtBack: (tx, { id }) => addUncertainRun(tx, findWorkflow(tx, id)),
};

function beginRuns(tx: Tx, { id, contacts, at }: PendingRuns, dueAt: string): void {
  const workflow = findWorkflow(tx, id);
  if (!workflow) return;
  for (const contact of contacts.slice(0, BATCH_SIZE)) {
    const about = { type: "contact", id: contact };
    beginRun(tx, workflow, { triggered_by: "schedule", about, at });
  }
  const rest = contacts.slice(BATCH_SIZE);
  if (rest.length === 0) return;
  const payload = { id, contacts: rest, at };
  schedule(tx, { kind: "workflows.fire-each", key: `${id} ${rest[0]}`, dueAt, payload });
}

/**
 * Returns undefined if none of the tags exists. The order is random, so that it isn't always the same people who get
 * nothing if the daily limit is too low.
 */
function contactsWith(db: Db, names: string[]): string[] | undefined {
  const wanted = new Set(names.map((name) => name.trim().toLowerCase()));
  const tags = db
    .all<{ id: string; name: string }>("SELECT id, name FROM tags WHERE deleted_at IS NULL")
    .filter(({ name }) => wanted.has(name.toLowerCase()));
  if (tags.length === 0) return undefined;
  return db
    .all<{ id: string }>(
      `SELECT DISTINCT c.id FROM contact_tags l JOIN contacts c ON c.id = l.contact_id AND c.deleted_at IS NULL
       WHERE l.deleted_at IS NULL AND l.tag_id IN (SELECT value FROM json_each(?))
       ORDER BY random() LIMIT ${MAX_CONTACTS_TOGETHER + 1}`,
      JSON.stringify(tags.map(({ id }) => id)),
    )
    .map(({ id }) => id);
}
