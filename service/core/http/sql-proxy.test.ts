import { DatabaseSync } from "node:sqlite";
import { expect, test } from "vitest";
import { testService } from "../../testing.ts";
import { insert } from "../store/account.ts";

const sql = "/internal/desktop-sql";

test("SQL can use the tables that areas have opened, and whole numbers stay whole", async () => {
  const client = await testService().signUp();
  const userId = client.account.id;
  const written = await client.call("POST", sql, {
    sql: `INSERT INTO settings (id, user_id, key, value, created_at, updated_at) VALUES (?, ?, 'limit', ?, '', '')
          ON CONFLICT (user_id, key) DO UPDATE SET value = excluded.value RETURNING value`,
    args: ["s1", userId, 5],
  });
  expect(written.body).toEqual({ columns: ["value"], rows: [["5"]] });

  const listed = await client.call("POST", sql, {
    sql: "SELECT json_object('key', key) FROM settings WHERE id IN (SELECT value FROM json_each(?))",
    args: ['["s1"]'],
    format: "json",
  });
  expect(listed.body).toEqual([{ key: "limit" }]);
});

test.each([
  ["ATTACH '/tmp/x.db' AS x"],
  ["PRAGMA journal_mode = DELETE"],
  ["VACUUM"],
  ["DROP TABLE contacts"],
  ["CREATE TABLE x (a)"],
  ["SELECT * FROM jobs"],
  ["SELECT name FROM sqlite_master"],
  ["SELECT (SELECT value FROM meta) FROM contacts"],
  ["UPDATE contacts SET email = 'x'"],
  ["DELETE FROM contacts"],
  ["SELECT 1; DELETE FROM settings"],
  ["SELECT zeroblob(1000000000)"],
  ["WITH RECURSIVE c(x) AS (SELECT 1 UNION ALL SELECT x + 1 FROM c) SELECT * FROM c"],
  ["SELEC"],
  ["SELECT 1", { args: [1] }],
  ["SELECT 1", { args: [1], format: "json" }],
  ["SELECT 1, 2", { format: "json" }],
  ["DELETE FROM settings", { format: "json" }],
  ["SELECT 9007199254740993"],
  ["SELECT printf('%20000000d', 1)"],
  ["SELECT printf('%15000000d', 1) FROM json_each('[1,2,3,4,5]')"],
])("refuses %s %o", async (statement, more: object = {}) => {
  const client = await testService().signUp();
  const { status, body } = await client.call("POST", sql, { sql: statement, ...more });
  expect({ status, error: body.error }).toEqual({ status: 400, error: "SQL_REFUSED" });
});

test("a batch is saved completely or not at all", async () => {
  const client = await testService().signUp();
  const add = (id: string) => ({
    sql: "INSERT INTO settings (id, user_id, key, created_at, updated_at) VALUES (?, 'u', ?, '', '')",
    args: [id, id],
  });
  const failed = await client.call("POST", sql, { batch: [add("a"), add("b"), add("a")] });
  expect(failed.status).toBe(400);
  expect(client.account.all("SELECT id FROM settings WHERE id IN ('a', 'b')")).toEqual([]);
});

test("a long list contains all earlier writes, even while another list is still being read", async () => {
  const { account } = await testService().signUp();
  const sql = "SELECT json_quote(key) FROM settings ORDER BY key";
  const add = (key: string) => account.write((tx) => insert(tx, "settings", { key }));
  const list = () => Buffer.concat([...account.proxy.runJson({ sql })]).toString();
  const before = list();
  add(`a${"x".repeat(300_000)}`);
  add("b");
  const slow = account.proxy.runJson({ sql });
  slow.next();
  add("c");
  expect(list()).toContain('"c"');
  expect(Buffer.concat([...slow]).toString()).toMatch(/"b".*\]$/);
  expect(Buffer.concat([...account.proxy.runJson({ sql })]).toString()).toContain('"c"');
  expect(before).not.toContain('"b"');
});

test("after waiting for another process, a request sees what that process has written", async () => {
  const { account } = await testService().signUp();
  const { raw } = account.connection;
  const other = new DatabaseSync(account.path);
  other.exec("BEGIN IMMEDIATE; UPDATE settings SET value = 'new'");
  raw.exec("PRAGMA busy_timeout = 0");
  const write = () => account.proxy.run({ sql: "UPDATE settings SET value = 'mine'" });
  expect(write).toThrow("locked");
  const values = () => account.all("SELECT DISTINCT value FROM settings");
  expect(values()).not.toEqual([{ value: "new" }]);
  other.exec("COMMIT");
  other.close();
  expect(values()).toEqual([{ value: "new" }]);
  write();
  expect(values()).toEqual([{ value: "mine" }]);
});
