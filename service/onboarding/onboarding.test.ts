import { expect, test } from "vitest";
import type { SetupChecklist } from "../../domain/api/onboarding.ts";
import { insert } from "../core/store/account.ts";
import { pipelines, stagesOf } from "../deals/stages.ts";
import { type Client, testService } from "../testing.ts";
import { uneditedPeople } from "./example-people.ts";

const stages = ({ account }: Client) =>
  stagesOf(account, pipelines(account)[0]?.id ?? "").map(
    ({ name, is_won, is_lost }) => name + (is_won ? " +" : is_lost ? " -" : ""),
  );
const count = ({ account }: Client, table: string) =>
  account.get<{ n: number }>(`SELECT count(*) AS n FROM ${table}`)?.n;

test("a trade in the user's own words adds its tags and stages once", async () => {
  const client = await testService().signUp();
  const preview = await client.call("GET", "/role-templates?role=Roofing%20%26%20gutters");
  expect(preview.body).toMatchObject({ role: "home_services", matched: true });
  for (let i = 0; i < 2; i++) {
    await client.call("POST", "/role-templates/apply", { role: "Roofing & gutters" });
    expect(stages(client)).toEqual([
      "New Request",
      "Site Visit",
      "Quote Sent",
      "Scheduled",
      "Job Done +",
      "Lost -",
    ]);
    expect(count(client, "tags")).toBe(5);
  }
  const unknown = await client.call("GET", "/role-templates?role=falconry");
  expect(unknown.body).toMatchObject({ role: "other", matched: false });
});

test("another trade only renames stages, and no two get the same name", async () => {
  const client = await testService().signUp();
  await client.call("POST", "/role-templates/apply", { role: "sales" });
  const fifth = stagesOf(client.account, pipelines(client.account)[0]?.id ?? "")[4];
  const rename = (role: string) => client.call("POST", "/deal-stages/rename-for-role", { role });
  await rename("other");
  expect(stages(client)).toEqual([
    ...["New", "In Progress", "Qualified", "Demo", "Proposal"],
    ...["Won +", "Lost -"],
  ]);
  await client.call("PATCH", `/deal-stages/${fifth?.id}`, { name: "Negotiating" });
  await rename("consulting");
  const names = stages(client);
  expect(names.filter((name) => name === "Negotiating")).toHaveLength(1);
  expect(names).toHaveLength(7);
});

test("applying a trade loses no deal", async () => {
  const client = await testService().signUp();
  await client.call("POST", "/role-templates/apply", { role: "sales" });
  const { account } = client;
  const [first, , , fourth] = stagesOf(account, pipelines(account)[0]?.id ?? "");
  for (const stage of [first, fourth]) {
    await client.call("POST", "/deals", { title: stage?.name, stage_id: stage?.id });
  }
  await client.call("POST", "/role-templates/apply", { role: "other" });
  // "Qualified" and "Proposal" were empty, "Demo" was not.
  expect(stages(client)).toEqual(["New", "In Progress", "Demo", "Won +", "Lost -"]);
  const deals = account.all(
    "SELECT d.title, s.name FROM deals d JOIN deal_stages s ON s.id = d.stage_id AND s.deleted_at IS NULL ORDER BY d.title",
  );
  expect(deals).toEqual([
    { title: "Demo", name: "Demo" },
    { title: "Prospect", name: "New" },
  ]);
});

test("example data is removed completely, and starts no workflow", async () => {
  const client = await testService().signUp();
  const TABLES = ["contacts", "companies", "deals", "tasks", "notes", "activity", "events"];
  const counts = () => TABLES.map((table) => count(client, table));
  const before = counts();
  await client.call("POST", "/demo-data");
  expect(count(client, "events")).toBe(0);
  const seeded = counts();
  await client.call("POST", "/demo-data");
  expect(counts()).toEqual(seeded);
  expect((await client.call("GET", "/demo-data")).body).toEqual({ seeded: 4 });

  for (let i = 0; i < 2; i++) {
    expect((await client.call("DELETE", "/demo-data")).body).toEqual({ removed: 13 });
    expect(counts()).toEqual(before);
  }
  expect((await client.call("GET", "/demo-data")).body).toEqual({ seeded: 0 });
});

