/** Runs: how one begins, what is kept of it, and how it ends. `running.ts` takes it from step to step. */
import type { RunStatus, StepResult, WorkflowStep } from "../../domain/api/workflows.ts";
import type { ProblemCode } from "../../domain/problems.ts";
import { contactName } from "../../domain/rows/sql.ts";
import { schedule } from "../ground/jobs/jobs.ts";
import { writeToOwner } from "../ground/mail/owner-mail.ts";
import { insert, type Tx, update } from "../ground/store/account.ts";
import type { Db } from "../ground/store/sqlite.ts";
import { timeAfter } from "../ground/store/times.ts";
import { marksOf } from "./causes.ts";
import { LONGEST_HELD, lastMoment } from "./late.ts";
import type { Workflow } from "./rows.ts";
import { isMet, type Subject } from "./values.ts";

export interface Run extends Subject {
  id: string;
  workflow_id: string;
  status: RunStatus;
  triggered_by: string;
  causes: string[];
  /** The step that it has come to the end of (`place.ts`). */
  after_step: string | null;
  resumes_at: string | null;
  /** Then it is too late for what it writes (`sent.ts`). */
  sends_until: string | null;
  /** 1 if its messages are for one day only. */
  is_for_day: number;
  results: StepResult[];
  error: string | null;
  problem_code: ProblemCode | null;
  created_at: string;
}

const JSON_COLUMNS = ["payload", "causes", "results", "outputs"] as const;

export interface Beginning {
  /** The event's name, "schedule", "manual" or "webhook". */
  triggered_by: string;
  about?: { type: string; id: string } | null;
  payload?: unknown;
  causes?: readonly string[];
  /** Why it can't even begin. */
  stopped?: string;
  /** When that was, if it is only heard of now. */
  at?: string;
}

const LOOP = "This workflow was started by what it did itself, so it stopped here.";

/** Answers the run's id. One whose condition doesn't hold is kept, too: people wonder why nothing happened. */
export function beginRun(tx: Tx, workflow: Workflow, beginning: Beginning): string {
  const { triggered_by, about = null, payload = null, causes = [], at = tx.now } = beginning;
  const subject = {
    entity_type: about?.type ?? null,
    entity_id: about?.id ?? null,
    event: triggered_by.includes(".") ? triggered_by : null,
    payload,
  };
  const mark = `workflow ${workflow.id}`;
  const stopped = causes.includes(mark) ? LOOP : beginning.stopped;
  const starts = !stopped && mayStart(tx, workflow, { ...subject, outputs: {} });
  const id = insert(tx, "workflow_runs", {
    ...subject,
    began_for: subject.entity_id,
    workflow_id: workflow.id,
    status: starts ? "running" : "skipped",
    triggered_by,
    payload: JSON.stringify(payload),
    causes: JSON.stringify([...causes, mark, ...marksOf(tx, beginning)]),
    sends_until: lastMoment(tx, at, triggered_by === "schedule"),
    error: stopped,
  });
  if (starts) goOn(tx, id);
  tx.run("UPDATE workflows SET last_run_at = ? WHERE id = ?", tx.now, workflow.id);
  forgetOld(tx, workflow.id);
  return id;
}

function mayStart(tx: Tx, { condition }: Workflow, subject: Subject): boolean {
  // Five hundred may begin together, most often without one.
  const isOpen = !condition?.all?.length && !condition?.any?.length;
  return isOpen || isMet(tx, condition, subject);
}

/** One that can't even begin. */
export function refuseRun(tx: Tx, workflow: Workflow, triggered_by: string, why: string): void {
  const fields = { workflow_id: workflow.id, status: "running", triggered_by, causes: "[]" };
  const id = insert(tx, "workflow_runs", fields);
  endRun(tx, { id, workflow_id: workflow.id }, "failed", why);
}

export function goOn(tx: Tx, id: string, dueAt = tx.now, tries?: number): void {
  schedule(tx, { kind: "workflows.run", key: id, dueAt, payload: { id, tries } });
}

/**
 * Lets somebody else carry out the step that the run has come to (`asking.ts`). Each workflow asks for one run at a time, so that
 * one with a slow address leaves room for the others.
 */
export function askOthers(
  tx: Tx,
  { id: key, workflow_id }: Run,
  dueAt: string,
  tries?: number,
): void {
  const lane = `asking for ${workflow_id}`;
  schedule(tx, { kind: "workflows.ask", key, dueAt, payload: { id: key, tries }, lane });
}

export function findRun(db: Db, id: string): Run | undefined {
  const row = db.get<Record<string, string | null>>(
    "SELECT * FROM workflow_runs WHERE id = ? AND deleted_at IS NULL",
    id,
  );
  return row && readRun(row);
}

function readRun(row: Record<string, string | null>): Run {
  const parsed = JSON_COLUMNS.map((name) => [name, JSON.parse(row[name] ?? "null")]);
  return { ...row, ...Object.fromEntries(parsed) } as Run;
}

export interface ListedRun extends Run {
  contact_id: string | null;
  contact_name: string | null;
}

