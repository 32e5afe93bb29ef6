/** The owner learns whom a workflow has left out. */
import { expect, test } from "vitest";
import { MAYBE_SENT } from "../../domain/api/texts.ts";
import { DAY_MS, MINUTE_MS } from "../../domain/durations.ts";
import { copyOf } from "../data/testing.ts";
import { testService } from "../testing.ts";
import { ADA, step, textingShop, workflowsOf } from "./testing.ts";

async function shop() {
  const on = testService();
  const client = await on.signUp();
  const workflows = workflowsOf(client, on);
  const lead = async (first_name: string) => {
    const given = { first_name, last_name: "Long" };
    const { body } = await client.call<{ contact: { id: string } }>("POST", "/contacts", given);
    await workflows.settle();
    return body.contact.id;
  };
  const tasks = () =>
    client.account.all<{ title: string; notes: string | null }>(
      "SELECT title, description AS notes FROM tasks ORDER BY title",
    );
  return { on, client, workflows, lead, tasks };
}

const WAIT = step("delay", { delay_seconds: 86_400 });
const CALL = step("create_task", { title: "Call {{first_name}}" });

test("after nine days with the lid closed, one task for each workflow names who was left out", async () => {
  const { on, client, workflows, lead, tasks } = await shop();
  const steps = [WAIT, CALL, WAIT, step("send_sms", { body: "Hi" })];
  await workflows.create({ name: "New leads", trigger_event: "contact.created", steps });
  await workflows.create({ name: "Only waits", trigger_event: "contact.created", steps: [WAIT] });
  const paused = await workflows.create({ trigger_event: "contact.created", steps });
  const gone = await lead("Gil");
  for (const name of ["Ada", "Ben", "Cleo", "Dan"]) await lead(name);
  await client.call("PATCH", `/workflows/${paused.id}`, { is_active: false });
  await client.call("DELETE", `/contacts/${gone}`);
  on.setTime(DAY_MS * 0.9);
  await lead("Eve");

  on.setTime(DAY_MS * 7.9);
  await workflows.settle();
  expect(tasks()).toEqual([
    { title: "Call Eve", notes: null },
    {
      title: "The workflow “New leads” has left people out",
      notes: expect.stringMatching(
        /:\n\nAda Long: Create task “Call Ada”, Send SMS\nBen Long: .*\nCleo Long: .*\nDan Long: .*$/,
      ),
    },
  ]);
});

test("a text that waited for the next day while the lid was closed for nine days is named, too", async () => {
  const { on, client, workflows, sentTexts } = await textingShop();
  await client.call("PUT", "/workflows/send-caps", { sms: 1 });
  await workflows.on("contact.created", step("send_sms", { body: "Hi {{first_name}}" }));
  for (const [i, first_name] of ["Ada", "Ben"].entries()) {
    await client.call("POST", "/contacts", { first_name, phone: `+1800555011${i}` });
    await workflows.settle();
  }
  on.setTime(9 * DAY_MS);
  await workflows.settle();
  expect(sentTexts()).toEqual(["03-01 09:00 Hi Ada"]);
  expect(client.account.all("SELECT title, description FROM tasks")).toEqual([
    {
      title: "The workflow “W” has left people out",
      description: expect.stringMatching(/:\n\nBen: Send SMS$/),
    },
  ]);
});

test.each([
  [
    "a reminder whose day has passed",
    "2027-03-04T15:00:00Z",
    ["The workflow “Visits” has left people out"],
  ],
  ["no reminder of a visit that was planned for the same day", "2027-03-01T15:00:00Z", []],
])("after two days with the lid closed, a task names %s", async (_, due_at, expected) => {
  const { on, client, workflows } = await textingShop();
  const reminder = { until_date: "{{entity.due_at}}", until_offset_days: -1, until_time: "10:00" };
  await workflows.create({
    name: "Visits",
    trigger_event: "task.created",
    condition: { all: [{ field: "entity.title", op: "equals", value: "Visit" }] },
    steps: [step("delay", reminder), step("send_sms", { to: ADA, body: "See you tomorrow" })],
  });
  await client.call("POST", "/tasks", { title: "Visit", due_at });
  await workflows.settle();
  on.setTime("2027-03-04T08:00:00Z");
  await workflows.settle();
  const tasks = client.account.all<{ title: string }>("SELECT title FROM tasks");
  expect(tasks.map(({ title }) => title)).toEqual(["Visit", ...expected]);
});

