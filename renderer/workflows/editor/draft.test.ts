import { expect, test } from "vitest";
import type { WorkflowDefinition } from "../../../domain/api/workflows.ts";
import { keepWhereabouts } from "../../api/whole-days.ts";
import { changesIn, definitionOf, draftOf, faultOf, templateDraft } from "./draft.ts";

const stored: WorkflowDefinition = {
  name: "Quoted",
  description: null,
  is_active: false,
  trigger_type: "inbound_webhook",
  trigger_event: "link-1",
  condition: {
    all: [{ field: "entity.city", op: "is_set" }],
    any: [{ field: "entity.email", op: "is_set" }],
  },
  steps: [{ id: "s_1", type: "create_note", config: { body: "Hi" }, on_error: "continue" }],
};

test("a workflow that nobody changed is saved as it was, and of others only what is new", () => {
  const draft = draftOf(stored);
  expect(definitionOf(draft)).toEqual(stored);
  expect(changesIn({ ...draft, name: " New " }, draft)).toEqual({ name: "New" });
});

test("a schedule goes with scheduled workflows only, and an event with none of them", () => {
  const draft = { ...draftOf(stored), trigger_type: "scheduled" as const };
  expect(definitionOf(draft)).toMatchObject({
    trigger_event: null,
    trigger_config: { recurrence: "daily", time_of_day: "09:00" },
  });
  expect(definitionOf(draftOf(stored))).not.toHaveProperty("trigger_config");
});

test("a template's steps keep the names by which others read them, and its schedule runs by the shop's clock", () => {
  keepWhereabouts({ timezone: "Europe/Lisbon" });
  const { steps, schedule } = templateDraft("daily-digest-webhook");
  expect(steps.map(({ id }) => id)).toEqual(["s1"]);
  expect(schedule.timezone).toBe("Europe/Lisbon");
});

test("what keeps it from being saved is told one thing at a time", () => {
  const draft = draftOf({ trigger_type: "scheduled" });
  const named = { ...draft, name: "x" };
  const full = { ...named, steps: draftOf(stored).steps };
  const weekly = { ...full, schedule: { ...full.schedule, recurrence: "weekly" as const } };
  expect([draft, named, weekly, full].map(faultOf)).toEqual([
    "Name is required",
    "Add at least one action step",
    "Pick at least one weekday",
    null,
  ]);
});