test("example data looks like a month of work, with something for today", async () => {
  const service = testService();
  const client = await service.signUp();
  await client.call("PATCH", "/me", { timezone: "America/Toronto" });
  service.setTime("2027-03-31T14:30:00Z");
  await client.call("POST", "/demo-data");
  const { account } = client;
  const days = account.all<{ day: string }>(
    "SELECT DISTINCT substr(occurred_at, 1, 10) AS day FROM activity ORDER BY day",
  );
  expect(days.length).toBeGreaterThan(9);
  expect([days[0]?.day, days.at(-1)?.day]).toEqual(["2027-03-02", "2027-03-30"]);
  const statuses = account.all("SELECT DISTINCT status_id FROM contacts");
  expect(statuses).toHaveLength(3);
  const states = account.all(
    "SELECT s.name, d.updated_at FROM deals d JOIN deal_stages s ON s.id = d.stage_id ORDER BY s.position",
  );
  expect(states).toEqual([
    { name: "New", updated_at: "2027-03-29T17:05:00.000Z" },
    { name: "In Progress", updated_at: "2027-03-25T19:30:00.000Z" },
    { name: "Won", updated_at: "2027-03-27T15:45:00.000Z" },
  ]);
  const open = account.all("SELECT due_at FROM tasks WHERE completed_at IS NULL ORDER BY due_at");
  // Two tasks are due today in Toronto: one for the whole day, one at noon.
  expect(open).toEqual([
    { due_at: "2027-03-31T04:00:00.000Z" },
    { due_at: "2027-03-31T16:00:00.000Z" },
  ]);
});

test("examples that the user has used stay, with all that they refer to", async () => {
  const service = testService();
  const client = await service.signUp();
  await client.call("POST", "/demo-data");
  service.setTime(1000);
  const { account } = client;
  const id = (table: string, order: string) =>
    account.get<{ id: string }>(`SELECT id FROM ${table} ORDER BY ${order} LIMIT 1`)?.id;
  // The catering deal belongs to Elena and the bakery.
  await client.call("PATCH", `/deals/${id("deals", "title")}`, { value_cents: 5 });
  const amara = id("contacts", "first_name");
  await client.call("POST", "/notes", { contact_id: amara, body: "Met at the fair" });
  const photo = { photo_b64: Buffer.from("GIF89a").toString("base64") };
  await client.call("PUT", `/contact-photos/${id("contacts", "first_name DESC")}`, photo);

  expect((await client.call("GET", "/demo-data")).body).toEqual({ seeded: 2 });
  await client.call("DELETE", "/demo-data");
  const left = account.all<{ name: string }>(
    `SELECT first_name AS name FROM contacts UNION ALL SELECT name FROM companies
     UNION ALL SELECT title FROM deals ORDER BY name`,
  );
  expect(left.map(({ name }) => name)).toEqual([
    "Amara",
    "Catering for the summer fair",
    "Elena",
    "Harbor Street Bakery",
    "Theo",
  ]);
  // Messages aren't sent to example people until the user gives them a real address.
  const invented = () => uneditedPeople(account).has(String(amara));
  expect(invented()).toBe(true);
  await client.call("PATCH", `/contacts/${amara}`, { email: "amara@shop.test" });
  await client.call("POST", "/demo-data");
  expect(invented()).toBe(false);
});

test("the checklist follows the goals, and knows what is done or ticked", async () => {
  const client = await testService().signUp();
  const list = async () => (await client.call<SetupChecklist>("GET", "/setup-checklist")).body;
  const states = async () =>
    (await list()).items.map(
      ({ key, done, checked, optional }) =>
        `${key}${optional ? "?" : ""}${done ? " done" : ""}${checked ? " ticked" : ""}`,
    );
  expect(await states()).toEqual(["contacts", "twilio", "email", "invoice?", "booking?", "mcp?"]);

  await client.call("POST", "/setup-checklist/goals", { goals: ["mcp", "email"] });
  await client.call("POST", "/setup-checklist/check", { key: "mcp", checked: true });
  await client.call("POST", "/demo-data");
  const mailbox = client.account.write((tx) =>
    insert(tx, "email_accounts", { email_address: "maya@shop.test" }),
  );
  // A mailbox from a backup has no password.
  expect(await states()).toContain("email");
  client.account.write((tx) => tx.run("INSERT INTO email_secrets VALUES (?, x'00')", mailbox));
  expect(await states()).toEqual([
    "contacts",
    "mcp ticked",
    "email done",
    "twilio?",
    "invoice?",
    "booking?",
  ]);
  expect(await list()).toMatchObject({ remaining: 4, capabilities: { email: true, sms: false } });

  await client.call("POST", "/contacts", { first_name: "Ana" });
  await client.call("POST", "/setup-checklist/check", { key: "mcp", checked: false });
  const hours = { days: [1], start: "09:00", end: "17:00", timezone: "UTC" };
  await client.call("POST", "/meeting-types", { name: "Call", slug: "call", availability: hours });
  const used = { name: "Claude", prefix: "hvk", last_used_at: "2027-01-01T09:00:00.000Z" };
  client.account.write((tx) => insert(tx, "assistant_keys", used));
  const now = await states();
  expect([...now.slice(0, 2), now.at(-1)]).toEqual(["contacts done", "mcp done", "booking? done"]);
});
