/** Workflows. Webhooks and assistants are in `connections.ts`. */
import type {
  RunOutcome,
  RunSubject,
  ScheduleConfig,
  SendCaps,
  SendWindow,
  StartableWorkflow,
  WorkflowCaps,
  WorkflowChanges,
  WorkflowDefinition,
  WorkflowRun,
  WorkflowSummary,
} from "../../domain/api/workflows.ts";
import type { Change } from "../../domain/changes.ts";
import { forward, group } from "../operation.ts";

export const workflows = group("workflows", {
  getSendCaps: forward<() => SendCaps>("GET /workflows/send-caps"),
  /** Changes only the given limits. */
  setSendCaps: forward<(caps: Change<Partial<WorkflowCaps>>) => SendCaps>(
    "PUT /workflows/send-caps",
  ),
  getSendWindow: forward<() => SendWindow | null>("GET /workflows/send-window", "window"),
  /** Null allows any hour. */
  setSendWindow: forward<(change: Change<{ window: SendWindow | null }>) => SendWindow | null>(
    "PUT /workflows/send-window",
    "window",
  ),
  list: forward<() => WorkflowSummary[]>("GET /workflows", "workflows"),
  get: forward<(id: string) => WorkflowSummary>("GET /workflows/:id", "workflow"),
  create: forward<(definition: WorkflowDefinition) => WorkflowSummary>(
    "POST /workflows",
    "workflow",
  ),
  update: forward<(id: string, changes: Change<WorkflowChanges>) => WorkflowSummary>(
    "PATCH /workflows/:id",
    "workflow",
  ),
  delete: forward<(id: string) => { ok: true }>("DELETE /workflows/:id"),
  /** Newest first. */
  runs: forward<(id: string) => WorkflowRun[]>("GET /workflows/:id/runs", "runs"),
  /** Returns the workflows that start with the tags of a bulk change. The user decides whether they do. */
  startableByTags: forward<(batchId: string) => StartableWorkflow[]>(
    "GET /batches/:id/workflows",
    "workflows",
  ),
  startByTags: forward<(batchId: string, workflowId: string) => void>(
    "POST /batches/:id/workflows {workflow_id}",
  ),
  run: forward<(id: string, subject: RunSubject) => RunOutcome>("POST /workflows/:id/run"),
  /** In seconds since 1970. */
  previewSchedule: forward<(schedule: ScheduleConfig) => number[]>(
    "POST /workflows/preview-schedule {trigger_config}",
    "fires",
    { channel: "workflows:preview-schedule" },
  ),
});
