import { expect, test, vi } from "vitest";
import type { StepConfig, WorkflowStep } from "../../../domain/api/workflows.ts";
import { testService } from "../../testing.ts";
import { receiver, step, workflowsOf } from "../testing.ts";

async function shop() {
  const on = testService();
  const client = await on.signUp();
  const post = async (path: string, body: object) => {
    const reply = await client.call<Record<string, { id: string }>>("POST", path, body);
    return Object.values(reply.body)[0]?.id ?? "";
  };
  return { on, client, post, workflows: workflowsOf(client, on) };
}

test("in a run about a deal, steps change the deal and its contact", async () => {
  const { client, post, workflows } = await shop();
  const contact_id = await post("/contacts", { first_name: "Ada" });
  await post("/custom-fields", { entity_type: "deal", name: "Loan", type: "number" });
  const status = await post("/contact-statuses", { name: "Past", color: "#112233" });
  const { id: won } = client.account.get<{ id: string }>(
    "SELECT id FROM deal_stages WHERE is_won = 1",
  ) as { id: string };
  const { id } = await workflows.on(
    "deal.created",
    step("apply_tag", { tag_name: "big" }),
    step("set_status", { status }),
    step("update_field", { entity_type: "contact", field: "city", value: "Ghent" }),
    step("set_custom_field", { field_key: "cf.loan", value: "{{trigger.amount}}" }),
    step("set_deal_value", { value: "$2,000" }),
    step("move_deal_stage", { stage_id: won }),
    step("create_deal", { title: "{{entity.name}} again", value: "{{entity.amount}}" }),
    step("create_task", { title: "Thank {{contact.full_name}}", due_in_days: 3 }),
    step("remove_tag", { tag_name: "big" }),
  );
  await post("/deals", { title: "Roof", value_cents: 120_000, contact_id });
  await workflows.settle();
  const run = (await workflows.runs(id)).at(-1);
  expect(run?.step_results.filter(({ status }) => status !== "ok")).toEqual([]);
  const deals = client.account.all(
    `SELECT d.title, value_cents, s.is_won, v.value AS loan, contact_id = ? AS hers
     FROM deals d JOIN deal_stages s ON s.id = d.stage_id LEFT JOIN custom_field_values v ON v.entity_id = d.id
     ORDER BY d.rowid`,
    contact_id,
  );
  expect(deals).toEqual([
    { title: "Roof", value_cents: 200_000, is_won: 1, loan: "1200.00", hers: 1 },
    { title: "Roof again", value_cents: 200_000, is_won: 0, loan: null, hers: 1 },
  ]);
  const contact = client.account.get("SELECT city, status_id FROM contacts");
  expect(contact).toEqual({ city: "Ghent", status_id: status });
  expect(client.account.get("SELECT title, due_at FROM tasks")).toEqual({
    title: "Thank Ada",
    due_at: "2027-03-04T00:00:00.000Z",
  });
});

test.each([
  ["JPY", "¥2,000", "¥1,200"],
  ["KWD", "2000.000", "KWD\u00a01,200"],
])("in %s, steps read and set the value of deals correctly", async (code, typed, amount) => {
  const { client, post, workflows } = await shop();
  await client.call("PATCH", "/invoice-settings", { default_currency: code });
  await workflows.on(
    "deal.created",
    step("create_task", { title: "{{entity.amount}}", due_in_days: 3 }),
    step("set_deal_value", { value: typed }),
  );
  await post("/deals", { title: "Roof", value_cents: 120_000 });
  await workflows.settle();
  expect(client.account.get("SELECT title FROM tasks")).toEqual({ title: amount });
  expect(client.account.get("SELECT value_cents FROM deals")).toEqual({ value_cents: 200_000 });
});

test("numbers are read as written in the account's country, and an unclear value costs no lead", async () => {
  const { client, post, workflows } = await shop();
  await client.call("PATCH", "/me", { timezone: "Europe/Berlin" });
  for (const name of ["Budget", "Size", "Copy"]) {
    await post("/custom-fields", { entity_type: "contact", name, type: "number" });
  }
  await workflows.on(
    "contact.created",
    step("set_custom_field", { field_key: "budget", value: "12.000 EUR" }),
    step("set_custom_field", { field_key: "copy", value: "{{entity.cf.size}}" }),
    step("create_deal", { title: "Roof", value: "2 million" }),
  );
  await post("/contacts", { first_name: "Ada", custom_fields: { size: "12.125" } });
  await workflows.settle();
  const values = `SELECT name, value FROM custom_field_values v
    JOIN custom_fields f ON f.id = custom_field_id ORDER BY name`;
  expect(client.account.all(values)).toEqual([
    { name: "Budget", value: "12000" },
    { name: "Copy", value: "12.125" },
    { name: "Size", value: "12.125" },
  ]);
  expect(client.account.all("SELECT value_cents, notes FROM deals")).toEqual([
    { value_cents: 0, notes: "Value: 2 million" },
  ]);
});