// The lid is opened again on a Thursday morning.
test.each([
  ["one_time", [], 1],
  ["daily", [], 0],
  ["weekly", [3], 1],
  ["weekly", [3, 4], 0],
] as const)(
  "texts of a %s schedule (%j) for which the lid was closed all day lead to %i tasks",
  async (recurrence, days, count) => {
    const { on, client, workflows, sentTexts } = await textingShop();
    await workflows.create({
      trigger_type: "scheduled",
      trigger_config: {
        ...{ recurrence, run_at: "2027-03-02T20:00", time_of_day: "20:00", timezone: "UTC" },
        days_of_week: [...days],
      },
      steps: [step("send_sms", { to: ADA, body: "New prices" })],
    });
    on.setTime("2027-03-04T09:00:00Z");
    await workflows.settle();
    expect(sentTexts()).toEqual([]);
    expect(client.account.all("SELECT title FROM tasks")).toHaveLength(count);
  },
);

test("who wrote while the lid was closed isn't named, because their message is unread", async () => {
  const { on, client, workflows, twilio, sentTexts } = await textingShop();
  const { id } = await workflows.on("sms.received", step("send_sms", { body: "We are away" }));
  await client.call("POST", "/contacts", { first_name: "Ada", phone: ADA });
  twilio.receive(ADA, "Hello?");
  on.setTime(9 * DAY_MS);
  await workflows.settle();
  expect(await workflows.runs(id)).toHaveLength(1);
  expect(sentTexts()).toEqual([]);
  expect(client.account.all("SELECT title FROM tasks")).toEqual([]);
});

test("a text that Twilio has neither confirmed nor listed is named, too", async () => {
  const { on, client, workflows, twilio, sentTexts } = await textingShop();
  const { id } = await workflows.on("contact.created", step("send_sms", { body: "Hi" }));
  const add = async (first_name: string, phone: string) => {
    await client.call("POST", "/contacts", { first_name, phone });
    await workflows.settle();
  };
  twilio.next = "break";
  await add("Ada", ADA);
  twilio.state = "away";
  await add("Ben", "+18005550122");
  twilio.state = "there";
  on.setTime(3 * MINUTE_MS);
  await workflows.settle();
  expect(sentTexts()).toHaveLength(1);
  expect(client.account.all("SELECT title, description FROM tasks")).toEqual([
    {
      title: "The workflow “W” may have left people out",
      description: expect.stringMatching(/:\n\nBen: Send SMS$/),
    },
  ]);
  const [ben] = await workflows.runs(id);
  expect(ben?.step_results).toMatchObject([{ status: "skipped", detail: MAYBE_SENT }]);
});

test("nobody is named for a text who wants none", async () => {
  const { on, client, workflows } = await textingShop();
  const text = step("send_sms", { body: "Free chairs today" });
  const steps = [step("apply_tag", { tag_name: "Regular" }), WAIT, text];
  await workflows.create({ name: "New", trigger_event: "contact.created", steps });
  await workflows.create({
    name: "Offers",
    trigger_type: "scheduled",
    trigger_config: {
      recurrence: "weekly",
      days_of_week: [3],
      time_of_day: "10:00",
      audience: { tags: ["Regular"] },
    },
    steps: [text],
  });
  await client.call("POST", "/contacts", { first_name: "Ada", phone: ADA });
  await client.call("POST", "/contacts", { first_name: "Ben", phone: "+18005550112" });
  await workflows.settle();
  await client.call("POST", "/sms-optouts", { phones: [ADA] });
  on.setTime(9 * DAY_MS);
  await workflows.settle();
  const notes = expect.stringMatching(/:\n\nBen: Send SMS$/);
  expect(client.account.all("SELECT title, description FROM tasks ORDER BY title")).toEqual([
    { title: "The workflow “New” has left people out", description: notes },
    { title: "The workflow “Offers” has left people out", description: notes },
  ]);
});

test("if failures have paused the workflow, it stays shown as paused when its runs are a week late", async () => {
  const { on, client, workflows, lead, tasks } = await shop();
  const { id } = await workflows.on("contact.created", WAIT, CALL);
  await lead("Ada");
  client.account.write((tx) =>
    tx.run("UPDATE workflows SET is_active = 0, last_status = 'auto_paused'"),
  );
  for (const days of [2, 7]) {
    on.setTime(days * DAY_MS);
    await workflows.settle();
  }
  expect(tasks()).toMatchObject([{ title: "The workflow “W” has left people out" }]);
  expect((await workflows.get(id)).last_status).toBe("auto_paused");
});

test("if an older copy of the account's file is put back, a task names who was due since", async () => {
  const { on, client, workflows, lead, tasks } = await shop();
  await workflows.on("contact.created", WAIT, CALL);
  await lead("Ada");
  const putBack = await copyOf(on, client.account);
  on.setTime(2 * DAY_MS);
  await workflows.settle();
  expect(tasks()).toMatchObject([{ title: "Call Ada" }]);
  putBack();
  await workflows.settle();
  expect(tasks()).toEqual([
    {
      title: "The workflow “W” may have left people out",
      notes: expect.stringContaining("Ada Long: Create task “Call Ada”"),
    },
  ]);
});
