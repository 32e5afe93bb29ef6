import { expect, test } from "vitest";
import type { ActivityEntry } from "../../domain/api/tags.ts";
import type {
  TimeEntriesReply,
  TimeEntryReply,
  TimeRunningReply,
  TimeStartReply,
  TimeStopReply,
  TimeSummary,
} from "../../domain/api/time.ts";
import { HOUR_MS, MINUTE_MS } from "../../domain/durations.ts";
import { testService } from "../testing.ts";
import { parseDuration } from "./duration.ts";

async function setUp() {
  const service = testService();
  const { call, ...client } = await service.signUp();
  const create = async (kind: string, fields: object): Promise<string> => {
    const { body } = await call<Record<string, { id: string }>>("POST", `/${kind}`, fields);
    return Object.values(body)[0]?.id ?? "";
  };
  return {
    service,
    ...client,
    call,
    create,
    log: async (fields: object) =>
      (await call<TimeEntryReply>("POST", "/time-entries", { duration: "1h", ...fields })).body
        .entry,
    list: async (query = "") =>
      (await call<TimeEntriesReply>("GET", `/time-entries?${query}`)).body.entries,
    start: async (fields = {}) =>
      (await call<TimeStartReply>("POST", "/time-entries/start", fields)).body,
    running: async () =>
      (await call<TimeRunningReply>("GET", "/time-entries/running")).body.running,
    stop: async () => (await call<TimeStopReply>("POST", "/time-entries/stop", {})).body.stopped,
  };
}

test.each([
  ["1:30", 5400],
  [" 0:05 ", 300],
  ["45m", 2700],
  ["90 min", 5400],
  ["1.5h", 5400],
  ["1,5 h", 5400],
  ["2h 15m", 8100],
  ["", null],
  ["0m", null],
  ["90", null],
  ["1:75", null],
  ["-1h", null],
  ["99999h", null],
])("the length %j is %s seconds", (typed, seconds) => {
  expect(parseDuration(typed)).toBe(seconds);
});

test("the hours of a deal also count for its contact and company, also when the deal gets another contact", async () => {
  const { create, log, list, call, account } = await setUp();
  const [harbour, mill] = [
    await create("companies", { name: "Harbour" }),
    await create("companies", { name: "Mill" }),
  ];
  const ada = await create("contacts", { first_name: "Ada", company_id: harbour });
  const ben = await create("contacts", { first_name: "Ben", company_id: mill });
  const deal = await create("deals", { title: "Deck", contact_id: ada });
  await log({ deal_id: deal });
  await log({ deal_id: deal, contact_id: ben });
  const counts = async () => {
    const links = { deal_id: deal, contact_id: ada, company_id: harbour };
    const other = { contact_id: ben, company_id: mill };
    const queries = [links, other].flatMap((ids) => Object.entries(ids));
    return Promise.all(queries.map(async ([name, id]) => (await list(`${name}=${id}`)).length));
  };
  expect(await counts()).toEqual([2, 2, 2, 0, 0]);
  await call("PATCH", `/deals/${deal}`, { contact_id: ben });
  expect(await counts()).toEqual([2, 0, 0, 2, 2]);
  await call("POST", "/contacts/merge", { keep_id: ada, merge_ids: [ben] });
  expect(await counts()).toEqual([2, 2, 2, 0, 0]);

  // Deleting the contact of an entry keeps its hours, and the entry can still be edited.
  await call("DELETE", `/contacts/${ada}`);
  const [entry] = await list();
  expect(entry).toMatchObject({ contact_id: ada, contact_name: null, company_name: "Harbour" });
  const { status } = await call("PATCH", `/time-entries/${entry?.id}`, {
    contact_id: ada,
    description: "Stairs",
  });
  expect(status).toBe(200);
  expect(account.get("SELECT count(*) AS n FROM time_entries")).toEqual({ n: 2 });
});

test("the history of a contact shows the work, with later corrections", async () => {
  const { create, log, start, stop, call } = await setUp();
  const ada = await create("contacts", { first_name: "Ada" });
  const told = async () => {
    const { body } = await call<{ activity: ActivityEntry[] }>(
      "GET",
      `/activity?contact_id=${ada}`,
    );
    const lines = body.activity.filter(({ action }) => action === "time_logged");
    return lines.map(({ metadata }) => JSON.parse(metadata ?? ""));
  };
  const { id } = await log({ contact_id: ada, description: "Deck" });
  const { running: timer } = await start({ contact_id: ada });
  await stop();
  expect(await told()).toMatchObject([{ duration_sec: 3600, description: "Deck" }]);
  await call("PATCH", `/time-entries/${timer.id}`, { duration: "30m" });
  expect(await told()).toMatchObject([{ duration_sec: 1800 }, { duration_sec: 3600 }]);
  await call("DELETE", `/time-entries/${timer.id}`);
  await call("PATCH", `/time-entries/${id}`, { duration: "2h" });
  expect(await told()).toMatchObject([{ duration_sec: 7200, description: "Deck" }]);
  await call("DELETE", `/time-entries/${id}`);
  expect(await told()).toEqual([]);
});

test("starting a timer stops and keeps the one that runs, from whichever computer", async () => {
  const { service, start, stop, list } = await setUp();
  const first = await start({ description: "Quote" });
  expect(first).toMatchObject({ stopped: null, running: { running: true, amount: null } });
  service.setTime(30 * MINUTE_MS);
  const both = await Promise.all([start(), start()]);
  // Either may come first.
  const [second, third] = both[0].stopped?.id === first.running.id ? both : [both[1], both[0]];
  expect(second.stopped).toMatchObject({
    id: first.running.id,
    duration_sec: 1800,
    running: false,
  });
  expect(third.stopped?.id).toBe(second.running.id);
  expect((await list()).filter((entry) => entry.running)).toHaveLength(1);
  service.restart();
  service.setTime(2 * HOUR_MS);
  expect(await stop()).toMatchObject({ id: third.running.id, duration_sec: 7200 });
  expect(await stop()).toBeNull();
});

