/** Reads workflows from the database. */
import type { WorkflowDefinition, WorkflowSummary } from "../../domain/api/workflows.ts";
import { refuse } from "../core/refusal.ts";
import type { Db } from "../core/store/sqlite.ts";

export interface Workflow
  extends Omit<WorkflowDefinition, "trigger_config">,
    Pick<WorkflowSummary, "id" | "trigger_config" | "consecutive_failures" | "last_status"> {
  problem: string | null;
  /** The deleted things that it uses, as JSON (`records/uses.ts`). */
  missing: string | null;
  last_run_at: string | null;
  last_fired_at: string | null;
}

type JsonColumn = "trigger_config" | "condition" | "steps";
type Row = Omit<Workflow, JsonColumn | "is_active"> &
  Record<JsonColumn, string | null> & {
    is_active: number;
    has_lost_webhook: number;
  };

const FROM_WORKFLOWS = "FROM workflows WHERE deleted_at IS NULL";
/** A workflow whose inbound webhook was deleted counts as switched off and has no trigger. */
const SELECT_WORKFLOWS = `SELECT *, trigger_type = 'inbound_webhook' AND trigger_event NOT IN (
    SELECT id FROM inbound_webhooks WHERE deleted_at IS NULL) AS has_lost_webhook ${FROM_WORKFLOWS}`;

export const allWorkflows = (db: Db): Workflow[] =>
  db.all<Row>(`${SELECT_WORKFLOWS} ORDER BY created_at DESC, id DESC`).map(toWorkflow);

export function findWorkflow(db: Db, id: string): Workflow | undefined {
  const row = db.get<Row>(`${SELECT_WORKFLOWS} AND id = ?`, id);
  return row && toWorkflow(row);
}

export function workflowById(db: Db, id: string): Workflow {
  const workflow = findWorkflow(db, id);
  if (!workflow) throw refuse("NOT_FOUND", "This workflow is no longer there.");
  return workflow;
}

/** False if failures have paused the workflow, or because something that it uses was deleted. */
export const isPausedByUser = (db: Db, id: string): boolean =>
  db.get(
    "SELECT 1 FROM workflows WHERE id = ? AND is_active = 0 AND last_status IS NOT 'auto_paused'",
    id,
  ) !== undefined;

const STARTED_BY_EVENT = "AND is_active = 1 AND trigger_event = ?";

/** Runs at every event, so it reads only an index. */
export const startsWorkflows = (db: Db, event: string): boolean =>
  db.get(`SELECT 1 ${FROM_WORKFLOWS} ${STARTED_BY_EVENT} LIMIT 1`, event) !== undefined;

/** `event` may also be the id of an inbound webhook. */
export const workflowsStartedBy = (db: Db, event: string): Workflow[] =>
  db.all<Row>(`${SELECT_WORKFLOWS} ${STARTED_BY_EVENT} ORDER BY created_at`, event).map(toWorkflow);

export const columnsOf = ({
  trigger_config,
  condition,
  steps,
  is_active,
  ...rest
}: WorkflowDefinition) => ({
  ...rest,
  is_active: is_active ? 1 : 0,
  trigger_config: trigger_config ? JSON.stringify(trigger_config) : null,
  condition: condition && JSON.stringify(condition),
  steps: JSON.stringify(steps),
});

const toWorkflow = ({
  trigger_config,
  condition,
  steps,
  is_active,
  has_lost_webhook,
  ...row
}: Row): Workflow => ({
  ...row,
  is_active: is_active === 1 && !has_lost_webhook,
  trigger_event: has_lost_webhook ? null : row.trigger_event,
  trigger_config: trigger_config ? JSON.parse(trigger_config) : null,
  condition: condition ? JSON.parse(condition) : null,
  steps: steps ? JSON.parse(steps) : [],
});
