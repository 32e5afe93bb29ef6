import { expect, test } from "vitest";
import { visit } from "../calendar/testing.ts";
import { insert } from "../core/store/account.ts";
import { accountWithRecords, backupOf, damagePage, restore } from "./testing.ts";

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

test.each<[string, (page: Buffer) => void]>([
  ["can't be read", (page) => page.writeUInt8(0x77)],
  // Two bytes of a page hold its number of rows.
  ["has lost rows", (page) => page.writeUInt16BE(page.readUInt16BE(3) - 3, 3)],
])(
  "if a page %s, the backup holds the other rows, and says how many are missing",
  async (_, damage) => {
    const { tests, client } = await accountWithRecords();
    const rows = Array.from({ length: 500 }, (_, i) => ({ first_name: `Person ${i}` }));
    await client.call("POST", "/import/contacts", { rows, custom_name: "list" });
    tests.service.close();
    damagePage(client.account.path, "contacts", "Person 250", damage);
    tests.restart();

    const { tables = {}, missing = {} } = await backupOf(client);
    expect(Object.keys(missing)).toEqual(["contacts"]);
    expect(tables.contacts).toHaveLength(501 - Number(missing.contacts));
    expect(missing.contacts).toBeGreaterThan(2);
    expect(missing.contacts).toBeLessThan(40);
    expect(tables.deals).toHaveLength(1);
  },
);

test("a damaged value is reported with its row, and doesn't break lists or the calendar", async () => {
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

test("rows that belong to a damaged record aren't stored either", async () => {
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