test("hours in which the computer slept, or its clock was wrong, don't count as work", async () => {
  const { service, start, stop, list, running } = await setUp();
  const work = async (minutes: number) => {
    for (let passed = 0; passed < minutes; passed++) {
      service.setTime(MINUTE_MS);
      await running();
    }
  };
  await start();
  await work(60);
  service.setTime(15 * HOUR_MS);
  expect(await stop()).toMatchObject({
    started_at: "2027-03-01T09:00:00.000Z",
    duration_sec: 3600,
  });

  // Nobody stops the timer: it has ended by itself.
  await start();
  await work(30);
  service.setTime(60 * HOUR_MS);
  expect(await running()).toBeNull();
  expect(await list()).toMatchObject([{ running: false, duration_sec: 1800 }, {}]);

  // The clock was three days ahead until it was corrected. The time since the last request is lost.
  service.setTime("2027-03-11T09:00:00Z");
  await start();
  await work(20);
  service.setTime("2027-03-08T09:20:00Z");
  await work(10);
  const { started_at, duration_sec } = (await stop()) ?? {};
  expect([started_at, duration_sec]).toEqual(["2027-03-08T09:01:00.000Z", 29 * 60]);
});

test.each([
  [true, 8 * 3600 + 20 * 60, 0],
  [false, 10 * 60, 10 * 60],
])(
  "after hours away from a running timer, the user says whether they were work: %s",
  async (was_work, stopped, logged) => {
    const { call, service, start, stop, list, running } = await setUp();
    const { running: timer } = await start({ description: "Deck", rate: "60" });
    for (const wait of [10 * MINUTE_MS, 8 * HOUR_MS, 10 * MINUTE_MS]) {
      service.setTime(wait);
      await running();
    }
    expect(await running()).toMatchObject({
      away: { from: "2027-03-01T09:10:00.000Z", to: "2027-03-01T17:10:00.000Z" },
    });
    await call("POST", `/time-entries/${timer.id}/away`, { was_work });
    expect(await running()).not.toHaveProperty("away");
    expect(await stop()).toMatchObject({
      duration_sec: stopped,
      description: "Deck",
      rate: "60.00",
    });
    const rest = (await list()).slice(1);
    expect(rest.reduce((sum, { duration_sec }) => sum + duration_sec, 0)).toBe(logged);
  },
);

test("timers start with a default rate that was saved", async () => {
  const { call, log } = await setUp();
  const save = async (default_rate: string) => {
    const body = { default_rate, rounding_minutes: 0, rounding_mode: "up" };
    return (await call("PUT", "/invoice-settings/time-billing", body)).status;
  };
  await call("PATCH", "/invoice-settings", { default_currency: "IDR" });
  expect(await save("1500000")).toBe(200);
  expect(await log({ duration: "1:30" })).toMatchObject({
    rate: "1500000.00",
    amount: "2250000.00",
  });
  expect(await save("-5")).toBe(400);
  expect(await save("999999999999")).toBe(400);
  expect((await call("POST", "/time-entries/start", {})).status).toBe(200);
});

test("a rate is taken over from the last work for the same customer, and amounts add up to the cent", async () => {
  const { create, log, call } = await setUp();
  const ada = await create("contacts", { first_name: "Ada" });
  await log({ contact_id: ada, rate: "85", started_at: "2027-03-01T08:00:00Z" });
  const next = await log({ contact_id: ada, duration: "0:50", started_at: "2027-03-01T10:00:00Z" });
  expect(next).toMatchObject({
    rate: "85.00",
    currency: "USD",
    amount: "70.83",
    amount_minor: 7083,
  });
  const { body: offered } = await call("GET", `/time-entries/rate?contact_id=${ada}`);
  expect(offered).toEqual({ rate: "85.00", currency: "USD", is_last: true });
  expect(await log({})).toMatchObject({ rate: null, amount: null });
  await log({ contact_id: ada, billable: false, started_at: "2027-02-28T23:59:59Z" });
  expect((await call("POST", "/time-entries", { duration: "1h", rate: "85,5" })).status).toBe(400);

  const { body } = await call<TimeSummary>(
    "GET",
    "/time-entries/summary?from=2027-03-01T00:00:00Z",
  );
  // A rate in the account's former currency isn't used for the new one.
  await call("PATCH", "/invoice-settings", { default_currency: "EUR" });
  expect(await log({ contact_id: ada })).toMatchObject({ rate: null });
  const unbilled_amount = [{ currency: "USD", amount: "155.83" }];
  expect(body.totals).toEqual({
    total_sec: 10_200,
    billable_sec: 10_200,
    unbilled_sec: 10_200,
    unbilled_amount,
  });
  expect(body.customers).toMatchObject([
    { name: "Ada", contact_id: ada, company_id: null, total_sec: 6600, unbilled_amount },
    { name: "No customer", contact_id: null, unbilled_amount: [] },
  ]);
});

test("time logged for today without a start ends now, but began today", async () => {
  const { service, log, call, start } = await setUp();
  expect((await log({ duration: "1:30" })).started_at).toBe("2027-03-01T07:30:00.000Z");
  expect((await log({ duration: "20h" })).started_at).toBe("2027-03-01T00:00:00.000Z");
  service.setTime(HOUR_MS);
  const { running } = await start();
  const change = await call("PATCH", `/time-entries/${running.id}`, { duration: "1h" });
  expect(change.status).toBe(409);
});
