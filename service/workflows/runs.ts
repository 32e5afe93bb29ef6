/** Starts, stores and ends runs. `running.ts` takes them from step to step. */
import type { RunStatus, StepResult, WorkflowStep } from "../../domain/api/workflows.ts";
import type { ProblemCode } from "../../domain/problems.ts";
import { contactName } from "../../domain/rows/sql.ts";
import { schedule } from "../core/jobs/jobs.ts";
import { emailOwner } from "../core/mail/owner-mail.ts";
import { insert, type Tx, update } from "../core/store/account.ts";
import type { Db } from "../core/store/sqlite.ts";
import { timeAfter } from "../core/store/times.ts";
import { markSender } from "./causes.ts";
import { MAX_DELAY_MS, runDeadline } from "./deadlines.ts";
import type { Workflow } from "./rows.ts";
import { isMet, type Subject } from "./values.ts";

export interface Run extends Subject {
  id: string;
  workflow_id: string;
  status: RunStatus;
  triggered_by: string;
  causes: string[];
  /** The last finished step, or the arm of a branch that the run has entered (`next-step.ts`). */
  after_step: string | null;
  resumes_at: string | null;
  /** When its present steps were due: when its event happened, or its last wait ended. The computer may have been off then. */
  due_at: string | null;
  /** After this time, messages of the run are left out (`sent-messages.ts`). */
  sends_until: string | null;
  /** 1 if its messages are only right on one day, such as "See you tomorrow". */
  is_for_day: number;
  /** 1 after a wait of days. What a schedule writes then no longer belongs to the day on which it ran. */
  has_waited_days: number;
  results: StepResult[];
  error: string | null;
  problem_code: ProblemCode | null;
  created_at: string;
}

const JSON_COLUMNS = ["payload", "causes", "results", "outputs"] as const;

export interface RunStart {
  /** The name of the event, or "schedule", "manual" or "webhook". */
  triggered_by: string;
  about?: { type: string; id: string } | null;
  payload?: unknown;
  causes?: readonly string[];
  stopped?: string;
  /** When the event happened, if the service learns of it only now. */
  at?: string;
}

const LOOP = "This workflow was started by what it did itself, so it stopped here.";

/** Runs whose condition isn't met are stored too, because users wonder why nothing happened. */
export function beginRun(tx: Tx, workflow: Workflow, start: RunStart): string {
  const { triggered_by, about = null, payload = null, causes = [], at = tx.now } = start;
  const subject = {
    entity_type: about?.type ?? null,
    entity_id: about?.id ?? null,
    event: triggered_by.includes(".") ? triggered_by : null,
    payload,
  };
  const mark = `workflow ${workflow.id}`;
  const stopped = causes.includes(mark) ? LOOP : start.stopped;
  const starts = !stopped && meetsCondition(tx, workflow, { ...subject, outputs: {} });
  const id = insert(tx, "workflow_runs", {
    ...subject,
    began_for: subject.entity_id,
    workflow_id: workflow.id,
    status: starts ? "running" : "skipped",
    triggered_by,
    payload: JSON.stringify(payload),
    causes: JSON.stringify([...causes, mark, ...markSender(tx, start)]),
    due_at: at,
    sends_until: runDeadline(tx, at, triggered_by === "schedule"),
    error: stopped,
  });
  if (starts) continueRun(tx, id);
  tx.run("UPDATE workflows SET last_run_at = ? WHERE id = ?", tx.now, workflow.id);
  deleteOldRuns(tx, workflow.id);
  return id;
}

function meetsCondition(tx: Tx, { condition }: Workflow, subject: Subject): boolean {
  // Doesn't read the record without need, because 500 runs may start together.
  const isOpen = !condition?.all?.length && !condition?.any?.length;
  return isOpen || isMet(tx, condition, subject);
}

export function addFailedRun(tx: Tx, workflow: Workflow, triggered_by: string, why: string): void {
  const fields = { workflow_id: workflow.id, status: "running", triggered_by, causes: "[]" };
  const id = insert(tx, "workflow_runs", fields);
  endRun(tx, { id, workflow_id: workflow.id }, "failed", why);
}

export function continueRun(tx: Tx, id: string, dueAt = tx.now, tries?: number): void {
  schedule(tx, { kind: "workflows.run", key: id, dueAt, payload: { id, tries } });
}

/** Plans a step that calls another server. Each workflow does one at a time, so that a slow server doesn't delay others. */
export function planOutsideStep(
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
  return row && toRun(row);
}

function toRun(row: Record<string, string | null>): Run {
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
    .map((row) => toRun(row) as ListedRun);
}

const MAX_FINISHED_RUNS = 1_000;