const FAILING: [type: WorkflowStep["type"], config: StepConfig, why: string][] = [
  ["send_sms", { body: "Hi" }, "phone number"],
  ["send_email", { to: "ada@x.test", subject: "s", body: "b" }, "No email account"],
  ["ilvy_call", {}, "ElevenLabs"],
  ["add_to_campaign", { campaign_id: "gone" }, "no longer there"],
  ["set_deal_value", { deal_id: "gone", value: "1" }, "no longer there"],
  ["set_custom_field", { field_key: "gone", value: "1" }, 'no field "gone"'],
  ["fire_webhook", { url: "http://169.254.169.254/" }, "own network"],
  ["fire_webhook", { url: "nowhere" }, "whole address"],
];

test("steps that can't be done say why, and no message counts as sent", async () => {
  vi.spyOn(console, "error").mockImplementation(() => {});
  const { client, post, workflows } = await shop();
  const made = await Promise.all(
    FAILING.map(([type, config]) => workflows.on("contact.created", step(type, config))),
  );
  await post("/contacts", { first_name: "Ada", phone: "+442079460958" });
  await workflows.settle();
  for (const [at, { id }] of made.entries()) {
    const [run] = await workflows.runs(id);
    expect(run?.error, FAILING[at]?.join()).toContain(FAILING[at]?.[2]);
    expect(run?.status).toBe("failed");
  }
  const left = "SELECT id FROM sms_messages UNION ALL SELECT id FROM email_messages";
  expect(client.account.all(left)).toEqual([]);
});

test("steps that need a contact are skipped if the run has none", async () => {
  const { client, workflows } = await shop();
  const { id } = await workflows.create({
    trigger_type: "manual",
    steps: [
      step("apply_tag", { tag_name: "x" }),
      step("update_field", { field: "city", value: "y" }),
      step("send_sms", { body: "z" }),
    ],
  });
  const { body } = await client.call("POST", `/workflows/${id}/run`, {});
  expect(body).toMatchObject({ status: "completed", error: null });
  const [run] = await workflows.runs(id);
  expect(run?.step_results.map(({ status }) => status)).toEqual(["skipped", "skipped", "skipped"]);
});

test("texts for people have dates and times in words, links and texts for programs have them as stored", async () => {
  const { client, post, workflows } = await shop();
  await client.call("PATCH", "/me", { timezone: "America/Toronto" });
  const { posts, url } = await receiver();
  const body =
    "{{entity.due_at}}, {{entity.end_at}}; {{trigger.payload.title}} https://x.test/{{entity.end_at}}";
  await workflows.on(
    "task.created",
    step("create_note", { body }),
    step("create_note", { body: "Votre visite : {{entity.due_at}}" }),
    step("fire_webhook", { url, body }),
    step("set_custom_field", {
      entity_type: "contact",
      field_key: "visit",
      value: "{{entity.due_at}}",
    }),
  );
  await post("/custom-fields", { entity_type: "contact", name: "Visit", type: "date" });
  const contact_id = await post("/contacts", { first_name: "Ada" });
  const times = { due_at: "2027-03-08T05:00:00.000Z", end_at: "2027-03-08T20:30:00.000Z" };
  await post("/tasks", { title: "2027-03-09", kind: "event", contact_id, ...times });
  await workflows.settle();
  expect(client.account.all("SELECT body FROM notes ORDER BY rowid")).toEqual([
    {
      body: `Monday, March 8, 2027, Monday, March 8, 2027 at 3:30 PM; Tuesday, March 9, 2027 https://x.test/${times.end_at}`,
    },
    { body: "Votre visite : 2027-03-08" },
  ]);
  expect(posts[0]?.body).toBe(
    `${times.due_at}, ${times.end_at}; 2027-03-09 https://x.test/${times.end_at}`,
  );
  const value = client.account.get("SELECT value FROM custom_field_values");
  expect(value).toEqual({ value: "2027-03-08" });
});
