import type { WorkflowRun, WorkflowSummary } from "../../../domain/api/workflows.ts";
import { WORKFLOW_TEMPLATES } from "../../../domain/workflows/templates.ts";

const HOUR_SECONDS = 3_600;
const hoursFromNow = (hours: number) => Math.round(Date.now() / 1_000) + hours * HOUR_SECONDS;

const workflow = (name: string, fields: Partial<WorkflowSummary>): WorkflowSummary => ({
  id: name,
  name,
  description: null,
  is_active: true,
  trigger_type: "entity_event",
  trigger_event: "contact.created",
  trigger_config: null,
  condition: null,
  steps: [],
  paused_runs: 0,
  consecutive_failures: 0,
  last_status: "completed",
  last_run_at: hoursFromNow(-5),
  next_fire_at: null,
  last_fired_at: null,
  ...fields,
});

export const workflows: WorkflowSummary[] = [
  workflow("Quoted: ask, then call", {
    description: "Three days after a quote, big jobs get a call and small ones a text.",
    trigger_event: "deal.stage_changed",
    condition: { all: [{ field: "trigger.payload.to_stage_name", op: "equals", value: "Quoted" }] },
    steps: [
      {
        id: "s1",
        type: "send_email",
        config: {
          subject: "Your quote from Okafor Joinery",
          body_html: "<p>Hi {{first_name}},</p>",
        },
      },
      {
        id: "s2",
        type: "delay",
        config: { delay_seconds: 72 * HOUR_SECONDS, stop_if: { reply: true } },
      },
      {
        id: "s3",
        type: "branch",
        config: {
          condition: {
            all: [{ field: "entity.value_cents", op: "greater_than", value: "1000000" }],
          },
          // biome-ignore lint/suspicious/noThenProperty: that is how the steps of a branch are called
          then: [{ id: "s4", type: "create_task", config: { title: "Call {{first_name}}" } }],
          else: [{ id: "s5", type: "send_sms", config: { body: "Hi {{first_name}}!" } }],
        },
      },
    ],
    paused_runs: 2,
  }),
  ...WORKFLOW_TEMPLATES.slice(0, 2).map(({ name, definition }) =>
    workflow(name, { ...definition, trigger_config: null }),
  ),
];

export function getWorkflow(id: string): WorkflowSummary {
  const found = workflows.find((workflow) => workflow.id === id);
  if (!found) throw new Error("This workflow is no longer there.");
  return found;
}

export const runsOf = (id: string): WorkflowRun[] => [
  {
    id: "r1",
    status: "completed",
    triggered_by: getWorkflow(id).trigger_event ?? "",
    started_at: hoursFromNow(-5),
    step_results: getWorkflow(id)
      .steps.slice(0, 1)
      .map(({ id: step = "", type }) => ({
        id: step,
        type,
        status: "ok",
        detail: null,
        error: null,
      })),
    error: null,
  },
];
