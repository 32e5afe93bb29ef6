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
import type { Change } from "../../domain/changes.ts";
import { group, passed } from "../operation.ts";

export const workflows = group("workflows", {
  getSendCaps: passed<() => SendCaps>("GET /workflows/send-caps"),
  /** Changes only what is given. */
  setSendCaps: passed<(caps: Change<Partial<WorkflowCaps>>) => SendCaps>(
    "PUT /workflows/send-caps",
  ),
  getSendWindow: passed<() => SendWindow | null>("GET /workflows/send-window", "window"),
  /** Null lets them send at any hour. */
  setSendWindow: passed<(change: Change<{ window: SendWindow | null }>) => SendWindow | null>(
    "PUT /workflows/send-window",
    "window",
  ),
  list: passed<() => WorkflowSummary[]>("GET /workflows", "workflows"),
  get: passed<(id: string) => WorkflowSummary>("GET /workflows/:id", "workflow"),
  create: passed<(definition: WorkflowDefinition) => WorkflowSummary>(
    "POST /workflows",
    "workflow",
  ),
  update: passed<(id: string, changes: Change<WorkflowChanges>) => WorkflowSummary>(
    "PATCH /workflows/:id",
    "workflow",
  ),
  /** Its runs go with it. */
  delete: passed<(id: string) => { ok: true }>("DELETE /workflows/:id"),
  /** The newest ones, the last one first. */
  runs: passed<(id: string) => WorkflowRun[]>("GET /workflows/:id/runs", "runs"),
  run: passed<(id: string, subject: RunSubject) => RunOutcome>("POST /workflows/:id/run"),
  /** When it would fire next, in seconds since 1970. */
  previewSchedule: passed<(schedule: ScheduleConfig) => number[]>(
    "POST /workflows/preview-schedule {trigger_config}",
    "fires",
    { channel: "workflows:preview-schedule" },
  ),
});
