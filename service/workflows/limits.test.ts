/** When workflows send: in their hours, within the daily limits, and without waiting for others. */
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { expect, onTestFinished, test } from "vitest";
import type { StepConfig, WorkflowStep } from "../../domain/api/workflows.ts";
import { cable } from "../core/providers/cable-testing.ts";
import { deskShop } from "../frontdesk/testing.ts";
import { ADA, MONDAY_TO_FRIDAY, receiver, step, textingShop, workflowsOf } from "./testing.ts";

test("a reminder is sent on its day, also on a Sunday or in the evening, and other texts wait for open hours", async () => {
  const { client, workflows, textsUntil } = await textingShop();
  await client.call("PUT", "/workflows/send-window", { window: MONDAY_TO_FRIDAY });
  const waits: [wait: StepConfig, body: string][] = [
    [{ until_offset_days: -1, until_time: "07:00" }, "See you tomorrow"],
    [{ until_time: "18:00" }, "How was it today?"],
    [{ until_offset_days: 5 }, "Would you write a review?"],
  ];
  for (const [wait, body] of waits) {
    const delay = step("delay", { until_date: "{{entity.due_at}}", ...wait });
    await workflows.on("task.created", delay, step("send_sms", { to: ADA, body }));
  }
  await workflows.create({
    trigger_type: "scheduled",
    trigger_config: { recurrence: "weekly", days_of_week: [5], time_of_day: "18:30" },
    steps: [step("send_sms", { to: ADA, body: "The week is over" })],
  });
  await client.call("POST", "/tasks", { title: "Visit", due_at: "2027-03-08T15:00:00Z" });
  expect(await textsUntil(15)).toEqual([
    "03-07 09:00 See you tomorrow",
    "03-08 09:00 The week is over",
    "03-08 18:00 How was it today?",
    "03-15 09:00 The week is over",
    "03-15 09:00 Would you write a review?",
  ]);
});

test("texts of a schedule above the daily limit are sent on the next days, and delay no reminder", async () => {
  const { on, client, workflows, textsUntil } = await textingShop();
  await client.call("PUT", "/workflows/send-caps", { sms: 2 });
  await workflows.on("contact.created", step("apply_tag", { tag_name: "Club" }));
  for (const [i, first_name] of ["Ada", "Bo", "Cy", "Di", "Ed", "Flo", "Guy"].entries()) {
    const phone = `+1800555010${i}`;
    await client.call("POST", "/contacts", { first_name, phone });
  }
  await workflows.create({
    trigger_type: "scheduled",
    trigger_config: {
      recurrence: "weekly",
      days_of_week: [4],
      time_of_day: "09:00",
      audience: { tags: ["Club"] },
    },
    steps: [step("send_sms", { body: "News" })],
  });
  const today = step("delay", { until_date: "{{entity.due_at}}", until_time: "10:00" });
  await workflows.on("task.created", today, step("send_sms", { to: ADA, body: "See you today" }));
  await client.call("POST", "/tasks", { title: "Visit", due_at: "2027-03-04T15:00:00Z" });
  await textsUntil(5);
  // The computer is off at the weekend, when more texts were planned.
  on.setTime("2027-03-08T06:00:00Z");
  expect(await textsUntil(10)).toEqual([
    "03-04 09:00 News",
    "03-04 09:00 News",
    "03-04 10:00 See you today",
    "03-05 08:00 News",
    "03-05 08:00 News",
    "03-08 08:00 News",
    "03-08 08:00 News",
    "03-09 08:00 News",
  ]);
});

