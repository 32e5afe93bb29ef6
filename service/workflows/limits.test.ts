/** When messages of workflows go: in their hours, within the limits of a day, and whatever others wait for. */
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { expect, onTestFinished, test } from "vitest";
import type { StepConfig } from "../../domain/api/workflows.ts";
import { deskShop } from "../frontdesk/testing.ts";
import { cable } from "../ground/providers/cable-testing.ts";
import { ADA, callShop } from "../phone/testing.ts";
import { step, workflowsOf } from "./testing.ts";

/** It is Monday, March 1, 9 am. */
async function shop() {
  const { client, service: on, twilio } = await callShop();
  const workflows = workflowsOf(client, on);
  const sent: string[] = [];
  return {
    on,
    client,
    workflows,
    twilio,
    /** Lives through some hours of each day in March, and returns which texts went, each with its time. */
    async textsUntil(lastDay: number) {
      for (let day = 1; day <= lastDay; day++) {
        for (const hour of ["07:00", "09:00", "10:00", "18:00", "18:30"]) {
          const time = `03-${String(day).padStart(2, "0")} ${hour}`;
          if (on.service.now() > new Date(`2027-${time}Z`)) continue;
          on.setTime(`2027-${time}Z`);
          await on.service.tick();
          await on.service.tick();
          const fresh = twilio.texts.slice(0, twilio.texts.length - sent.length);
          sent.push(...fresh.map(({ body }) => `${time} ${body.split("\n")[0]}`).toSorted());
        }
      }
      return sent;
    },
  };
}

const MONDAY_TO_FRIDAY = { days: [1, 2, 3, 4, 5], start_hour: 9, end_hour: 17 };

test("a reminder keeps its day, also on a Sunday or in the evening, and all else waits for the next open hour", async () => {
  const { client, workflows, textsUntil } = await shop();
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

test("what a schedule writes over the daily limit goes on the next day, and takes no reminder's place", async () => {
  const { client, workflows, textsUntil } = await shop();
  await client.call("PUT", "/workflows/send-caps", { sms: 2 });
  await workflows.on("contact.created", step("apply_tag", { tag_name: "Club" }));
  for (const [i, first_name] of ["Ada", "Bo", "Cy", "Di", "Ed"].entries()) {
    const phone = `+1416555010${i}`;
    await client.call("POST", "/contacts", { first_name, phone });
  }
  await workflows.create({
    trigger_type: "scheduled",
    trigger_config: {
      recurrence: "weekly",
      days_of_week: [2],
      time_of_day: "09:00",
      audience: { tags: ["Club"] },
    },
    steps: [step("send_sms", { body: "News" })],
  });
  const today = step("delay", { until_date: "{{entity.due_at}}", until_time: "10:00" });
  await workflows.on("task.created", today, step("send_sms", { to: ADA, body: "See you today" }));
  await client.call("POST", "/tasks", { title: "Visit", due_at: "2027-03-02T15:00:00Z" });
  expect(await textsUntil(8)).toEqual([
    "03-02 09:00 News",
    "03-02 09:00 News",
    "03-02 10:00 See you today",
    "03-03 07:00 News",
    "03-03 07:00 News",
    "03-04 07:00 News",
  ]);
});

test("an address that never answers holds up no other workflow", async () => {
  const { on, client, workflows } = await shop();
  const silent = createServer(() => {}).listen(0, "127.0.0.1");
  onTestFinished(() => {
    silent.closeAllConnections();
    silent.close();
  });
  await new Promise((resolve) => silent.once("listening", resolve));
  const url = `http://127.0.0.1:${(silent.address() as AddressInfo).port}/`;
  await workflows.on("contact.created", step("fire_webhook", { url }));
  await workflows.on("contact.created", step("create_task", { title: "Greet {{first_name}}" }));
  for (let i = 0; i < 12; i++) await client.call("POST", "/contacts", { first_name: `C${i}` });
  const tasks = () => client.account.get("SELECT count(*) AS count FROM tasks");
  await expect
    .poll(async () => {
      on.setTime(1_000);
      await on.service.startAllJobs();
      return tasks();
    })
    .toEqual({ count: 12 });
  expect(client.account.all("SELECT id FROM workflow_runs WHERE status = 'running'")).toHaveLength(
    12,
  );
});

test("the receptionist calls once Twilio can be reached again, and ElevenLabs takes her calls", async () => {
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
