/** Events and failures while a run waits. */

import { expect, test } from "vitest";
import type { WorkflowStep } from "../../domain/api/workflows.ts";
import { DAY_MS, HOUR_MS } from "../../domain/durations.ts";
import { shop as bookedShop, HOURS, visit } from "../calendar/testing.ts";
import { schedule } from "../core/jobs/jobs.ts";
import { ADA, callShop } from "../phone/testing.ts";
import { noteFetch } from "../sending/replies-fetched.ts";
import { testService } from "../testing.ts";
import { receiver, step, workflowsOf } from "./testing.ts";

const note = (body: string) => step("create_note", { body });

async function shop() {
  const on = testService();
  const client = await on.signUp();
  const post = async (path: string, body: object) => {
    const reply = await client.call<Record<string, { id: string }>>("POST", path, body);
    return Object.values(reply.body)[0]?.id ?? "";
  };
  const notes = () =>
    client.account
      .all<{ body: string }>("SELECT body FROM notes ORDER BY rowid")
      .map((n) => n.body);
  return { on, client, post, notes, workflows: workflowsOf(client, on) };
}

const wait = (seconds: number, stop: object = {}): WorkflowStep => ({
  id: "w",
  ...step("delay", { delay_seconds: seconds, stop_if: stop }),
});

test("contacts who replied while the program was closed don't get the reminder", async () => {
  const { client, service: on, twilio } = await callShop();
  const workflows = workflowsOf(client, on);
  const { id } = await workflows.on(
    "contact.created",
    wait(DAY_MS / 1_000, { reply: true }),
    step("send_sms", { body: "You haven't answered" }),
  );
  await workflows.on("contact.created", wait(DAY_MS / 1_000), step("send_sms", { body: "News" }));
  await client.call("POST", "/contacts", { first_name: "Ada", phone: ADA });
  await workflows.settle();
  on.setTime(20 * HOUR_MS);
  twilio.receive(ADA, "STOP");
  on.setTime(10 * HOUR_MS);
  await workflows.settle();
  expect((await workflows.runs(id))[0]?.step_results.at(-1)?.detail).toBe("They replied.");
  expect(twilio.texts.filter(({ direction }) => direction !== "inbound")).toEqual([]);
});

test("a mailbox that can't be read delays reminders of a date by half an hour, and others by a day, once", async () => {
  const { on, client, post, notes, workflows } = await shop();
  const stop_if = { reply: true };
  const until = { until_date: "2027-03-03", until_time: "10:00", stop_if };
  await workflows.on("contact.created", wait(HOUR_MS / 1_000, stop_if), note("Still there?"));
  await workflows.on("contact.created", step("delay", until), note("See you today"));
  const mailbox = { kind: "email.sync", key: "m" };
  client.account.write((tx) => schedule(tx, { ...mailbox, dueAt: "2027-05-01" }));
  /** Lets time pass in which the program runs, but can't read the mailbox. */
  const wait10Minutes = async (times: number) => {
    for (let n = 0; n < times; n++) {
      on.setTime(HOUR_MS / 6);
      noteFetch(client.account, mailbox, false);
      await workflows.settle(1);
    }
    return notes();
  };
  await post("/contacts", { first_name: "Ada" });
  expect(await wait10Minutes(1)).toEqual([]);
  // The program was closed for days, so the mailbox wasn't read.
  on.setTime("2027-03-03T10:00:00Z");
  expect(await wait10Minutes(2)).toEqual([]);
  expect(await wait10Minutes(2)).toEqual(["See you today"]);
  expect(await wait10Minutes(24 * 6 - 6)).toEqual(["See you today"]);
  expect(await wait10Minutes(3)).toEqual(["See you today", "Still there?"]);
  await post("/contacts", { first_name: "Ben" });
  expect(await wait10Minutes(7)).toHaveLength(4);
});

test("a mailbox that can't be read ends no run, even if the program runs for only an hour a day", async () => {
  const { on, client, post, notes, workflows } = await shop();
  await workflows.on(
    "contact.created",
    wait(HOUR_MS / 1_000, { reply: true }),
    note("Still there?"),
  );
  const mailbox = { kind: "email.sync", key: "m" };
  client.account.write((tx) => schedule(tx, { ...mailbox, dueAt: "2027-05-01" }));
  await post("/contacts", { first_name: "Ada" });
  await workflows.settle();
  for (let day = 0; day < 6; day++) {
    on.setTime(23 * HOUR_MS);
    for (let n = 0; n < 6; n++) {
      on.setTime(HOUR_MS / 6);
      noteFetch(client.account, mailbox, false);
      await workflows.settle(1);
    }
  }
  expect(notes()).toEqual(["Still there?"]);
});

