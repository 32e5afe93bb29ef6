import { expect, test } from "vitest";
import type { SendCaps, WorkflowStep } from "../../domain/api/workflows.ts";
import { DAY_MS } from "../../domain/durations.ts";
import { backupOf, password, restore } from "../data/testing.ts";
import { testService } from "../testing.ts";
import { ARMS } from "./next-step.ts";
import { step, workflowsOf } from "./testing.ts";

const note = step("create_note", { body: "x" });
const branch = (...steps: WorkflowStep[]): WorkflowStep =>
  step("branch", Object.fromEntries([[ARMS[0], steps]]));
const nested = (depth: number): WorkflowStep => (depth ? branch(nested(depth - 1)) : note);

test.each<[string, object, string]>([
  [
    "a step without its fields",
    { steps: [note, step("send_sms")] },
    "Step 2, Send SMS: the message is missing.",
  ],
  [
    "a long wait in a branch",
    { steps: [branch(step("delay", { delay_seconds: 61 }))] },
    "60 seconds at most",
  ],
  [
    "a text that isn't a date",
    { steps: [step("delay", { until_date: "next Friday" })] },
    'Step 1, Wait: "next Friday" is not a date such as 2027-03-08.',
  ],
  ["no step", { steps: [] }, "add at least one"],
  ["51 steps", { steps: Array(51).fill(note) }, "50 steps at most"],
  ["branches four deep", { steps: [nested(4)] }, "three deep"],
  [
    "an inbound webhook that isn't there",
    { trigger_type: "inbound_webhook", trigger_event: "contact.created" },
    "Pick the inbound webhook",
  ],
  ["an unknown event", { trigger_event: "contact.exploded" }, "none that there is"],
  [
    "an incomplete schedule",
    { trigger_type: "scheduled", trigger_config: { recurrence: "weekly", time_of_day: "09:00" } },
    "Pick at least one weekday.",
  ],
  [
    "an unknown zone",
    {
      trigger_type: "scheduled",
      trigger_config: { recurrence: "daily", time_of_day: "09:00", timezone: "Mars" },
    },
    "not a time zone",
  ],
  ["no name", { name: " " }, "Name is missing."],
])("%s is refused in plain words", async (_, fields, words) => {
  const { call } = await testService().signUp();
  const whole = {
    name: "W",
    trigger_type: "entity_event",
    trigger_event: "contact.created",
    steps: [note],
  };
  const { status, body } = await call<{ message: string }>("POST", "/workflows", {
    ...whole,
    ...fields,
  });
  expect(body.message).toContain(words);
  expect(status).toBe(400);
});

test("a paused workflow may be incomplete until it is resumed, and 50 workflows are the limit", async () => {
  const on = testService();
  const client = await on.signUp();
  const { create, get } = workflowsOf(client, on);
  const { id } = await create({
    is_active: false,
    trigger_event: "contact.created",
    steps: [step("send_sms")],
  });
  const resumed = await client.call("PATCH", `/workflows/${id}`, { is_active: true });
  expect(resumed.body).toMatchObject({
    message: expect.stringContaining("the message is missing"),
  });
  expect(await get(id)).toMatchObject({
    is_active: false,
    description: null,
    trigger_event: "contact.created",
  });
  for (let n = 1; n < 50; n++) await create({ trigger_type: "manual", steps: [note] });
  const more = await client.call("POST", "/workflows", {
    name: "W",
    trigger_type: "manual",
    steps: [note],
  });
  expect(more).toMatchObject({
    status: 409,
    body: { message: expect.stringContaining("50 workflows") },
  });
  await client.call("DELETE", `/workflows/${id}`);
  expect((await client.call("DELETE", `/workflows/${id}`)).status).toBe(200);
  expect((await client.call("GET", `/workflows/${id}`)).status).toBe(404);
});

test("two people change one workflow: both changes are kept, unless they are in the same field", async () => {
  const on = testService();
  const client = await on.signUp();
  const { create, get } = workflowsOf(client, on);
  const schedule = { recurrence: "daily", time_of_day: "09:00" } as const;
  const began = await create({
    trigger_type: "scheduled",
    trigger_config: schedule,
    steps: [note],
  });
  const save = (changes: object, before: object) =>
    client.call("PATCH", `/workflows/${began.id}`, { ...changes, before });
  const { steps, trigger_config } = began;
  const hers = { steps: [...steps, note], name: "Hers" };
  expect((await save(hers, { steps, name: began.name })).status).toBe(200);
  // The reply was lost, so the same request is sent again.
  expect((await save(hers, { steps, name: began.name })).status).toBe(200);
  const later = { trigger_config: { ...schedule, time_of_day: "10:00" } };
  expect((await save(later, { trigger_config })).status).toBe(200);
  const his = { steps: [note], description: "His" };
  const { steps: present } = await get(began.id);
  expect(await save(his, { steps, description: null })).toMatchObject({
    status: 409,
    body: { error: "CHANGED", present: { steps: present } },
  });
  expect((await save(his, { steps: present, description: null })).status).toBe(200);
  expect(await get(began.id)).toMatchObject({ name: "Hers", description: "His", ...later });
});

test("a daily schedule runs once after a week without the program, and goes on after a restore", async () => {
  const on = testService();
  const client = await on.signUp();
  const workflows = workflowsOf(client, on);
  const { id, next_fire_at } = await workflows.create({
    trigger_type: "scheduled",
    trigger_config: { recurrence: "daily", time_of_day: "02:30", timezone: "America/Toronto" },
    steps: [step("create_task", { title: "t" })],
  });
  expect(new Date((next_fire_at ?? 0) * 1_000).toISOString()).toBe("2027-03-02T07:30:00.000Z");
  on.setTime(7 * DAY_MS);
  await workflows.settle(3);
  expect(await workflows.runs(id)).toHaveLength(1);
  const data = await backupOf(client);
  await restore(client, { data, mode: "replace", password });
  // This includes the night in which the clocks skip 2:30.
  await on.passDays(7);
  await workflows.settle(3);
  expect(await workflows.runs(id)).toHaveLength(1 + 7);
  const { body } = await client.call<{ fires: number[] }>("POST", "/workflows/preview-schedule", {
    trigger_config: { recurrence: "hourly", minute_of_hour: 5 },
  });
  expect(body.fires).toHaveLength(5);
});

test("hours and daily limits of all workflows", async () => {
  const { call } = await testService().signUp();
  const caps = await call<SendCaps>("PUT", "/workflows/send-caps", { sms: 0 });
  expect(caps.body).toEqual({
    caps: { email: null, sms: 0 },
    today: { email: 0, sms: 0 },
    defaults: { email: 400, sms: 200 },
  });
  const window = { days: [1], start_hour: 9, end_hour: 9 };
  expect((await call("PUT", "/workflows/send-window", { window })).status).toBe(400);
  const open = { window: { ...window, end_hour: 10 } };
  expect((await call("PUT", "/workflows/send-window", open)).body).toEqual(open);
  await call("PUT", "/workflows/send-window", { window: null });
  expect((await call("GET", "/workflows/send-window")).body).toEqual({ window: null });
});
