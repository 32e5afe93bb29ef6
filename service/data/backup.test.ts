import { spawn } from "node:child_process";
import { once } from "node:events";
import { existsSync, readdirSync } from "node:fs";
import { dirname, join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { expect, test } from "vitest";
import type { Backup } from "../../domain/api/data.ts";
import type { TagReply } from "../../domain/api/tags.ts";
import { DAY_MS, HOUR_MS } from "../../domain/durations.ts";
import { shop, visit } from "../calendar/testing.ts";
import { insert } from "../core/store/account.ts";
import { type Client, lockBriefly, slowRequest, testService } from "../testing.ts";
import { accountWithRecords, backupOf, names, password, restore } from "./testing.ts";

const SOON = { interval: 1 };
const contactsToImport = {
  custom_name: "List",
  rows: [{ first_name: "Ana" }],
  request_id: "one",
};

test("a backup is JSON with two spaces, without secrets and deleted records", async () => {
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

test("a restore of thousands of records keeps the indexes, and other requests wait for its end", async () => {
  const { client, ada } = await accountWithRecords();
  const { account } = client;
  account.write((tx) => {
    for (let n = 0; n < 2_500; n++) insert(tx, "notes", { contact_id: ada, body: `Note ${n}` });
  });
  const indexes = () => account.all("SELECT name, sql FROM sqlite_schema ORDER BY name");
  const before = indexes();
  const data = await backupOf(client);
  const restored = restore(client, { data, mode: "replace", password });
  const files = () => readdirSync(dirname(account.path)).join();
  await expect.poll(files, SOON).toContain("-snapshot-next");
  expect((await client.call("POST", "/contacts", { first_name: "Ben" })).status).toBe(201);
  expect((await restored).body).toMatchObject({ failed: 0, errors: [] });
  expect(names(client)).toEqual(["Ada", "Ben"]);
  expect(account.get("SELECT count(DISTINCT body) AS n FROM notes")).toEqual({ n: 2_500 });
  expect(indexes()).toEqual(before);
});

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
  expect(readdirSync(dirname(client.account.path)).join()).not.toContain("-snapshot");
});

test("a restore corrects phone numbers that an older version had misread", async () => {
  const { client } = await accountWithRecords();
  client.account.write((tx) => tx.run("UPDATE contacts SET phone = '+49491712345678'"));
  await restore(client, { data: await backupOf(client), mode: "replace", password });
  expect(client.account.all("SELECT phone, phone_digits AS digits FROM contacts")).toEqual([
    { phone: "+491712345678", digits: "491712345678" },
  ]);
});

test("a backup that was made while a tag was deleted brings no links to that tag", async () => {
  const { client, ada } = await accountWithRecords();
  const { tag } = (await client.call<TagReply>("POST", "/tags", { name: "VIP" })).body;
  await client.call("PATCH", `/contacts/${ada}/tags`, { add: [tag.id] });
  // The tag is deleted first, its links afterwards.
  client.account.write((tx) => tx.run("UPDATE tags SET deleted_at = ?", tx.now));
  const data = await backupOf(client);
  expect(data.tables?.contact_tags).toHaveLength(1);
  expect((await restore(client, { data, mode: "replace", password })).status).toBe(200);
  expect(names(client)).toEqual(["Ada"]);
  expect(client.account.all("SELECT id FROM contact_tags")).toEqual([]);
});

test("a reset deletes the records, and keeps settings and opt-outs", async () => {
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

test("in another account, planned texts have failed, and guests still get their reminders", async () => {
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
  // Guests can book in the other account, too.
  const { body: me } = await other.call<{ user: { slug: string | null } }>("GET", "/me");
  expect(me.user.slug).not.toBeNull();
});

test.each([
  ["a new account", {}, "paws-and-tails", [200, 200]],
  ["an account with an address", { slug: "dogs" }, "dogs", [200, 200]],
  ["a service where somebody else has it", { taken: "paws-and-tails" }, "mayas", [404, 200]],
])("in %s, booking pages of the backup keep their addresses", async (_, there, name, pages) => {
  const { maya } = await shop();
  for (const slug of ["paws-tails", "paws-and-tails"]) await maya.call("PATCH", "/me", { slug });
  const tests = testService();
  const { slug, taken }: { slug?: string; taken?: string } = there;
  if (taken) await (await tests.signUp()).call("PATCH", "/me", { slug: taken });
  const moved = await tests.signUp();
  if (slug) await moved.call("PATCH", "/me", { slug });

  const data = await backupOf(maya);
  for (const mode of ["replace", "merge"]) await restore(moved, { data, mode, password });
  expect((await moved.call("GET", "/me")).body).toMatchObject({ user: { slug: name } });
  const visited = ["paws-and-tails", "paws-tails"].map((slug) =>
    tests.service.fetch(new Request(`http://service/book/${slug}/site-visit`)),
  );
  expect((await Promise.all(visited)).map(({ status }) => status)).toEqual(pages);
});

test("the copy from before a replace is kept for 30 days, even if the clock jumps", async () => {
  const { tests, client } = await accountWithRecords();
  const copy = `${client.account.path}-snapshot`;
  await restore(client, { data: await backupOf(client), mode: "replace", password });
  for (const days of [40, -40]) {
    tests.setTime(days * DAY_MS);
    await tests.service.tick();
  }
  await tests.passDays(28);
  expect(existsSync(copy)).toBe(true);
  await tests.passDays(2);
  expect(existsSync(copy)).toBe(false);
});

test("a proof from before a long upload is still valid after it", async () => {
  const { tests, client } = await accountWithRecords();
  const other = await tests.signUp();
  const data = await backupOf(client);
  const proofOf = async ({ call }: Client) =>
    (await call<{ proof: string }>("POST", "/me/proof", { password })).body.proof;
  const [proof, foreign] = [await proofOf(client), await proofOf(other)];
  const replace = async (proof: string) =>
    (await restore(client, { data, mode: "replace", proof })).status;
  tests.setTime(HOUR_MS);
  expect([await replace(proof), await replace(foreign), await replace(client.token)]).toEqual([
    200, 401, 401,
  ]);
  tests.setTime(2 * HOUR_MS);
  expect(await replace(proof)).toBe(401);
});

test("a first import, which makes a snapshot, waits for another process that writes", async () => {
  const { client } = await accountWithRecords();
  const imported = client.call("POST", "/import/contacts", { ...contactsToImport, is_first: true });
  const files = () => readdirSync(dirname(client.account.path)).join();
  await expect.poll(files, SOON).toContain("-snapshot");
  lockBriefly(client.account);
  expect((await imported).status).toBe(200);
});

test.each([
  ["/backup/restore", { data: { schema_version: 2, tables: {} }, mode: "merge" }],
  ["/import/contacts", contactsToImport],
])("%s waits for another process that writes", async (path, body) => {
  const { tests, client } = await accountWithRecords({ isHelper: true });
  const url = `http://service${path}`;
  const { request, end } = slowRequest(url, "application/json", JSON.stringify(body));
  request.headers.set("authorization", `Bearer ${client.token}`);
  const reply = tests.service.fetch(request);
  await pause(100);
  const lock = `const db = new (require("node:sqlite").DatabaseSync)(process.argv[1]);
    db.exec("BEGIN IMMEDIATE"); console.log("locked"); setTimeout(() => db.close(), 400)`;
  const other = spawn(process.execPath, ["-e", lock, client.account.path]);
  await once(other.stdout, "data");
  end();
  expect((await reply).status).toBe(200);
});
