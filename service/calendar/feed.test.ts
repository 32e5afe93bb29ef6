import { setImmediate } from "node:timers/promises";
import ICAL from "ical.js";
import { expect, test } from "vitest";
import { insert } from "../core/store/account.ts";
import { addEvent, shop } from "./testing.ts";

test("calendar programs can read the feed: series with exceptions, whole days, long and unusual titles", async () => {
  const { maya, open } = await shop();
  const title = `Fair; "Wood, Stone" \\ ${"é".repeat(60)}\nHall 3`;
  await addEvent(maya, { title, due_at: "2027-03-03T05:00:00.000Z" });
  const away = { due_at: "2027-03-04T05:00:00.000Z", end_at: "2027-03-06T05:00:00.000Z" };
  await addEvent(maya, { title: "Away", ...away });
  const { body } = await addEvent(maya, {
    title: "Weekly",
    due_at: "2027-03-05T15:00:00.000Z",
    end_at: "2027-03-05T16:00:00.000Z",
    recurrence: "weekly",
    recurrence_end_date: "2027-03-26",
  });
  const second = { due_at: "2027-03-12T15:00:00.000Z" };
  const { body: stored } = await maya.call<typeof body>(
    "POST",
    `/tasks/${body.task.id}/materialize`,
    second,
  );
  await maya.call("DELETE", `/tasks/${stored.task.id}`);
  await maya.call("POST", "/tasks", { title: "Only due", due_at: "2027-03-03T15:00:00.000Z" });

  const feed = async () => (await maya.call<{ url: string }>("POST", "/calendar-feed")).body.url;
  const old = await feed();
  const url = await feed();
  expect((await open(old)).status).toBe(404);
  const { text } = await open(url);
  expect(Math.max(...text.split("\r\n").map((line) => Buffer.byteLength(line)))).toBeLessThan(76);
  const events = new ICAL.Component(ICAL.parse(text))
    .getAllSubcomponents("vevent")
    .map((component) => new ICAL.Event(component));
  expect(events.map(({ summary, startDate }) => [summary, startDate.toString()])).toEqual([
    [title, "2027-03-03"],
    ["Away", "2027-03-04"],
    ["Weekly", "2027-03-05T15:00:00Z"],
    ["Weekly", "2027-03-19T14:00:00Z"],
    ["Weekly", "2027-03-26T14:00:00Z"],
  ]);
  expect(events[0]?.endDate.toString()).toBe("2027-03-04");
  expect(events[1]?.endDate.toString()).toBe("2027-03-06");
  expect(new Set(events.map(({ uid }) => uid)).size).toBe(5);

  await maya.call("DELETE", "/calendar-feed");
  expect((await open(url)).status).toBe(404);
  expect((await maya.call("GET", "/calendar-feed")).body).toMatchObject({ url: null });
});

test("other requests get pauses while a feed of thousands of events is written", async () => {
  const { maya, open } = await shop();
  const { url } = (await maya.call<{ url: string }>("POST", "/calendar-feed")).body;
  maya.account.write((tx) => {
    const event = { title: "Visit", kind: "event", due_at: "2027-03-03T15:00:00.000Z" };
    for (let n = 0; n < 5_000; n++) insert(tx, "tasks", event);
  });
  let length = 0;
  const reading = open(url).then(({ text }) => {
    length = text.length;
  });
  let turns = 0;
  for (; length === 0; turns++) await setImmediate();
  await reading;
  expect(turns).toBeGreaterThan(40);
});