test("a text that was left out at night takes no place from an answer", async () => {
  const { on, client, workflows, sentTexts } = await textingShop();
  await client.call("PUT", "/workflows/send-caps", { sms: 1 });
  await workflows.create({
    trigger_type: "scheduled",
    trigger_config: { recurrence: "daily", time_of_day: "18:30" },
    steps: [step("send_sms", { to: ADA, body: "Open today" })],
  });
  await workflows.on("contact.created", step("send_sms", { body: "Welcome" }));
  const { env } = on.service;
  const url = env.TWILIO_URL;
  env.TWILIO_URL = "http://127.0.0.1:1";
  on.setTime("2027-03-02T18:30:00Z");
  await workflows.settle();
  env.TWILIO_URL = url;
  on.setTime("2027-03-02T23:10:00Z");
  await workflows.settle();
  await client.call("POST", "/contacts", { first_name: "Bo", phone: "+18005550122" });
  await workflows.settle();
  expect(sentTexts()).toEqual(["03-02 23:10 Welcome"]);
});

test("if the limit is too low for a schedule, it isn't always the same people who get nothing", async () => {
  const { client, workflows, twilio, textsUntil } = await textingShop();
  await client.call("PUT", "/workflows/send-caps", { sms: 1 });
  await workflows.on("contact.created", step("apply_tag", { tag_name: "Club" }));
  for (let i = 0; i < 5; i++) {
    await client.call("POST", "/contacts", { first_name: `C${i}`, phone: `+1800555010${i}` });
  }
  await workflows.create({
    trigger_type: "scheduled",
    trigger_config: { recurrence: "daily", time_of_day: "09:00", audience: { tags: ["Club"] } },
    steps: [step("send_sms", { body: "Open today" })],
  });
  expect(await textsUntil(12)).toHaveLength(11);
  expect(new Set(twilio.texts.map(({ to }) => to)).size).toBeGreaterThan(1);
});

test("a run waits until the open hours, so replies, payments and moved appointments still count", async () => {
  const { on, client, workflows, twilio, textsUntil } = await textingShop();
  await client.call("PUT", "/workflows/send-window", { window: MONDAY_TO_FRIDAY });
  const say = (body: string) => step("send_sms", { to: ADA, body });
  const until = { until_offset_days: -1, until_time: "07:00" };
  const delay = step("delay", { until_date: "{{entity.due_at}}", ...until });
  await workflows.on("task.created", delay, say("See you {{entity.due_at}}"));
  const days = { delay_seconds: 5 * 86_400 };
  const replied = step("delay", { ...days, stop_if: { reply: true } });
  await workflows.on("contact.created", replied, say("Still there, {{first_name}}?"));
  const hasPaid = { all: [{ field: "contact.notes", op: "contains" as const, value: "paid" }] };
  const remind = step("branch", { condition: hasPaid, else: [say("Please pay, {{first_name}}")] });
  await workflows.on("contact.created", step("delay", days), remind);
  const post = async (path: string, body: object) =>
    Object.values((await client.call<Record<string, { id: string }>>("POST", path, body)).body)[0];
  await post("/contacts", { first_name: "Ada", phone: ADA });
  const bo = await post("/contacts", { first_name: "Bo", phone: "+18005550122" });
  const visit = await post("/tasks", { title: "Visit", due_at: "2027-03-08T15:00:00Z" });
  // The contacts' waits end on Saturday, the appointment's wait on Sunday at 7.
  await textsUntil(6);
  on.setTime("2027-03-07T07:00:01Z");
  await workflows.settle();
  twilio.receive(ADA, "Here I am");
  await client.call("PATCH", `/contacts/${bo?.id}`, { notes: "Has paid" });
  await client.call("PATCH", `/tasks/${visit?.id}`, { due_at: "2027-03-10T15:00:00Z" });
  expect(await textsUntil(9)).toEqual([
    "03-08 09:00 Please pay, Ada",
    "03-08 09:00 Still there, Bo?",
    "03-09 09:00 See you Wednesday, March 10, 2027 at 3:00 PM",
  ]);
});