function deleteOldRuns(tx: Tx, workflowId: string): void {
  tx.run(
    `DELETE FROM workflow_runs WHERE workflow_id = ?1 AND status NOT IN ('running', 'paused')
       AND created_at < (SELECT created_at FROM workflow_runs WHERE workflow_id = ?1
                         ORDER BY created_at DESC LIMIT 1 OFFSET ${MAX_FINISHED_RUNS})`,
    workflowId,
  );
}

export type Outcome = Omit<StepResult, "id" | "type"> & {
  output?: object;
  followUp?(tx: Tx): void;
};

/** The run continues after `after`, which is the step itself or an arm of a branch. */
export function saveResult(
  tx: Tx,
  run: Run,
  { id = "", type }: WorkflowStep,
  { output, followUp, ...outcome }: Outcome,
  after = id,
): void {
  followUp?.(tx);
  // A wait has its result already.
  const others = run.results.filter((result) => result.id !== id);
  run.results = [...others, { id, type, ...outcome }];
  if (output) run.outputs = { ...run.outputs, [id]: { output: { ...output } } };
  run.after_step = after;
  update(tx, "workflow_runs", run.id, {
    results: JSON.stringify(run.results),
    outputs: JSON.stringify(run.outputs),
    after_step: after,
  });
}

const MAX_FAILURES = 20;

export function endRun(
  tx: Tx,
  run: Pick<Run, "id" | "workflow_id">,
  status: "completed" | "skipped" | "failed" | "expired",
  error: string | null = null,
): void {
  update(tx, "workflow_runs", run.id, { status, error, resumes_at: null });
  tx.run(
    `UPDATE workflows SET last_status = iif(last_status = 'auto_paused', last_status, ?1), consecutive_failures = CASE ?1
       WHEN 'failed' THEN consecutive_failures + 1 WHEN 'completed' THEN 0 ELSE consecutive_failures END
     WHERE id = ?2`,
    status,
    run.workflow_id,
  );
  const isPaused = tx.run(
    `UPDATE workflows SET is_active = 0, last_status = 'auto_paused'
     WHERE id = ? AND is_active = 1 AND consecutive_failures >= ${MAX_FAILURES}`,
    run.workflow_id,
  );
  if (status === "failed") warnOwner(tx, run.workflow_id, isPaused > 0, error);
}

/** Low, because a workflow that handles new leads may lose each of them until somebody looks. */
export const WARN_AT_FAILURES = 3;

function warnOwner(tx: Tx, id: string, isPaused: boolean, error: string | null): void {
  const { name = "", fails = 0 } =
    tx.get<{ name: string; fails: number }>(
      "SELECT name, consecutive_failures AS fails FROM workflows WHERE id = ?",
      id,
    ) ?? {};
  if (!isPaused && fails !== WARN_AT_FAILURES) return;
  emailOwner(tx, {
    subject: `The workflow “${name}” ${isPaused ? "is paused" : "keeps failing"}`,
    text: [
      `It failed ${fails} times in a row, the last time with: ${error ?? "no reason given"}`,
      isPaused
        ? "Open its run history in Halvery, mend the cause, then resume it."
        : `Open its run history in Halvery and mend the cause. After ${MAX_FAILURES} times it pauses.`,
    ],
  });
}

export const countWaitingRuns = (db: Db, workflowId: string): number =>
  db.get<{ count: number }>(
    "SELECT count(*) AS count FROM workflow_runs WHERE workflow_id = ? AND status = 'paused' AND deleted_at IS NULL",
    workflowId,
  )?.count ?? 0;

/** With `checkAt`, the run is checked earlier, too. */
export function pauseRun(tx: Tx, run: Run, until: string, checkAt = until): void {
  update(tx, "workflow_runs", run.id, { status: "paused", resumes_at: until });
  continueRun(tx, run.id, checkAt);
}

export interface Postponed {
  until: string;
  why: string;
  tries?: number;
  /** Set if the step can wait longer than the run's `sends_until`. */
  sends_until?: string;
}

export function postponeStep(
  tx: Tx,
  { id }: Run,
  { until, why, tries, sends_until }: Postponed,
): void {
  const fields = { status: "paused", resumes_at: until, error: why };
  update(tx, "workflow_runs", id, { ...fields, ...(sends_until && { sends_until }) });
  continueRun(tx, id, until, tries);
}

/** Pauses a run that is due while its workflow is switched off. It continues if the workflow is switched on soon. */
export function holdRun(tx: Tx, id: string, due: string): void {
  update(tx, "workflow_runs", id, { status: "paused", resumes_at: due });
  continueRun(tx, id, timeAfter(due, MAX_DELAY_MS));
}

export function continueHeldRuns(tx: Tx, workflowId?: string): void {
  const held = tx.all<{ id: string }>(
    `SELECT id FROM workflow_runs
     WHERE status = 'paused' AND workflow_id = coalesce(?, workflow_id) AND resumes_at <= ?`,
    workflowId,
    tx.now,
  );
  for (const { id } of held) continueRun(tx, id);
}