test("a run that needs to know of replies continues as soon as they are fetched", async () => {
  const { on, client, post, notes, workflows } = await shop();
  await workflows.on(
    "contact.created",
    wait(HOUR_MS / 1_000, { reply: true }),
    note("Still there?"),
  );
  const mailbox = { kind: "email.sync", key: "m" };
  client.account.write((tx) => schedule(tx, { ...mailbox, dueAt: "2027-05-01" }));
  await post("/contacts", { first_name: "Ada" });
  await workflows.settle();
  on.setTime(HOUR_MS);
  noteFetch(client.account, mailbox, false);
  await workflows.settle(1);
  expect(notes()).toEqual([]);
  noteFetch(client.account, mailbox, true);
  await workflows.settle(1);
  expect(notes()).toEqual(["Still there?"]);
});

test("a meeting that the user has entered counts as booked", async () => {
  const { on, post, notes, workflows } = await shop();
  await workflows.on("contact.created", wait(DAY_MS / 1_000, { meeting: true }), note("Book now"));
  const contact_id = await post("/contacts", { first_name: "Ada" });
  await workflows.settle();
  await post("/tasks", {
    title: "Visit",
    kind: "meeting",
    due_at: "2027-03-08T09:00:00Z",
    contact_id,
  });
  on.setTime(2 * DAY_MS);
  await workflows.settle();
  expect(notes()).toEqual([]);
});

test.each([
  [
    "to the day after tomorrow, the reminder is sent tomorrow",
    "2027-03-03T15:00:00Z",
    ["See you tomorrow"],
  ],
  ["to this afternoon, there is no reminder", "2027-03-01T15:00:00Z", []],
])("if an appointment is brought forward %s", async (_, due_at, expected) => {
  const { client, service: on, twilio } = await callShop();
  const workflows = workflowsOf(client, on);
  await workflows.on(
    "task.created",
    step("delay", { until_date: "{{entity.due_at}}", until_offset_days: -1, until_time: "10:00" }),
    step("send_sms", { body: "See you tomorrow" }),
  );
  const ada = await client.call<{ contact: { id: string } }>("POST", "/contacts", {
    first_name: "Ada",
    phone: ADA,
  });
  const visit = { title: "Visit", due_at: "2027-03-20T15:00:00Z", contact_id: ada.body.contact.id };
  const { task } = (await client.call<{ task: { id: string } }>("POST", "/tasks", visit)).body;
  await workflows.settle();
  await client.call("PATCH", `/tasks/${task.id}`, { due_at });
  await workflows.settle();
  on.setTime("2027-03-02T10:00:01Z");
  await workflows.settle();
  expect(twilio.texts.map(({ body }) => body.split("\n")[0])).toEqual(expected);
});

test("a reminder of a booked meeting follows it to its new time", async () => {
  const { service: on, maya, book } = await bookedShop();
  const workflows = workflowsOf(maya, on);
  await workflows.on(
    "meeting.booked",
    step("delay", { until_date: "{{trigger.payload.start_at}}", until_offset_days: -1 }),
    step("create_task", { title: "Tomorrow: {{trigger.payload.start_at}}" }),
  );
  await book("2027-03-04T15:00:00.000Z");
  await workflows.settle();
  const meeting = maya.account.get<{ id: string }>("SELECT id FROM tasks");
  await maya.call("PATCH", `/tasks/${meeting?.id}`, { due_at: "2027-03-10T15:00:00.000Z" });
  const reminders = () => maya.account.all("SELECT title FROM tasks WHERE title LIKE 'Tomorrow%'");
  on.setTime("2027-03-03T14:00:01Z");
  await workflows.settle();
  expect(reminders()).toEqual([]);
  on.setTime("2027-03-09T14:00:01Z");
  await workflows.settle();
  expect(reminders()).toEqual([{ title: "Tomorrow: Wednesday, March 10, 2027 at 10:00 AM" }]);
});

test("who cancels a meeting gets the answer, and the follow-up a day later", async () => {
  const { client, service: on, twilio } = await callShop({ publicUrl: "https://crm.test" });
  const workflows = workflowsOf(client, on);
  await client.call("PATCH", "/me", { slug: "maya", timezone: HOURS.timezone });
  await client.call("POST", "/meeting-types", visit);
  const { id } = await workflows.on(
    "meeting.cancelled",
    step("send_sms", { body: "Sorry you can't come on {{trigger.payload.start_at}}" }),
    wait(DAY_MS / 1_000),
    step("send_sms", { body: "Would you like to book again?" }),
  );
  const ruth = { name: "Ruth", email: "ruth@castellan.test", phone: ADA };
  const booked = await on.call<{ url: string }>("POST", "/book/maya/site-visit", {
    ...{ ...ruth, start_at: "2027-03-04T15:00:00.000Z", timezone: "Europe/Berlin" },
    request_id: "request-number-0",
  });
  await workflows.settle();
  const cancelPage = new Request(`${booked.body.url}/cancel`, { method: "POST" });
  await on.service.fetch(cancelPage);
  on.setTime("2027-03-01T17:00:00Z");
  await workflows.settle();
  // She had booked with another address than usual.
  const contacts = client.account.all<{ id: string }>("SELECT id FROM contacts");
  const { body } = await client.call<{ contact: { id: string } }>("POST", "/contacts", {
    first_name: "Ruth",
    phone: ADA,
  });
  const merge_ids = contacts.map((contact) => contact.id);
  await client.call("POST", "/contacts/merge", { keep_id: body.contact.id, merge_ids });
  on.setTime(DAY_MS + HOUR_MS);
  await workflows.settle();
  expect((await workflows.runs(id))[0]?.status).toBe("completed");
  const [second, first] = twilio.texts.map(({ body }) => body.split("\n")[0]);
  expect([first, second]).toEqual([
    "Sorry you can't come on Thursday, March 4, 2027 at 4:00 PM, Berlin time",
    "Would you like to book again?",
  ]);
});

