import { expect, test } from "vitest";
import type { Backup } from "../../domain/api/data.ts";
import type { Task, TaskFields, TaskReply } from "../../domain/api/tasks.ts";
import { wholeDaysOf } from "../../domain/whole-days.ts";
import { accountZone } from "../core/settings/zone.ts";
import { type Client, testService } from "../testing.ts";
import { endAfterLastDays } from "./last-days.ts";

const midnight = (day: string, zone = "America/Toronto") =>
  Temporal.PlainDate.from(day).toZonedDateTime(zone).toInstant().toString();

async function accountIn(timezone: string): Promise<Client> {
  const client = await testService().signUp();
  await client.call("PATCH", "/me", { timezone });
  return client;
}

const create = async ({ call }: Client, fields: TaskFields) =>
  (await call<TaskReply>("POST", "/tasks", { title: "Fair", kind: "event", ...fields })).body.task;

/** Returns first and last day of each event, the last one excluded, such as "02-18 02-21". */
async function days(client: Client, from: string, to: string): Promise<(string | undefined)[]> {
  const { body } = await client.call<{ tasks: Task[] }>("GET", `/tasks?from=${from}&to=${to}`);
  const zone = accountZone(client.account);
  return body.tasks.map((task) => {
    const found = wholeDaysOf(task, zone);
    return found ? `${found.first.slice(5)} ${found.after.slice(5)}` : undefined;
  });
}

const FEBRUARY = ["2027-02-10T00:00:00Z", "2027-03-02T12:00:00Z"] as const;

/** Creates an event of three days, one that repeats, and one of a single day. */
async function withFairs(timezone: string): Promise<Client> {
  const client = await accountIn(timezone);
  const span = {
    due_at: midnight("2027-02-18", timezone),
    end_at: midnight("2027-02-21", timezone),
  };
  await create(client, span);
  await create(client, { ...span, recurrence: "weekly", recurrence_end_date: "2027-02-26" });
  await create(client, { due_at: midnight("2027-02-27", timezone) });
  return client;
}
const FAIRS = ["02-18 02-21", "02-18 02-21", "02-25 02-28", "02-27 02-28"];

test.each(["Asia/Tokyo", "Pacific/Honolulu"])(
  "whole days stay the same when the account moves to %s, and in a backup from there",
  async (zone) => {
    const client = await withFairs("America/Toronto");
    await client.call("PATCH", "/me", { timezone: zone });
    expect(await days(client, ...FEBRUARY)).toEqual(FAIRS);

    const { body: data } = await client.call<Backup>("GET", "/backup/export");
    const other = await accountIn("Europe/Berlin");
    await other.call("POST", "/backup/restore", { data, mode: "merge" });
    expect(await days(other, ...FEBRUARY)).toEqual(FAIRS);
  },
);

test("events that used to end at the midnight before their last day end after it, in an account and in a backup", async () => {
  const client = await accountIn("America/Toronto");
  const span = { due_at: midnight("2027-02-18"), end_at: midnight("2027-02-20") };
  await create(client, { ...span, recurrence: "weekly", recurrence_end_date: "2027-02-26" });
  await create(client, { due_at: midnight("2027-02-27"), end_at: midnight("2027-02-27") });
  const timed = await create(client, {
    due_at: "2027-02-28T15:00:00Z",
    end_at: midnight("2027-03-01"),
  });
  const { timezone: _, ...data } = (await client.call<Backup>("GET", "/backup/export")).body;
  const expected = ["02-18 02-21", "02-25 02-28", "02-27 02-28", undefined];

  client.account.write(endAfterLastDays);
  expect(await days(client, ...FEBRUARY)).toEqual(expected);
  const { body } = await client.call<{ tasks: Task[] }>("GET", "/tasks?search=fair");
  expect(body.tasks.find(({ id }) => id === timed.id)?.end_at).toBe(timed.end_at);

  const other = await accountIn("America/Toronto");
  await other.call("POST", "/backup/restore", { data, mode: "merge" });
  expect(await days(other, ...FEBRUARY)).toEqual(expected);
});

test("a date is found in its own time zone, though series and account have changed since", async () => {
  const client = await accountIn("America/Toronto");
  const first = await create(client, {
    kind: "task",
    due_at: midnight("2027-03-01"),
    recurrence: "daily",
  });
  const open = async (due_at: string) =>
    (await client.call<TaskReply>("POST", `/tasks/${first.id}/materialize`, { due_at })).body.task;
  const tenth = await open(midnight("2027-03-10"));
  await client.call("PATCH", `/tasks/${tenth.id}?scope=future`, { due_at: "2027-03-10T15:00:00Z" });
  await client.call("PATCH", "/me", { timezone: "Asia/Tokyo" });
  const due_at = midnight("2027-03-05", "Asia/Tokyo");
  expect(Date.parse((await open(due_at)).due_at ?? "")).toBe(Date.parse(due_at));
});

test("a series that begins on a day without a midnight still has whole days", async () => {
  const client = await accountIn("Africa/Cairo");
  // The clocks go from 0 to 1 on the last Friday of April.
  const due_at = midnight("2027-04-30", "Africa/Cairo");
  await create(client, { due_at, recurrence: "weekly" });
  const window = ["2027-04-29T00:00:00Z", "2027-05-10T00:00:00Z"] as const;
  expect(await days(client, ...window)).toEqual(["04-30 05-01", "05-07 05-08"]);
});