test("a message that follows a day after another one does so even if the first waited for open hours", async () => {
  const { on, client, workflows, textsUntil } = await textingShop();
  await client.call("PUT", "/workflows/send-window", { window: MONDAY_TO_FRIDAY });
  const [first, second] = ["Welcome", "Any questions?"].map((body) => step("send_sms", { body }));
  const day = step("delay", { delay_seconds: 86_400 });
  await workflows.on("contact.created", first as WorkflowStep, day, second as WorkflowStep);
  on.setTime("2027-03-05T18:00:00Z");
  await client.call("POST", "/contacts", { first_name: "Ada", phone: ADA });
  expect(await textsUntil(10)).toEqual(["03-08 09:00 Welcome", "03-09 09:00 Any questions?"]);
});

test("a paused workflow sends nothing until it is resumed", async () => {
  const { on, client, workflows, textsUntil } = await textingShop();
  await client.call("PUT", "/workflows/send-window", { window: MONDAY_TO_FRIDAY });
  const { id } = await workflows.on("contact.created", step("send_sms", { body: "Welcome" }));
  on.setTime("2027-03-05T18:00:00Z");
  await client.call("POST", "/contacts", { first_name: "Ada", phone: ADA });
  await workflows.settle();
  await client.call("PATCH", `/workflows/${id}`, { is_active: false });
  expect(await textsUntil(8)).toEqual([]);
  await client.call("PATCH", `/workflows/${id}`, { is_active: true });
  expect(await textsUntil(9)).toEqual(["03-09 09:00 Welcome"]);
});

test("a webhook address that never answers delays no other workflow", async () => {
  const { on, client, workflows } = await textingShop();
  const silent = createServer(() => {}).listen(0, "127.0.0.1");
  onTestFinished(() => {
    silent.closeAllConnections();
    silent.close();
  });
  await new Promise((resolve) => silent.once("listening", resolve));
  const url = `http://127.0.0.1:${(silent.address() as AddressInfo).port}/`;
  const { posts, url: quick } = await receiver();
  await workflows.on("contact.created", step("fire_webhook", { url }));
  await workflows.on("contact.created", step("fire_webhook", { url: quick }));
  await workflows.on("contact.created", step("create_task", { title: "Greet {{first_name}}" }));
  for (let i = 0; i < 12; i++) await client.call("POST", "/contacts", { first_name: `C${i}` });
  const tasks = () => client.account.get("SELECT count(*) AS count FROM tasks");
  await expect
    .poll(async () => {
      on.setTime(1_000);
      await on.service.startAllJobs();
      return [tasks(), posts.length];
    })
    .toEqual([{ count: 12 }, 12]);
  // The last run ends a moment after its request has arrived.
  const running = "SELECT id FROM workflow_runs WHERE status = 'running'";
  await expect.poll(() => client.account.all(running)).toHaveLength(12);
});

test("the receptionist calls when Twilio can be reached and ElevenLabs accepts calls again", async () => {
  const { client, service: on, twilio, elevenLabs, pass } = await deskShop();
  on.setTime("2027-03-01T16:00:00Z");
  const workflows = workflowsOf(client, on);
  const { id } = await workflows.on("contact.created", step("ilvy_call"));
  await client.call("POST", "/contacts", { first_name: "Ada", phone: ADA });
  const called = () => twilio.calls.legs.filter(({ to }) => to === ADA).length;
  const toTwilio = await cable(Number(new URL(twilio.env.TWILIO_URL).port));
  on.service.env.TWILIO_URL = `http://127.0.0.1:${toTwilio.port}`;
  toTwilio.pull();
  await workflows.settle();
  expect([called(), (await workflows.runs(id))[0]?.status]).toEqual([0, "running"]);
  await toTwilio.plug();
  await pass(5 * 60_000);
  await workflows.settle();
  expect([called(), (await workflows.runs(id))[0]?.status]).toEqual([1, "completed"]);

  elevenLabs.state = "empty";
  await client.call("POST", "/contacts", { first_name: "Ada's office", phone: ADA });
  await workflows.settle();
  expect([called(), (await workflows.runs(id))[0]?.status]).toEqual([1, "running"]);
  elevenLabs.state = "there";
  await pass(5 * 60_000);
  await workflows.settle();
  expect([called(), (await workflows.runs(id))[0]?.status]).toEqual([2, "completed"]);
});
