/** Automations. Webhooks and assistants stand in `connections.ts`. */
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
import { group, later } from "../operation.ts";

export const workflows = group("workflows", {
  getSendCaps: later<() => SendCaps>("GET /workflows/send-caps"),
  /** Changes only what is given. */
  setSendCaps: later<(caps: Partial<WorkflowCaps>) => SendCaps>("PUT /workflows/send-caps"),
  getSendWindow: later<() => SendWindow | null>("GET /workflows/send-window", "window"),
  /** Null lets them send at any hour. */
  setSendWindow: later<(window: SendWindow | null) => SendWindow | null>(
    "PUT /workflows/send-window {window}",
    "window",
  ),
  list: later<() => WorkflowSummary[]>("GET /workflows", "workflows"),
  get: later<(id: string) => WorkflowSummary>("GET /workflows/:id", "workflow"),
  create: later<(definition: WorkflowDefinition) => WorkflowSummary>("POST /workflows", "workflow"),
  update: later<(id: string, changes: WorkflowChanges) => WorkflowSummary>(
    "PATCH /workflows/:id",
    "workflow",
  ),
  /** Its runs go with it. */
  delete: later<(id: string) => { ok: true }>("DELETE /workflows/:id"),
  /** The newest ones, the last one first. */
  runs: later<(id: string) => WorkflowRun[]>("GET /workflows/:id/runs", "runs"),
  run: later<(id: string, subject: RunSubject) => RunOutcome>("POST /workflows/:id/run"),
  /** When it would fire next, in seconds since 1970. */
  previewSchedule: later<(schedule: ScheduleConfig) => number[]>(
    "POST /workflows/preview-schedule {trigger_config}",
    "fires",
    { channel: "workflows:preview-schedule" },
  ),
});
