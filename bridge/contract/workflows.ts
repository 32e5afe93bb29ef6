/** Workflows. Webhooks and assistants are in `connections.ts`. */
import type {
  RunOutcome,
  RunSubject,
  ScheduleConfig,
  SendCaps,
  SendWindow,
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
  run: forward<(id: string, subject: RunSubject) => RunOutcome>("POST /workflows/:id/run"),
  /** In seconds since 1970. */
  previewSchedule: forward<(schedule: ScheduleConfig) => number[]>(
    "POST /workflows/preview-schedule {trigger_config}",
    "fires",
    { channel: "workflows:preview-schedule" },
  ),
});
