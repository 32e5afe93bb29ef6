import { expect, test } from "vitest";
import type { ActionType, StepConfig } from "../../../domain/api/workflows.ts";
import { stepLabel, summaryOf } from "./steps.ts";

test.each<[ActionType, StepConfig, string]>([
  ["apply_tag", {}, ""],
  ["send_sms", { body: "x".repeat(61) }, `Send SMS: "${"x".repeat(60)}…"`],
  ["update_field", { field: "source", value: "web" }, 'Set entity.source = "web"'],
  ["fire_webhook", { url: "https://x.example/a", method: "put" }, "PUT x.example/a"],
  ["move_deal_stage", { stage_id: "1" }, "Move deal to stage"],
  ["create_deal", { title: "Job", value: "1200" }, 'Create deal "Job" · 1200'],
  ["branch", { condition: { any: [] } }, ""],
  [
    "branch",
    { condition: { any: [{ field: "a", op: "is_set" }] } },
    "If 1 condition match → 0 steps, else 0",
  ],
  ["delay", { delay_seconds: 0 }, ""],
  [
    "delay",
    { delay_seconds: 5_400, stop_if: { reply: true, optout: true, meeting: false } },
    "Wait 1.5h before next step · stop if they reply / opt out",
  ],
  ["delay", { until_date: "" }, "Wait until a date (not picked yet)"],
  [
    "delay",
    { until_date: "2026-11-03", until_offset_days: -1, until_time: "08:00" },
    "Wait until 1 day before 2026-11-03 at 08:00",
  ],
])("%s with %j reads %j", (type, config, summary) => {
  expect(summaryOf({ type, config })).toBe(summary);
});

test("steps without a name are labelled with their number", () => {
  const label = (config: StepConfig) => stepLabel({ type: "create_task", config }, 2);
  expect([label({ title: "Call" }), label({})]).toEqual([
    "Create task — Call",
    "Create task (step 3)",
  ]);
});
