import { expect, test } from "vitest";
import type { WorkflowDefinition } from "../../../domain/api/workflows.ts";
import { rememberLocation } from "../../api/whole-days.ts";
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

test("an unchanged workflow is saved as it was, and of a changed one only the changes are sent", () => {
  const draft = draftOf(stored);
  expect(definitionOf(draft)).toEqual(stored);
  expect(changesIn({ ...draft, name: " New " }, draft)).toEqual({ name: "New" });
});

test("only scheduled workflows have a schedule, and they have no event", () => {
  const draft = { ...draftOf(stored), trigger_type: "scheduled" as const };
  expect(definitionOf(draft)).toMatchObject({
    trigger_event: null,
    trigger_config: { recurrence: "daily", time_of_day: "09:00" },
  });
  expect(definitionOf(draftOf(stored))).not.toHaveProperty("trigger_config");
});

test("the steps of a template keep their ids, and its schedule uses the time zone of the account", () => {
  rememberLocation({ timezone: "Europe/Lisbon" });
  const { steps, schedule } = templateDraft("daily-digest-webhook");
  expect(steps.map(({ id }) => id)).toEqual(["s1"]);
  expect(schedule.timezone).toBe("Europe/Lisbon");
});

test("users are told one reason at a time why a workflow can't be saved", () => {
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
