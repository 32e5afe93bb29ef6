/** Stored workflows, as they are read. */
import type { WorkflowDefinition, WorkflowSummary } from "../../domain/api/workflows.ts";
import { refuse } from "../ground/refusal.ts";
import type { Db } from "../ground/store/sqlite.ts";

export interface Workflow
  extends Omit<WorkflowDefinition, "trigger_config">,
    Pick<WorkflowSummary, "id" | "trigger_config" | "consecutive_failures" | "last_status"> {
  problem: string | null;
  /** What it asks for and was deleted (`records/naming.ts`). */
  missing: string | null;
  last_run_at: string | null;
  last_fired_at: string | null;
}

type Json = "trigger_config" | "condition" | "steps";
type Row = Omit<Workflow, Json | "is_active"> &
  Record<Json, string | null> & {
    is_active: number;
    is_lost: number;
  };

const LIVING = "FROM workflows WHERE deleted_at IS NULL";
/** While its inbound webhook is gone, it is switched off and has no trigger. */
const READ = `SELECT *, trigger_type = 'inbound_webhook' AND trigger_event NOT IN (
    SELECT id FROM inbound_webhooks WHERE deleted_at IS NULL) AS is_lost ${LIVING}`;

export const allWorkflows = (db: Db): Workflow[] =>
  db.all<Row>(`${READ} ORDER BY created_at DESC, id DESC`).map(read);

export function findWorkflow(db: Db, id: string): Workflow | undefined {
  const row = db.get<Row>(`${READ} AND id = ?`, id);
  return row && read(row);
}

export function workflowById(db: Db, id: string): Workflow {
  const workflow = findWorkflow(db, id);
  if (!workflow) throw refuse("NOT_FOUND", "This workflow is no longer there.");
  return workflow;
}

const LISTENING = "AND is_active = 1 AND trigger_event = ?";

/** Asked at every event, so it reads nothing but an index. */
export const isAwaited = (db: Db, event: string): boolean =>
  db.get(`SELECT 1 ${LIVING} ${LISTENING} LIMIT 1`, event) !== undefined;

/** Those that start by an event, or by the inbound webhook of this id. */
export const listeningTo = (db: Db, event: string): Workflow[] =>
  db.all<Row>(`${READ} ${LISTENING} ORDER BY created_at`, event).map(read);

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

const read = ({ trigger_config, condition, steps, is_active, is_lost, ...row }: Row): Workflow => ({
  ...row,
  is_active: is_active === 1 && !is_lost,
  trigger_event: is_lost ? null : row.trigger_event,
  trigger_config: trigger_config ? JSON.parse(trigger_config) : null,
  condition: condition ? JSON.parse(condition) : null,
  steps: steps ? JSON.parse(steps) : [],
});
