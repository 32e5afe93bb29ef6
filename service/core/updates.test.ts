import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { DatabaseSync } from "node:sqlite";
import { gunzipSync } from "node:zlib";
import { expect, onTestFinished, test, vi } from "vitest";
import { areas } from "../areas.ts";
import { type Client, testService } from "../testing.ts";
import { schedule } from "./jobs/jobs.ts";
import type { Account } from "./store/account.ts";
import { isUpToDate } from "./store/migrations.ts";
import { openSqlite } from "./store/sqlite.ts";
import type { Updates } from "./updates.ts";

const steps = areas.flatMap((area) => area.migrations ?? []);
const old = gunzipSync(readFileSync(join(import.meta.dirname, "store/first-account.db.gz")));

/** Accounts with files of the first version. */
async function oldAccounts(count: number) {
  const tests = testService({ ownComputer: false });
  const clients = await Promise.all(Array.from({ length: count }, () => tests.signUp()));
  const paths = clients.map(({ account }) => account.path);
  tests.service.close();
  for (const path of paths) writeFileSync(path, old);
  tests.restart();
  return { tests, clients, paths };
}

/** On a busy machine, an update may take longer than a request waits. */
const answerFor = (client: Client | undefined) =>
  expect.poll(() => client?.call("GET", "/record-files?entity_type=contact&entity_id=x"));
const FIRST = "SELECT title FROM deals";
const DEALS = [{ title: "Bakery counter" }];

test("accounts are updated in advance, and the first user doesn't wait for all of them", async () => {
  const { tests, clients, paths } = await oldAccounts(3);
  const [ana, ben] = clients;
  expect(paths.map((path) => isUpToDate(path, steps))).toEqual([false, false, false]);
  const all = tests.service.startAllJobs();
  await answerFor(ana).toMatchObject({ status: 200 });
  await answerFor(ben).toMatchObject({ status: 200 });
  await all;
  // Only the service has an updated file open.
  expect(isUpToDate(paths[2] ?? "", steps)).toBe(true);
  for (const [i, { account }] of clients.entries()) {
    expect(account.all(FIRST)).toEqual(DEALS);
    const copy = openSqlite(`${paths[i]}-before-update`);
    expect(copy.all(FIRST)).toEqual(DEALS);
    copy.close();
  }
});

const login = { email: "ana@shop.test", password: "correct horse" };

test.each([
  ["a guest's page", (id: string) => `/twilio/${id}/pictures/gone`, undefined, 404],
  ["a page by its name", () => "/book/ana/call", undefined, 404],
  ["a sign-in", () => "/login", login, 200],
])("%s waits for the account's update in another process", async (_, path, body, status) => {
  const { tests, clients } = await oldAccounts(1);
  const { directory, updates } = tests.service;
  directory.run("UPDATE identities SET slug = 'ana', email = ?", login.email);
  const id = clients[0]?.account.id ?? "";
  let isDone = false;
  vi.spyOn(updates as Updates, "soonFinished").mockImplementation(async (account) => {
    expect(account).toMatchObject({ id, isOpen: false });
    isDone = true;
  });
  const request = new Request(`http://service${path(id)}`, {
    method: body ? "POST" : "GET",
    // Other programs send tokens of their own.
    headers: { "content-type": "application/json", authorization: "Basic of-a-form" },
    body: body && JSON.stringify(body),
  });
  expect((await tests.service.fetch(request)).status).toBe(status);
  expect(isDone).toBe(true);
});

test("a user's jobs run while other accounts are still being updated", async () => {
  const { tests, clients } = await oldAccounts(2);
  const own = await tests.signUp();
  vi.spyOn(tests.service.updates as Updates, "finished").mockReturnValue(new Promise(() => {}));
  void tests.service.startAllJobs();
  own.account.write((tx) => schedule(tx, { kind: "unknown", key: "", dueAt: tx.now }));
  await tests.service.startJobs(own.account);
  const tries = () => own.account.get("SELECT tries FROM jobs WHERE kind = 'unknown'");
  await expect.poll(tries).toEqual({ tries: 1 });
  expect(clients.map(({ account }) => account.isOpen)).toEqual([false, false]);
});

test("during a long update, the user is told after some seconds, and can still sign out", async () => {
  const { tests, clients, paths } = await oldAccounts(1);
  const [ana] = clients;
  // The update waits while somebody else writes.
  const other = new DatabaseSync(paths[0] ?? "");
  other.exec("BEGIN IMMEDIATE");
  const updated = tests.service.updates?.finished(ana?.account as Account);
  const later = performance.now() + 11_000;
  const clock = vi.spyOn(performance, "now").mockReturnValue(later);
  const message = expect.stringContaining("being brought up to date");
  const told = { status: 503, body: { error: "RECORDS_UNAVAILABLE", message } };
  expect(await ana?.call("GET", "/me")).toEqual(told);
  expect((await ana?.call("POST", "/logout"))?.status).toBe(200);
  clock.mockRestore();
  other.close();
  await updated;
  expect(ana?.account.all(FIRST)).toEqual(DEALS);
});

test("an interrupted update does no harm, and an account whose update fails can still be deleted", async () => {
  const log = vi.spyOn(console, "error").mockImplementation(() => {});
  onTestFinished(() => log.mockRestore());
  const { tests, clients, paths } = await oldAccounts(2);
  const [ana, ben] = clients;
  const inTheWay = openSqlite(paths[1] ?? "");
  inTheWay.raw.exec("CREATE TABLE workflows (name TEXT)");
  inTheWay.close();
  const cutOff = tests.service.updates?.finished(clients[0]?.account as Account);
  await tests.service.updates?.close();
  await cutOff;
  expect(ana?.account.all(FIRST)).toEqual(DEALS);

  tests.restart();
  const told = { error: "RECORDS_UNAVAILABLE", message: expect.stringContaining("as they were") };
  await answerFor(ben).toMatchObject({ body: told });
  const closing = { password: "correct horse", confirm: "DELETE" };
  expect((await ben?.call("POST", "/me/delete-account", closing))?.status).toBe(200);
});
