import { existsSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import type { Backup, RestoreReply } from "../../domain/api/data.ts";
import { visit } from "../calendar/testing.ts";
import { storeHtml } from "../email/file-message.ts";
import { htmlOf } from "../email/outgoing.ts";
import { insert } from "../store/account.ts";
import { type Client, testService } from "../testing.ts";

const password = "correct horse";
const backupOf = async (client: Client) =>
  (await client.call<Backup>("GET", "/backup/export")).body;
const restore = (client: Client, body: object) =>
  client.call<RestoreReply & { error?: string; message?: string }>("POST", "/backup/restore", body);
const names = ({ account }: Client) =>
  account
    .all<{ v: string }>("SELECT first_name AS v FROM contacts WHERE deleted_at IS NULL ORDER BY 1")
    .map(({ v }) => v);

async function accountWithRecords(options = {}) {
  const tests = testService(options);
  const client = await tests.signUp();
  const { body } = await client.call<{ contact: { id: string } }>("POST", "/contacts", {
    first_name: "Ada",
    phone: "+14155550100",
  });
  await client.call("POST", "/deals", { title: "Roof", contact_id: body.contact.id });
  return { tests, client, ada: body.contact.id };
}

test("a backup is written as two-space JSON, without the secrets and the deleted", async () => {
  const { tests, client, ada } = await accountWithRecords();
  await client.call("DELETE", `/contacts/${ada}`);
  const notes = "Pasted\u2028text\r\nof\u2029lines";
  await client.call("POST", "/companies", { name: "Acme", notes });
  const reply = await tests.service.fetch(
    new Request("http://service/backup/export", {
      headers: { authorization: `Bearer ${client.token}` },
    }),
  );
  const text = await reply.text();
  const backup = JSON.parse(text) as Backup;
  expect(text).toBe(JSON.stringify(backup, null, 2));
  expect(backup).toMatchObject({
    schema_version: 2,
    tables: { contacts: [], companies: [{ notes }], tasks: [] },
  });
  expect(Object.keys(backup.tables ?? {})).not.toContain("users");
  expect(text).not.toMatch(/argon2|password|secret/i);
});

test("of a damaged account it holds what can be read, and says how much is missing", async () => {
  const { tests, client } = await accountWithRecords();
  const rows = Array.from({ length: 500 }, (_, i) => ({ first_name: `Person ${i}` }));
  await client.call("POST", "/import/contacts", { rows, custom_name: "list" });
  tests.service.close();
  const content = readFileSync(client.account.path);
  const pageSize = content.readUInt16BE(16);
  const at = content.indexOf("Person 250");
  content[at - (at % pageSize)] = 0x77;
  writeFileSync(client.account.path, content);
  tests.restart();

  const { tables = {}, missing = {} } = await backupOf(client);
  expect(Object.keys(missing)).toEqual(["contacts"]);
  expect(tables.contacts).toHaveLength(501 - Number(missing.contacts));
  expect(missing.contacts).toBeLessThan(40);
  expect(tables.deals).toHaveLength(1);
});

test.each([
  ["on one's own computer", true],
  ["on a shared service", false],
])(
  "%s a replace puts everything back as it was, and a later opt-out stays",
  async (_place, ownComputer) => {
    const { client, ada } = await accountWithRecords({ ownComputer });
    const backup = await backupOf(client);
    await client.call("DELETE", `/contacts/${ada}`);
    await client.call("POST", "/contacts", { first_name: "Ben" });
    client.account.write((tx) => {
      insert(tx, "campaign_unsubscribes", { contact_id: ada, channel: "email" });
    });
    const { tags: _, ...tables } = backup.tables ?? {};
    await client.call("POST", "/tags", { name: "New" });
    const { body } = await restore(client, {
      data: { ...backup, tables },
      mode: "replace",
      password,
    });
    expect(body).toMatchObject({ failed: 0, errors: [], kept_tables: ["tags"] });
    expect(names(client)).toEqual(["Ada"]);
    const { campaign_unsubscribes, tags, ...others } = (await backupOf(client)).tables ?? {};
    expect(campaign_unsubscribes).toHaveLength(1);
    expect(others).toEqual({ ...tables, campaign_unsubscribes: undefined });
  },
);

test.each([
  ["without a password", { password: "" }, "WRONG_PASSWORD"],
  ["with a wrong password", { password: "wrong" }, "WRONG_PASSWORD"],
  ["in an unknown mode", { mode: "Replace" }, "INVALID_BODY"],
  ["of another version", { data: { schema_version: 1 } }, "INVALID_BODY"],
  [
    "with a damaged row",
    { data: { schema_version: 2, tables: { contacts: [7] } } },
    "INVALID_BODY",
  ],
  [
    "with a row that lacks something",
    { data: { schema_version: 2, tables: { contacts: [], deals: [{ id: "d" }] } } },
    "INVALID_BODY",
  ],
])("a replace %s leaves the account untouched", async (_, faulty, error) => {
  const { client } = await accountWithRecords();
  const before = await backupOf(client);
  const reply = await restore(client, { data: before, mode: "replace", password, ...faulty });
  expect(reply.body.error).toBe(error);
  expect(await backupOf(client)).toEqual(before);
});

test("a merge adds what is missing, also to another account, and tells what it can't store", async () => {
  const { tests, client, ada } = await accountWithRecords();
  const backup = await backupOf(client);
  await client.call("DELETE", `/contacts/${ada}`);
  backup.tables?.contacts?.push({ id: null, first_name: "Nobody" });
  const data = { ...backup, tables: { ...backup.tables, spaceships: [{ id: "s" }] } };
  const { body } = await restore(client, { data, mode: "merge" });
  expect(body).toMatchObject({
    failed: 2,
    errors: [{ table: "contacts" }, { table: "spaceships" }],
  });
  expect(names(client)).toEqual(["Ada"]);

  const other = await tests.signUp();
  await restore(other, { data: backup, mode: "merge" });
  expect(names(other)).toEqual(["Ada"]);
  expect(other.account.all("SELECT DISTINCT user_id FROM contacts")).toEqual([
    { user_id: other.account.id },
  ]);
  const count = (table: string) => other.account.get(`SELECT count(*) AS n FROM ${table}`);
  expect(count("pipelines")).toEqual({ n: 1 });
  expect(count("deals JOIN deal_stages s ON s.id = stage_id")).toEqual({ n: 1 });
  expect(count("(SELECT name FROM contact_statuses GROUP BY name HAVING count(*) > 1)")).toEqual({
    n: 0,
  });
});

test("a replace keeps what was connected since, and drafts their formatting", async () => {
  const { client, ada } = await accountWithRecords();
  const { account } = client;
  const mailbox = { email_address: "shop@a.test", signature_text: "Maya" };
  const connect = (number: string) =>
    account.write((tx) => {
      const line = insert(tx, "twilio_numbers", { phone_number: number, is_default: 1 });
      tx.run("UPDATE contacts SET preferred_twilio_number_id = ?", line);
      return { line, account_id: insert(tx, "email_accounts", mailbox) };
    });
  const { account_id, line } = connect("+14155550101");
  account.write((tx) => {
    const draft = { account_id, direction: "outbound", received_at: tx.now };
    storeHtml(tx, insert(tx, "email_messages", draft), "<b>Hi</b>");
  });
  const data = await backupOf(client);
  account.write((tx) => {
    tx.run("DELETE FROM email_accounts");
    tx.run("DELETE FROM twilio_numbers");
  });
  const since = connect("+14155550101");
  connect("+14155550102");

  const { body } = await restore(client, { data, mode: "replace", password });
  expect(body).toMatchObject({ errors: [] });
  expect(account.all("SELECT phone_number AS p FROM twilio_numbers ORDER BY p")).toEqual([
    { p: "+14155550101" },
    { p: "+14155550102" },
  ]);
  // What was connected anew takes the place of what it was.
  const number = "SELECT preferred_twilio_number_id AS id FROM contacts WHERE id = ?";
  expect([account.get(number, ada), line]).toEqual([{ id: since.line }, expect.any(String)]);
  const [draft] = account.all<{ id: string; account_id: string }>("SELECT * FROM email_messages");
  expect(draft?.account_id).toBe(since.account_id);
  expect(htmlOf(account, draft?.id ?? "")).toBe("<b>Hi</b>");
});

test("a merge brings back a tag once, and leaves one primary address", async () => {
  const { client, ada } = await accountWithRecords();
  const deal = client.account.get<{ id: string }>("SELECT id FROM deals");
  const tag = async () => {
    const { body } = await client.call<{ tag: { id: string } }>("POST", "/tags", { name: "VIP" });
    await client.call("POST", `/tags/${body.tag.id}/bulk-add`, { contact_ids: [ada] });
    await client.call("PATCH", `/deals/${deal?.id}/tags`, { add: [body.tag.id] });
    return body.tag.id;
  };
  const first = await tag();
  await client.call("POST", `/contacts/${ada}/addresses`, { city: "Porto", is_primary: 1 });
  const data = await backupOf(client);
  await client.call("DELETE", `/tags/${first}`);
  await tag();
  client.account.write((tx) => tx.run("DELETE FROM contact_addresses"));
  await client.call("POST", `/contacts/${ada}/addresses`, { city: "Faro", is_primary: 1 });

  await restore(client, { data, mode: "merge" });
  const living = (table: string) =>
    client.account.all(`SELECT * FROM ${table} WHERE deleted_at IS NULL`);
  expect(living("tags")).toMatchObject([{ name: "VIP" }]);
  expect([living("contact_tags").length, living("deal_tags").length]).toEqual([1, 1]);
  expect(living("contact_addresses")).toMatchObject([
    { city: "Faro", is_primary: 1 },
    { city: "Porto", is_primary: 0 },
  ]);
});

test("a reset takes the records and leaves the set-up; who asked to stop stays known", async () => {
  const { tests, client, ada } = await accountWithRecords();
  const folder = join(tests.service.dataDir, "accounts");
  const snapshots = () => readdirSync(folder).filter((name) => name.endsWith("-snapshot"));
  await restore(client, { data: await backupOf(client), mode: "replace", password });
  expect(snapshots()).toHaveLength(1);
  client.account.write((tx) => {
    insert(tx, "campaign_unsubscribes", { contact_id: ada, channel: "sms" });
  });

  const { body } = await restore(client, {
    data: { schema_version: 2 },
    mode: "replace",
    password,
  });
  expect(body).toMatchObject({ imported: 0 });
  const { account } = client;
  for (const table of ["contacts", "deals", "activity", "events"]) {
    expect(account.get(`SELECT count(*) AS n FROM ${table}`)).toEqual({ n: 0 });
  }
  expect(account.all("SELECT id FROM deal_stages")).not.toEqual([]);
  expect(account.all("SELECT phone_number AS p FROM comm_optout_contacts")).toEqual([
    { p: "+14155550100" },
  ]);
  expect(snapshots()).toEqual([]);
});

const DAMAGES: [table: string, column: string, value: unknown, fault: string][] = [
  ["custom_fields", "options", '["S", "M"', "a list of texts"],
  ["custom_fields", "options", "7", "a list of texts"],
  ["task_series", "skipped", "never", "a list of dates"],
  ["task_series", "rule", "FREQ=DAILY;INTERVAL=999999999", "rule"],
  ["task_series", "zone", "Mars/North", "time zone"],
  ["task_series", "start_time", "late", "time of day"],
  ["task_series", "seconds", 1e300, "whole number"],
  ["tasks", "due_at", "2027-03-02", "time"],
  ["activity", "metadata", "{", "readable"],
  ["activity", "occurred_at", "2027-13-01T00:00:00Z", "never was"],
  ["deals", "value_cents", "much", "whole number"],
  ["deals", "position", Number.MAX_SAFE_INTEGER, "too large"],
  ["contacts", "first_name", { no: 1 }, "text"],
  ["pipelines", "is_default", 2, "neither 0 nor 1"],
  ["meeting_types", "max_advance_days", 10_000_000, "365"],
  ["meeting_types", "duration_min", 0, "5"],
  ["bookings", "timezone", "Mars/North", "time zone"],
  ["email_messages", "to_json", "7", "a list of addresses"],
  ["sms_messages", "media_json", "{}", "a list of pictures"],
];

test("a damaged value is told with its row, and kept out of lists and calendar", async () => {
  const { tests, client } = await accountWithRecords();
  const field = { name: "Size", entity_type: "contact", type: "select", options: ["S"] };
  await client.call("POST", "/custom-fields", field);
  const series = { title: "Visit", recurrence: "daily", due_at: "2027-03-02T09:00:00Z" };
  await client.call("POST", "/tasks", series);
  const { body: type } = await client.call<{ id: string }>("POST", "/meeting-types", visit);
  const meeting = { start_at: "2027-03-05T15:00:00Z", name: "Ana", email: "ana@b.test" };
  await client.call("POST", `/meeting-types/${type.id}/book`, meeting);
  client.account.write((tx) => {
    const thread = { thread_key: "p:1", media_json: "[]" };
    insert(tx, "sms_messages", { direction: "inbound", sent_at: tx.now, ...thread });
    insert(tx, "email_messages", { direction: "inbound", thread_id: "t", received_at: tx.now });
  });
  const backup = await backupOf(client);
  const range = "from=2027-03-01T00:00:00Z&to=2027-04-01T00:00:00Z";
  for (const [table, column, value, fault] of DAMAGES) {
    const data = structuredClone(backup);
    const row = data.tables?.[table]?.[0] as Record<string, unknown>;
    row[column] = value;
    const other = await tests.signUp();
    const { errors } = (await restore(other, { data, mode: "merge" })).body;
    expect(errors[0]).toMatchObject({ table, rows: 1 });
    expect(errors[0]?.error).toContain(fault);
    expect(errors[0]?.error).toContain(`(in "${row.name ?? row.title ?? row.id}")`);
    for (const path of ["/custom-fields", `/tasks?${range}`, "/activity"]) {
      expect((await other.call("GET", path)).status, `${path} after ${table}.${column}`).toBe(200);
    }
  }
});

test("on another computer planned texts say that they don't go out, and guests are still reminded", async () => {
  const { tests, client, ada } = await accountWithRecords();
  const { body: type } = await client.call<{ id: string }>("POST", "/meeting-types", visit);
  const meeting = { start_at: "2027-03-05T15:00:00Z", name: "Ana", email: "ana@b.test" };
  await client.call("POST", `/meeting-types/${type.id}/book`, meeting);
  client.account.write((tx) => {
    const text = { thread_key: `c:${ada}`, direction: "outbound", status: "scheduled" };
    insert(tx, "sms_messages", { ...text, sent_at: tx.now, scheduled_send_at: "2027-03-04T15:00" });
  });
  const other = await tests.signUp();
  const { body } = await restore(other, { data: await backupOf(client), mode: "merge" });
  expect(body).toMatchObject({ errors: [] });
  expect(other.account.all("SELECT status, error_message FROM sms_messages")).toEqual([
    { status: "failed", error_message: expect.stringContaining("won't be sent by itself") },
  ]);
  const reminders = "SELECT due_at FROM jobs WHERE kind = 'calendar.remind' ORDER BY due_at";
  expect(other.account.all(reminders)).toEqual([
    { due_at: "2027-03-04T15:00:00.000Z" },
    { due_at: "2027-03-05T14:00:00.000Z" },
  ]);
});

test("what goes with a damaged record isn't stored without it", async () => {
  const { tests, client, ada } = await accountWithRecords();
  await client.call("POST", "/notes", { contact_id: ada, body: "Tall" });
  await client.call("POST", `/contacts/${ada}/addresses`, { city: "Porto" });
  const backup = await backupOf(client);
  Object.assign(backup.tables?.contacts?.[0] ?? {}, { email: 7 });
  const other = await tests.signUp();
  const { body } = await restore(other, { data: backup, mode: "merge" });
  expect(body.errors.map(({ table }) => table).sort()).toEqual([
    "contact_addresses",
    "contacts",
    "notes",
  ]);
  expect(body.failed).toBe(3);
  for (const table of ["contacts", "contact_addresses", "notes"]) {
    expect(other.account.all(`SELECT id FROM ${table}`)).toEqual([]);
  }
});

test("the copy from before a replace is kept for 30 days, whatever the clock says for a moment", async () => {
  const { tests, client } = await accountWithRecords();
  const copy = `${client.account.path}-snapshot`;
  await restore(client, { data: await backupOf(client), mode: "replace", password });
  for (const days of [40, -40]) {
    tests.setTime(days * 86_400_000);
    await tests.service.tick();
  }
  await tests.passDays(28);
  expect(existsSync(copy)).toBe(true);
  await tests.passDays(2);
  expect(existsSync(copy)).toBe(false);
});

test("the views that every account begins with aren't doubled by another's backup", async () => {
  const { tests, client } = await accountWithRecords();
  const view = { entity_type: "contact", name: "Leads", filter_json: "{}" };
  await client.call("POST", "/saved-views", view);
  const backup = await backupOf(client);
  const other = await tests.signUp();
  await other.call("POST", "/saved-views", view);
  await restore(other, { data: backup, mode: "merge" });
  expect(other.account.all("SELECT name FROM saved_views")).toEqual([{ name: "Leads" }]);
});