export function listRuns(db: Db, workflowId: string): ListedRun[] {
  return db
    .all<Record<string, string | null>>(
      `SELECT r.*, c.id AS contact_id, ${contactName("c")} AS contact_name
       FROM workflow_runs r LEFT JOIN contacts c
         ON c.id = iif(r.entity_type = 'contact', r.entity_id, r.payload ->> '$.contact_id') AND c.deleted_at IS NULL
       WHERE r.workflow_id = ? AND r.deleted_at IS NULL ORDER BY r.created_at DESC, r.id DESC LIMIT 100`,
      workflowId,
    )
    .map((row) => readRun(row) as ListedRun);
}

const MOST_KEPT = 1_000;

function forgetOld(tx: Tx, workflowId: string): void {
  tx.run(
    `DELETE FROM workflow_runs WHERE workflow_id = ?1 AND status NOT IN ('running', 'paused')
       AND created_at < (SELECT created_at FROM workflow_runs WHERE workflow_id = ?1
                         ORDER BY created_at DESC LIMIT 1 OFFSET ${MOST_KEPT})`,
    workflowId,
  );
}

export type Outcome = Omit<StepResult, "id" | "type"> & {
  output?: object;
  /** What is still to be done, while the run goes on. */
  after?(tx: Tx): void;
};

/** The step is behind it. `after` is where it goes on, if that isn't what follows. */
export function keepResult(
  tx: Tx,
  run: Run,
  { id = "", type }: WorkflowStep,
  { output, after: goOnWith, ...outcome }: Outcome,
  after = id,
): void {
  goOnWith?.(tx);
  // What waited has its line already.
  const others = run.results.filter((one) => one.id !== id);
  run.results = [...others, { id, type, ...outcome }];
  if (output) run.outputs = { ...run.outputs, [id]: { output: { ...output } } };
  run.after_step = after;
  update(tx, "workflow_runs", run.id, {
    results: JSON.stringify(run.results),
    outputs: JSON.stringify(run.outputs),
    after_step: after,
  });
}

const MOST_FAILURES = 20;

export function endRun(
  tx: Tx,
  run: Pick<Run, "id" | "workflow_id">,
  status: "completed" | "skipped" | "failed" | "expired",
  error: string | null = null,
): void {
  update(tx, "workflow_runs", run.id, { status, error, resumes_at: null });
  tx.run(
    `UPDATE workflows SET last_status = ?1, consecutive_failures = CASE ?1
       WHEN 'failed' THEN consecutive_failures + 1 WHEN 'completed' THEN 0 ELSE consecutive_failures END
     WHERE id = ?2`,
    status,
    run.workflow_id,
  );
  const isPaused = tx.run(
    `UPDATE workflows SET is_active = 0, last_status = 'auto_paused'
     WHERE id = ? AND is_active = 1 AND consecutive_failures >= ${MOST_FAILURES}`,
    run.workflow_id,
  );
  if (status === "failed") warnOwner(tx, run.workflow_id, isPaused > 0, error);
}

/** One that works through leads can lose each of them before anybody looks. */
const WARNED_AT = 3;

function warnOwner(tx: Tx, id: string, isPaused: boolean, error: string | null): void {
  const { name = "", fails = 0 } =
    tx.get<{ name: string; fails: number }>(
      "SELECT name, consecutive_failures AS fails FROM workflows WHERE id = ?",
      id,
    ) ?? {};
  if (!isPaused && fails !== WARNED_AT) return;
  writeToOwner(tx, {
    subject: `The workflow “${name}” ${isPaused ? "is paused" : "keeps failing"}`,
    text: [
      `It failed ${fails} times in a row, the last time with: ${error ?? "no reason given"}`,
      isPaused
        ? "Open its run history in Halvery, mend the cause, then resume it."
        : `Open its run history in Halvery and mend the cause. After ${MOST_FAILURES} times it pauses.`,
    ],
  });
}

export const waitingRuns = (db: Db, workflowId: string): number =>
  db.get<{ count: number }>(
    "SELECT count(*) AS count FROM workflow_runs WHERE workflow_id = ? AND status = 'paused' AND deleted_at IS NULL",
    workflowId,
  )?.count ?? 0;

/** With `lookAt`, it is looked at before its time, too. */
export function park(tx: Tx, run: Run, until: string, lookAt = until): void {
  update(tx, "workflow_runs", run.id, { status: "paused", resumes_at: until });
  goOn(tx, run.id, lookAt);
}

/** The run stands still until then. */
export interface Postponed {
  until: string;
  why: string;
  tries?: number;
  /** Until when the step can wait, where that is longer than the run knew. */
  sends_until?: string;
}

/** A step can't be done yet. */
export function postpone(tx: Tx, { id }: Run, { until, why, tries, sends_until }: Postponed): void {
  const fields = { status: "paused", resumes_at: until, error: why };
  update(tx, "workflow_runs", id, { ...fields, ...(sends_until && { sends_until }) });
  goOn(tx, id, until, tries);
}

/** Its workflow was switched off when it was due: it goes on when that is on again, if that is soon. */
export function hold(tx: Tx, id: string, due: string): void {
  update(tx, "workflow_runs", id, { status: "paused", resumes_at: due });
  goOn(tx, id, timeAfter(due, LONGEST_HELD));
}

/** Of one workflow, or of all. */
export function goOnWithHeld(tx: Tx, workflowId?: string): void {
  const held = tx.all<{ id: string }>(
    `SELECT id FROM workflow_runs
     WHERE status = 'paused' AND workflow_id = coalesce(?, workflow_id) AND resumes_at <= ?`,
    workflowId,
    tx.now,
  );
  for (const { id } of held) goOn(tx, id);
}
