import { beforeEach, expect, test } from "vitest";
import { MAYBE_SAVED } from "../../domain/errors.ts";
import { cloudDb } from "./cloud-db.ts";
import { OUTDATED } from "./request.ts";
import { clearSessionToken, loadSessionToken } from "./session.ts";
import { fakeService, signInAs } from "./testing.ts";

beforeEach(() => void signInAs("u1"));

test.each([
  [
    { alias: "c", where: { company_id: "x" }, limit: 50 },
    "SELECT c.* FROM contacts c WHERE c.user_id = ? AND c.deleted_at IS NULL AND c.company_id = ? LIMIT ?",
    ["u1", "x", 50],
  ],
  [
    { whereRaw: { sql: " ", args: ["no"] }, limit: null },
    "SELECT * FROM contacts WHERE user_id = ? AND deleted_at IS NULL",
    ["u1"],
  ],
  [
    {
      alias: "c",
      columns: "c.id, t.name",
      joins: "JOIN tags t ON t.id = c.tag_id",
      whereRaw: { sql: "c.city = ? OR c.city = ?", args: ["a", "b"] },
      orderBy: "t.name",
    },
    "SELECT c.id, t.name FROM contacts c JOIN tags t ON t.id = c.tag_id WHERE c.user_id = ? AND c.deleted_at IS NULL AND (c.city = ? OR c.city = ?) ORDER BY t.name",
    ["u1", "a", "b"],
  ],
])("select %#", async (options, sql, args) => {
  const received = await fakeService(() => [
    200,
    { columns: ["id", "name"], rows: [["1", null], { id: "2" }] },
  ]);
  expect(await cloudDb.select("contacts", options)).toEqual([{ id: "1", name: null }, { id: "2" }]);
  expect(received[0]?.body).toEqual({ sql, args });
});

test("if the service lacks an index that the program uses, the error says that it is outdated", async () => {
  await fakeService(() => [400, { error: "SQL_REFUSED", message: "no such index: new_one" }]);
  await expect(cloudDb.select("contacts")).rejects.toThrow(OUTDATED);
});

test("an update never changes the id, the user or the creation time", async () => {
  const received = await fakeService(() => [200, { columns: ["id"], rows: [] }]);
  const patch = { id: "b", user_id: "u2", created_at: "then", updated_at: "then", label: "x" };
  expect(await cloudDb.update("twilio_numbers", "a", patch)).toBeUndefined();
  const { sql, args } = received[0]?.body ?? {};
  expect(sql).toBe(
    "UPDATE twilio_numbers SET updated_at = ?, label = ? WHERE id = ? AND user_id = ? RETURNING *",
  );
  expect(args).toEqual([expect.stringMatching(/^20.*Z$/), "x", "a", "u1"]);
});

test("a read without a reply is repeated, but not a write", async () => {
  let failures = 2;
  const received = await fakeService(() =>
    failures-- > 0 ? "drop" : [200, { columns: ["n"], rows: [[1]] }],
  );
  expect(await cloudDb.raw(" select 1 AS n")).toEqual([{ n: 1 }]);
  expect(received).toHaveLength(3);
  failures = 1;
  await expect(cloudDb.insert("tags", {})).rejects.toThrow(MAYBE_SAVED);
  expect(received).toHaveLength(4);
});

test("errors have a clear message, also if the session has ended", async () => {
  let reply: [number, unknown] = [400, "x".repeat(300)];
  await fakeService(() => reply);
  await expect(cloudDb.raw("SELEC")).rejects.toThrow(`[cloudQuery] proxy 400: ${"x".repeat(200)}`);
  reply = [401, { error: "UNAUTHORIZED", message: "Session ended. Sign in again." }];
  await expect(cloudDb.raw("SELECT 1")).rejects.toThrow("Session invalid or expired");
  expect(loadSessionToken()).toBeNull();

  clearSessionToken();
  await expect(cloudDb.raw("SELECT 1")).rejects.toThrow("no session token");
  await expect(cloudDb.select("tags")).rejects.toThrow("No active session");
});
