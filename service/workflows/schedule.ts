/** Scheduled workflows: each has one job, at its next time. Whatever was missed meanwhile is made up for once. */
import { nextFire } from "../../domain/workflows/schedule.ts";
import { type JobHandler, schedule, unschedule } from "../ground/jobs/jobs.ts";
import type { Tx } from "../ground/store/account.ts";
import { MAY_BE_DONE } from "../ground/store/restored.ts";
import type { Db } from "../ground/store/sqlite.ts";
import { LONGEST_HELD } from "./late.ts";
import { findWorkflow, type Workflow } from "./rows.ts";
import { beginRun, refuseRun } from "./runs.ts";

const FIRE = "workflows.fire";
const MOST_CONTACTS = 500;
/** Whoever saves waits for these. */
const AT_ONCE = 50;

/** Nothing for one that is switched off, or starts otherwise. */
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
      // The clock may have been set back.
      planFiring(tx, workflow, Math.max(Date.parse(tx.now), Date.parse(job.due_at)));
      const { audience } = workflow.trigger_config ?? {};
      const at = lastMissed(workflow, job.due_at, tx.now);
      if (!audience) return void beginRun(tx, workflow, { triggered_by: "schedule", at });
      const contacts = contactsWith(tx, audience.tags);
      if (!contacts) refuseRun(tx, workflow, "schedule", NO_TAG);
      else if (contacts.length > MOST_CONTACTS) {
        refuseRun(tx, workflow, "schedule", TOO_MANY);
      } else beginSome(tx, { id: workflow.id, contacts, at }, job.due_at);
    },
  replan(tx, { id }) {
    const workflow = findWorkflow(tx, id);
    if (workflow) planFiring(tx, workflow);
  },
  broughtBack(tx, { id }) {
    const workflow = findWorkflow(tx, id);
    if (workflow) planFiring(tx, workflow);
    leaveToUser(tx, workflow);
  },
};

/** After days without the program, what it makes up for is that of today, if there is one. */
function lastMissed(workflow: Workflow, due: string, now: string): string {
  const end = Date.parse(now);
  let last = Date.parse(due);
  let next = nextFiring(workflow, Math.max(last, end - LONGEST_HELD));
  while (next !== undefined && next <= end) {
    last = next;
    next = nextFiring(workflow, next);
  }
  return new Date(last).toISOString();
}

function leaveToUser(tx: Tx, workflow: Workflow | undefined): void {
  if (workflow?.is_active) refuseRun(tx, workflow, "schedule", MAY_BE_DONE);
}

const NO_TAG = "None of its tags is there any more. Pick them anew.";
const TOO_MANY = `More than ${MOST_CONTACTS} contacts have these tags. Narrow them down.`;

interface Several {
  id: string;
  contacts: string[];
  /** When they were due. */
  at?: string;
}

/** Goes on with those who are left. */
export const fireEachJob: JobHandler<Several> = {
  run:
    ({ payload, job }) =>
    (tx) =>
      beginSome(tx, payload, job.due_at),
  broughtBack: (tx, { id }) => leaveToUser(tx, findWorkflow(tx, id)),
};

function beginSome(tx: Tx, { id, contacts, at }: Several, dueAt: string): void {
  const workflow = findWorkflow(tx, id);
  if (!workflow) return;
  for (const contact of contacts.slice(0, AT_ONCE)) {
    const about = { type: "contact", id: contact };
    beginRun(tx, workflow, { triggered_by: "schedule", about, at });
  }
  const left = contacts.slice(AT_ONCE);
  if (left.length === 0) return;
  const payload = { id, contacts: left, at };
  schedule(tx, { kind: "workflows.fire-each", key: `${id} ${left[0]}`, dueAt, payload });
}

/**
 * Returns nothing if there is no such tag. The order changes each time: if the day's limit isn't enough for all, it isn't always
 * the same people who get nothing.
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
       ORDER BY random() LIMIT ${MOST_CONTACTS + 1}`,
      JSON.stringify(tags.map(({ id }) => id)),
    )
    .map(({ id }) => id);
}
