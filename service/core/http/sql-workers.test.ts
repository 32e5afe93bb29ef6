import { expect, test } from "vitest";
import { testService } from "../../testing.ts";
import { insert } from "../store/account.ts";

const NUMBERS = JSON.stringify(Array.from({ length: 10_000 }, (_, i) => i));
const ENDLESS = "(SELECT count(*) FROM json_each(?1) a, json_each(?1) b, json_each(?1) c)";

async function sharedService() {
  const service = testService({ ownComputer: false });
  const signUp = async () => {
    const client = await service.signUp();
    const sql = (sql: string, more = {}) =>
      client.call("POST", "/internal/desktop-sql", { sql, ...more });
    return { ...client, account: client.account, sql };
  };
  return { maya: await signUp(), stranger: await signUp() };
}

test("a worker returns the same as the service itself", async () => {
  const { maya } = await sharedService();
  const notes = "é".repeat(1_000);
  maya.account.write((tx) => {
    for (let i = 0; i < 1_000; i++) insert(tx, "contacts", { first_name: `${i}`, notes });
  });
  const list = await maya.sql("SELECT json_object('notes', notes) FROM contacts", {
    format: "json",
  });
  expect(list).toEqual({ status: 200, body: Array(1_000).fill({ notes }) });
  const count = "SELECT count(*) AS n FROM contacts";
  expect((await maya.sql(count)).body).toEqual({ columns: ["n"], rows: [[1_000]] });
  expect(await maya.sql("SELECT * FROM jobs")).toMatchObject({
    status: 400,
    body: { error: "SQL_REFUSED", message: expect.stringContaining("jobs") },
  });
});

test("endless SQL is stopped, and doesn't block other accounts", async () => {
  const { maya, stranger } = await sharedService();
  const args = [NUMBERS];
  await maya.sql("SELECT 1");
  const writing = stranger.sql(`UPDATE settings SET value = ${ENDLESS}`, { args });
  let ended = 0;
  for (let i = 0; i < 10; i++) {
    stranger.sql(`SELECT ${ENDLESS}`, { args }).finally(() => ended++);
  }
  expect(await maya.sql("SELECT 1")).toMatchObject({ status: 200 });
  expect(await maya.call("POST", "/contacts", { first_name: "Ada" })).toMatchObject({
    status: 201,
  });
  expect(ended).toBe(0);
  const save = stranger.call("POST", "/contacts", { first_name: "Ada" });
  expect(await writing).toMatchObject({ status: 422, body: { error: "STOPPED" } });
  expect(await save).toMatchObject({ status: 201 });
});
