/** After a restore, workflows go on, but customers get nothing twice. */

import { expect, test } from "vitest";
import type { WorkflowDefinition } from "../../domain/api/workflows.ts";
import { DAY_MS, HOUR_MS } from "../../domain/durations.ts";
import { backupOf, password, restore } from "../data/testing.ts";
import { mailAccount, mailTest, rawMail } from "../email/testing.ts";
import { ADA, callShop, OWN } from "../phone/testing.ts";
import { testService } from "../testing.ts";
import { step, workflowsOf } from "./testing.ts";

const answer = step("send_sms", { body: "We call you back." });

test("texts and calls that are newer than the backup are fetched again, but not answered again", async () => {
  const { client, service: on, twilio, call, pass } = await callShop();
  const workflows = workflowsOf(client, on);
  await client.call("POST", "/contacts", { first_name: "Ada", phone: ADA });
  await workflows.on("sms.received", answer);
  await workflows.on("call.completed", answer);
  const wait = step("delay", { delay_seconds: 2 * 86_400 });
  const waiting = await workflows.on("sms.received", wait, answer);
  const answers = () => twilio.texts.filter(({ direction }) => direction !== "inbound").length;
  const write = () => {
    const time = on.service.now().toUTCString();
    const times = { date_sent: time, date_created: time };
    const sid = `SM${twilio.texts.length}`;
    const text = { sid, direction: "inbound", from: ADA, to: OWN, body: "Hello?", num_media: "0" };
    twilio.texts.unshift({ ...(text as (typeof twilio.texts)[number]), ...times });
  };
  const data = await backupOf(client);
  on.setTime(HOUR_MS);
  write();
  call();
  await pass(60_000);
  await workflows.settle();
  expect(answers()).toBe(2);
  expect((await workflows.get(waiting.id)).paused_runs).toBe(1);

  await restore(client, { data, mode: "replace", password });
  await pass(120_000);
  await workflows.settle();
  expect(client.account.all("SELECT body FROM sms_messages")).toEqual([{ body: "Hello?" }]);
  expect(client.account.all("SELECT status FROM calls")).toHaveLength(1);
  await pass(3 * DAY_MS);
  expect(answers()).toBe(2);

  write();
  await pass(60_000);
  await workflows.settle();
  expect(answers()).toBe(3);
});

test("a restored appointment keeps its reminder", async () => {
  const { client, service: on, twilio, pass } = await callShop();
  const workflows = workflowsOf(client, on);
  const post = async (path: string, body: object) =>
    Object.values((await client.call<Record<string, { id: string }>>("POST", path, body)).body)[0];
  const until = { until_date: "{{entity.due_at}}", until_offset_days: -1, until_time: "10:00" };
  await workflows.on("task.created", step("delay", until), step("send_sms", { body: "Tomorrow" }));
  const ada = await post("/contacts", { first_name: "Ada", phone: ADA });
  const visit = { title: "Visit", due_at: "2027-03-04T15:00:00Z", contact_id: ada?.id };
  await post("/tasks", visit);
  await workflows.settle();
  const data = await backupOf(client);
  on.setTime(60_000);
  await post("/tasks", { ...visit, title: "Slip" });
  await workflows.settle();
  await restore(client, { data, mode: "replace", password });
  on.setTime("2027-03-03T15:00:00Z");
  await pass(60_000);
  await workflows.settle();
  expect(twilio.texts.map(({ body }) => body.split("\n")[0])).toEqual(["Tomorrow"]);
});

test.each([
  [
    "a new computer",
    ["The workflow “Welcome” may have left people out", "Renewal: call Ada", "Renewal: call Bea"],
  ],
  ["the same computer", ["Renewal: call Ada", "Renewal: call Bea"]],
])(
  "after a backup was restored on %s, runs that wait go on, and nothing is done twice",
  async (computer, expected) => {
    const on = testService();
    const [old, fresh] = [await on.signUp(), await on.signUp()];
    const workflows = workflowsOf(old, on);
    const renewal = { until_date: "{{contact.source}}", until_time: "09:00" };
    const call = (what: string) => step("create_task", { title: `${what}: call {{first_name}}` });
    const create = (name: string, wait: object) =>
      workflows.create({
        name,
        trigger_event: "contact.created",
        steps: [step("delay", wait), call(name)],
      });
    await create("Renewal", renewal);
    await create("Welcome", { delay_seconds: 86_400 });
    for (const [first_name, source] of Object.entries({ Ada: "2027-03-20", Bea: "2027-05-20" })) {
      await old.call("POST", "/contacts", { first_name, source });
    }
    await workflows.settle();
    on.setTime(HOUR_MS);
    const data = await backupOf(old);
    on.setTime(3 * DAY_MS);
    await workflows.settle();
    const here = computer === "a new computer" ? fresh : old;
    const { body } = await restore(here, { data, mode: "replace", password });
    expect(body).toMatchObject({ errors: [] });
    for (const day of ["2027-03-20", "2027-03-21", "2027-05-20", "2027-05-21"]) {
      on.setTime(`${day}T10:00:00Z`);
      await workflows.settle();
    }
    const tasks = here.account.all<{ title: string }>(
      "SELECT title FROM tasks ORDER BY created_at",
    );
    expect(tasks.map(({ title }) => title)).toEqual(expected);
  },
);

test("a schedule for one day that has passed since the backup is named, because nobody may have been told", async () => {
  const on = testService();
  const [old, fresh] = [await on.signUp(), await on.signUp()];
  const trigger_config = { recurrence: "one_time", run_at: "2027-03-03T09:00", timezone: "UTC" };
  const call = step("create_task", { title: "Call all about the new prices" });
  const planned = { name: "New prices", trigger_type: "scheduled", trigger_config, steps: [call] };
  await workflowsOf(old, on).create(planned as Partial<WorkflowDefinition>);
  const data = await backupOf(old);
  on.setTime(5 * DAY_MS);
  const workflows = workflowsOf(fresh, on);
  for (const mode of ["replace", "merge"]) {
    await restore(fresh, { data, mode, password });
    await workflows.settle();
  }
  expect(fresh.account.all("SELECT title, description FROM tasks")).toEqual([
    {
      title: "The workflow “New prices” may have left people out",
      description: expect.stringMatching(
        /\n\nDue 2027-03-03 09:00: Create task “Call all about the new prices”$/,
      ),
    },
  ]);
});

mailTest("emails that are newer than the backup aren't answered again either", async () => {
  const { client, halvery, connect, fetch, receive } = await mailAccount();
  await connect();
  await fetch();
  const workflows = workflowsOf(client, halvery);
  const { id } = await workflows.on("email.received", step("create_task", { title: "Answer" }));
  const data = await backupOf(client);
  const runs = async (message: string) => {
    if (message) await receive(rawMail({ Subject: "Hi", "Message-ID": `<${message}@far.test>` }));
    await fetch();
    await workflows.settle();
    return (await workflows.runs(id)).length;
  };
  expect(await runs("before")).toBe(1);
  await restore(client, { data, mode: "replace", password });
  // The backup contains no runs.
  expect(await runs("")).toBe(0);
  await new Promise((resolve) => setTimeout(resolve, 1_000));
  expect(await runs("after")).toBe(1);
});
