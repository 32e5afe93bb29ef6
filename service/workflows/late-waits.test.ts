/** What a run writes when its wait begins late, or when its messages can't be sent for days. */
import { expect, test } from "vitest";
import type { StepConfig } from "../../domain/api/workflows.ts";
import { schedule } from "../core/jobs/jobs.ts";
import { insert } from "../core/store/account.ts";
import { mailServer, mailTest } from "../email/testing.ts";
import { deskShop } from "../frontdesk/testing.ts";
import { noteFetch } from "../sending/replies-fetched.ts";
import { ADA, MONDAY_TO_FRIDAY, step, textingShop, workflowsOf } from "./testing.ts";

const say = (body: string) => step("send_sms", { to: ADA, body });
const waitDays = (days: number, more: StepConfig = {}) =>
  step("delay", { delay_seconds: days * 86_400, ...more });

test.each([
  ["at 9:30 for 15:00", "03-02 09:30", "03-02 15:00", ["03-02 09:30 See you today"]],
  ["at 18:00 for 20:00", "03-02 18:00", "03-02 20:00", ["03-02 18:00 See you today"]],
  [
    "in the evening for tomorrow",
    "03-02 20:00",
    "03-03 15:00",
    ["03-02 20:00 Bring your papers", "03-02 20:00 See you tomorrow", "03-03 09:00 See you today"],
  ],
  [
    "in the evening for the day after tomorrow",
    "03-02 20:00",
    "03-04 15:00",
    ["03-03 09:00 Bring your papers", "03-03 09:00 See you tomorrow", "03-04 09:00 See you today"],
  ],
])("who books %s gets only reminders that are still true", async (_, now, due, expected) => {
  const { on, client, workflows, textsUntil, sentTexts } = await textingShop();
  await client.call("PUT", "/workflows/send-window", { window: MONDAY_TO_FRIDAY });
  const reminders = [
    [-3, "Bring your papers"],
    [-1, "See you tomorrow"],
    [0, "See you today"],
  ] as const;
  const ids: string[] = [];
  for (const [until_offset_days, body] of reminders) {
    const wait = { until_date: "{{entity.due_at}}", until_offset_days, until_time: "09:00" };
    ids.push((await workflows.on("task.created", step("delay", wait), say(body))).id);
  }
  on.setTime(`2027-${now}:00Z`);
  await client.call("POST", "/tasks", { title: "Visit", due_at: `2027-${due}:00Z` });
  await workflows.settle();
  await textsUntil(8);
  expect(sentTexts()).toEqual(expected);
  const runs = await Promise.all(ids.map((id) => workflows.runs(id)));
  expect(runs.flat().map(({ status }) => status)).toEqual(Array(3).fill("completed"));
});

test("if the lid was closed in the morning, nobody is reminded of an appointment that has begun", async () => {
  const { on, client, workflows, sentTexts } = await textingShop();
  const onTheDayAt = (until_time: string, body: string) =>
    workflows.on(
      "task.created",
      step("delay", { until_date: "{{entity.due_at}}", until_offset_days: 0, until_time }),
      say(`${body}: {{entity.title}}`),
    );
  await onTheDayAt("09:00", "See you today");
  await onTheDayAt("14:30", "Thanks for coming");
  // The fair takes the whole day.
  for (const [title, time] of Object.entries({ Haircut: "13:00", Fair: "00:00" })) {
    await client.call("POST", "/tasks", { title, due_at: `2027-03-03T${time}:00Z` });
  }
  await workflows.settle();
  on.setTime("2027-03-03T15:00:00Z");
  await workflows.settle();
  expect(sentTexts()).toEqual([
    "03-03 15:00 See you today: Fair",
    "03-03 15:00 Thanks for coming: Fair",
    "03-03 15:00 Thanks for coming: Haircut",
  ]);
});

test("follow-ups of a schedule are sent after a weekend with the lid closed, but its own texts aren't", async () => {
  const { on, workflows, textsUntil, sentTexts } = await textingShop();
  const weekly = (day: number) => ({
    trigger_type: "scheduled" as const,
    trigger_config: { recurrence: "weekly" as const, days_of_week: [day], time_of_day: "09:00" },
  });
  await workflows.create({ ...weekly(4), steps: [say("Offer"), waitDays(2), say("Last chance")] });
  await workflows.create({ ...weekly(6), steps: [say("Open today")] });
  await textsUntil(5);
  on.setTime("2027-03-08T06:00:00Z");
  await textsUntil(8);
  expect(sentTexts()).toEqual(["03-04 09:00 Offer", "03-08 08:00 Last chance"]);
});

test("a follow-up of a daily schedule waits for open hours, also when the schedule runs again before", async () => {
  const { client, workflows, textsUntil, sentTexts } = await textingShop();
  await client.call("PUT", "/workflows/send-window", { window: MONDAY_TO_FRIDAY });
  await workflows.create({
    trigger_type: "scheduled",
    trigger_config: { recurrence: "daily", time_of_day: "10:00" },
    steps: [step("create_note", { body: "Day" }), waitDays(1), say("Follow-up")],
  });
  await textsUntil(8);
  // Those of Saturday and Sunday are sent on Monday.
  expect(sentTexts().filter((text) => text.startsWith("03-08"))).toHaveLength(3);
});