test("no step is done twice, even if steps are reordered while a run waits", async () => {
  const { on, client, post, notes, workflows } = await shop();
  const first = { id: "a", ...note("first") };
  const { id } = await workflows.on(
    "contact.created",
    first,
    wait(HOUR_MS / 1_000),
    note("second"),
  );
  await post("/contacts", { first_name: "Ada" });
  await workflows.settle();
  const steps = [wait(HOUR_MS / 1_000), first, note("second")];
  await client.call("PATCH", `/workflows/${id}`, { steps });
  on.setTime(2 * HOUR_MS);
  await workflows.settle();
  expect(notes()).toEqual(["first", "second"]);
});

test("a merged contact gets the next steps once, and a deleted one gets nothing", async () => {
  const { on, client, post, notes, workflows } = await shop();
  await workflows.on("contact.created", wait(HOUR_MS / 1_000), note("later"));
  await workflows.on(
    "contact.created",
    wait(30),
    step("create_task", { title: "Call {{first_name}}!" }),
  );
  const [keep_id, other, gone] = [
    await post("/contacts", { first_name: "Ada" }),
    await post("/contacts", { first_name: "A." }),
    await post("/contacts", { first_name: "Bob" }),
  ];
  await workflows.settle();
  await client.call("DELETE", `/contacts/${gone}`);
  await client.call("POST", "/contacts/merge", { keep_id, merge_ids: [other] });
  await workflows.settle();
  on.setTime(2 * HOUR_MS);
  await workflows.settle();
  expect(notes()).toEqual(["later"]);
  const tasks = client.account.all<{ title: string }>("SELECT title FROM tasks");
  expect(tasks.map(({ title }) => title)).not.toContain("Call !");
});

test("a contact who is merged with a duplicate keeps all own runs, and gets no message twice", async () => {
  const { on, post, notes, workflows, client } = await shop();
  const { id } = await workflows.create({
    trigger_type: "manual",
    steps: [wait(HOUR_MS / 1_000), note("Follow-up")],
  });
  const follow = (entity_id: string) =>
    client.call("POST", `/workflows/${id}/run`, { entity_type: "contact", entity_id });
  const [keep_id, double, alone, other] = await Promise.all(
    ["Ada", "A.", "Ben", "B."].map((first_name) => post("/contacts", { first_name })),
  );
  for (const contact of [double, keep_id, keep_id, keep_id, other, other])
    await follow(contact ?? "");
  await client.call("POST", "/contacts/merge", { keep_id, merge_ids: [double] });
  await client.call("POST", "/contacts/merge", { keep_id: alone, merge_ids: [other] });
  await workflows.settle();
  on.setTime(2 * HOUR_MS);
  await workflows.settle();
  expect(notes()).toHaveLength(3 + 2);
});

test("a wait that began while the clock was 40 days ahead doesn't take longer", async () => {
  const { on, post, notes, workflows } = await shop();
  await workflows.on("contact.created", wait(DAY_MS / 1_000), note("Still there?"));
  on.setTime(40 * DAY_MS);
  await post("/contacts", { first_name: "Ada" });
  await workflows.settle();
  on.setTime(-40 * DAY_MS);
  await post("/contacts", { first_name: "Ben" });
  await workflows.settle();
  expect(notes()).toEqual([]);
  on.setTime(DAY_MS);
  await workflows.settle();
  expect(notes()).toHaveLength(2);
});

test("a webhook that can't be delivered is tried again, and the run waits unless it may continue", async () => {
  const { on, post, notes, workflows } = await shop();
  const { url, posts, close } = await receiver();
  await close();
  const fire = step("fire_webhook", { url });
  const { id } = await workflows.on("contact.created", fire, note("told"));
  const on_error = "continue" as const;
  const other = await workflows.on("contact.created", { ...fire, on_error }, note("went on"));
  await post("/contacts", { first_name: "Ada" });
  await workflows.settle();
  expect(notes()).toEqual(["went on"]);
  expect((await workflows.runs(id))[0]).toMatchObject({
    status: "paused",
    error: expect.stringContaining("can't be reached. It is tried again at 2027-03-01 09:01"),
  });
  const again = await receiver(undefined, Number(new URL(url).port));
  on.setTime(60_000);
  await workflows.settle();
  expect(notes()).toEqual(["went on", "told"]);
  expect([posts.length, again.posts.length]).toEqual([0, 2]);
  expect((await workflows.runs(other.id))[0]?.step_results[0]).toMatchObject({
    status: "ok",
    detail: "HTTP 200",
    error: null,
  });
});