test("a wait counts from when the message before it was really sent", async () => {
  const { client, twilio, workflows, textsUntil, sentTexts } = await textingShop();
  const texts = [say("Welcome"), say("Any questions?"), say("Last call")];
  await workflows.on("contact.created", ...texts.flatMap((text) => [text, waitDays(1)]));
  await client.call("POST", "/contacts", { first_name: "Ada", phone: ADA });
  await workflows.settle();
  twilio.state = "refused";
  await textsUntil(4);
  twilio.state = "there";
  await textsUntil(8);
  expect(sentTexts()).toEqual([
    "03-01 09:00 Welcome",
    "03-05 08:00 Any questions?",
    "03-06 08:00 Last call",
  ]);
});

test("a paused workflow doesn't send its messages together when it is resumed", async () => {
  const { on, client, workflows, textsUntil, sentTexts } = await textingShop();
  await client.call("PUT", "/workflows/send-window", { window: MONDAY_TO_FRIDAY });
  const steps = [say("Welcome"), waitDays(1), say("Any questions?")];
  const { id } = await workflows.create({ trigger_event: "contact.created", steps });
  on.setTime("2027-03-01T18:00:00Z");
  await client.call("POST", "/contacts", { first_name: "Ada", phone: ADA });
  await workflows.settle();
  await client.call("PATCH", `/workflows/${id}`, { is_active: false });
  await textsUntil(4);
  on.setTime("2027-03-05T09:30:00Z");
  await client.call("PATCH", `/workflows/${id}`, { is_active: true });
  await textsUntil(9);
  expect(sentTexts()).toEqual(["03-05 10:00 Welcome", "03-08 09:00 Any questions?"]);
});

/**
 * Ada's wait ends in the evening. After it stand other steps, so her message is written then, and waits for the morning.
 */
async function shopWithWaitingMessage(type: "send_sms" | "send_email") {
  const shop = await textingShop();
  const { on, client, workflows } = shop;
  await client.call("PUT", "/workflows/send-window", { window: MONDAY_TO_FRIDAY });
  if (type === "send_email") {
    await client.call("POST", "/email-accounts", mailServer?.mailbox("night@letters.test"));
  }
  const { id } = await workflows.on(
    "contact.created",
    waitDays(1, { stop_if: { reply: true } }),
    step("apply_tag", { tag_name: "Quiet" }),
    step("delay", { until_time: "20:30" }),
    step("delay", { delay_seconds: 0 }),
    step(type, { subject: "Well?", body: "You haven't answered" }),
  );
  on.setTime("2027-03-01T20:00:00Z");
  await client.call("POST", "/contacts", { first_name: "Ada", phone: ADA, email: "ada@far.test" });
  await workflows.settle();
  for (const time of ["20:00:10", "20:30:00"]) {
    on.setTime(`2027-03-02T${time}Z`);
    await workflows.settle();
  }
  const lastDetail = async () => (await workflows.runs(id))[0]?.step_results.at(-1)?.detail;
  expect(await lastDetail()).toContain("at 2027-03-03 09:00");
  return { ...shop, lastDetail };
}

mailTest("an email isn't sent to somebody who answered by text in the night", async () => {
  const { on, twilio, workflows, lastDetail } = await shopWithWaitingMessage("send_email");
  on.setTime("2027-03-02T23:00:00Z");
  twilio.receive(ADA, "Yes, please");
  twilio.state = "refused";
  on.setTime("2027-03-03T09:00:01Z");
  await workflows.settle();
  twilio.state = "there";
  on.setTime("2027-03-03T09:20:00Z");
  await workflows.settle();
  expect(await lastDetail()).toBe("They replied.");
});

test("a text waits until the mailbox was read in which the answer may be", async () => {
  const { on, client, workflows, sentTexts, lastDetail } = await shopWithWaitingMessage("send_sms");
  const mailbox = { kind: "email.sync", key: "m" };
  client.account.write((tx) => schedule(tx, { ...mailbox, dueAt: "2027-05-01" }));
  on.setTime("2027-03-03T09:00:01Z");
  noteFetch(client.account, mailbox, false);
  await workflows.settle();
  expect(sentTexts()).toEqual([]);
  client.account.write((tx) =>
    insert(tx, "email_messages", {
      direction: "inbound",
      from_address: "ada@far.test",
      received_at: "2027-03-02T23:00:00Z",
    }),
  );
  noteFetch(client.account, mailbox, true);
  await workflows.settle();
  expect([sentTexts(), await lastDetail()]).toEqual([[], "They replied."]);
});

test("the receptionist doesn't call somebody who answered in the night", async () => {
  const { client, service: on, twilio } = await deskShop();
  const workflows = workflowsOf(client, on);
  const { id } = await workflows.on(
    "contact.created",
    waitDays(1, { stop_if: { reply: true } }),
    step("apply_tag", { tag_name: "Quiet" }),
    step("ilvy_call"),
  );
  // 10 pm in Toronto.
  on.setTime("2027-03-02T03:00:00Z");
  await client.call("POST", "/contacts", { first_name: "Ada", phone: ADA });
  await workflows.settle();
  on.setTime("2027-03-03T03:00:10Z");
  await workflows.settle();
  expect((await workflows.runs(id))[0]?.error).toContain("The call waits until");
  twilio.receive(ADA, "Here I am");
  on.setTime("2027-03-03T17:00:00Z");
  await workflows.settle();
  expect(twilio.calls.legs.filter(({ to }) => to === ADA)).toEqual([]);
  expect((await workflows.runs(id))[0]?.step_results.at(-1)?.detail).toBe("They replied.");
});
