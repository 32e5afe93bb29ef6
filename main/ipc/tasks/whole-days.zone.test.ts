import { addDays, startOfDay } from "date-fns";
import { expect, test } from "vitest";
import { HOUR_MS } from "../../../domain/durations.ts";
import { rememberLocation, withWholeDays } from "../../../renderer/api/whole-days.ts";
import { isWholeDay } from "../../../renderer/ui/dates.ts";
import { testDesktop } from "../testing.ts";
import { registerTasksHandlers } from "./index.ts";

const today = startOfDay(new Date());
const day = (distance: number) => addDays(today, distance).toISOString();
/** Returns the first and the last moment of a day. */
const dayOf = (distance: number) => ({
  from: day(distance),
  to: new Date(Date.parse(day(distance + 1)) - 1).toISOString(),
});

/** Returns the tasks of an account in another time zone. The computer is in Toronto. */
async function accountIn(timezone: string) {
  const { api, client } = await testDesktop(registerTasksHandlers);
  const moveTo = async (zone: string) => {
    await client.call("PATCH", "/me", { timezone: zone });
    rememberLocation({ timezone: zone });
  };
  await moveTo(timezone);
  return { tasks: withWholeDays(api.tasks), stored: api.tasks, moveTo };
}

const midnightIn = (zone: string, distance: number) =>
  new Date(
    Temporal.PlainDate.from(
      Temporal.Instant.from(day(distance)).toZonedDateTimeISO("America/Toronto").toPlainDate(),
    ).toZonedDateTime(zone).epochMilliseconds,
  ).toISOString();

const titles = (tasks: { title: string }[]) => tasks.map(({ title }) => title);

test.each(["Asia/Tokyo", "Pacific/Honolulu", "America/Toronto"])(
  "a day without a time is the same day on this computer and in an account in %s",
  async (zone) => {
    const { tasks, stored, moveTo } = await accountIn(zone);
    const fair = await tasks.create({ kind: "event", title: "Trade fair", due_at: day(0) });
    expect(fair.due_at).toBe(day(0));
    expect((await stored.get(fair.id))?.due_at).toBe(midnightIn(zone, 0));
    expect(titles(await tasks.list(dayOf(0)))).toEqual(["Trade fair"]);
    expect(await tasks.list(dayOf(-1))).toEqual([]);
    expect(await tasks.list(dayOf(1))).toEqual([]);
    expect(titles(await tasks.list({ open: true }))).toEqual(["Trade fair"]);
    expect(titles(await tasks.list({ openDueBefore: day(1) }))).toEqual(["Trade fair"]);
    expect(await tasks.counts()).toMatchObject({ all: 1, open: 1 });

    // With an end, the event has a time of day. Without it, it is a whole day again.
    const end_at = new Date(today.getTime() + HOUR_MS).toISOString();
    expect(await tasks.update(fair.id, { end_at, before: {} })).toMatchObject({
      due_at: day(0),
      end_at,
    });
    expect((await stored.get(fair.id))?.due_at).toBe(day(0));
    await tasks.update(fair.id, { end_at: null, before: {} });
    expect((await stored.get(fair.id))?.due_at).toBe(midnightIn(zone, 0));
    await tasks.update(fair.id, { title: "Fair", before: {} });
    expect(await tasks.update(fair.id, { due_at: day(3), before: {} })).toMatchObject({
      due_at: day(3),
    });

    // An event of several days includes the last one.
    const span = { due_at: day(5), end_at: day(8) };
    const { id } = await tasks.create({ kind: "event", title: "Holidays", ...span });
    expect((await stored.get(id))?.end_at).toBe(midnightIn(zone, 8));
    expect(titles(await tasks.list(dayOf(7)))).toEqual(["Holidays"]);
    expect(await tasks.list(dayOf(8))).toEqual([]);
    expect(await tasks.update(id, { due_at: day(6), before: {} })).toMatchObject({
      due_at: day(6),
      end_at: day(9),
    });

    // The days stay the same after the account's time zone has changed.
    await moveTo("Europe/Berlin");
    expect(await tasks.get(fair.id)).toMatchObject({ title: "Fair", due_at: day(3) });
  },
);

test("a time of day isn't taken for a whole day if it is midnight in the other time zone", async () => {
  const { tasks, stored } = await accountIn("Asia/Tokyo");
  const call = await tasks.create({ title: "Call", due_at: midnightIn("Asia/Tokyo", 1) });
  expect(call.due_at).toBe(midnightIn("Asia/Tokyo", 1));
  expect(isWholeDay(call.due_at ?? "")).toBe(false);

  const { id } = await stored.create({ title: "Lunch in Tokyo", due_at: day(2) });
  const lunch = await tasks.get(id);
  expect(isWholeDay(lunch?.due_at ?? "")).toBe(false);
  await tasks.update(id, { kind: "task", due_at: lunch?.due_at, before: {} });
  expect((await stored.get(id))?.due_at).toBe(day(2));
});

test.each(["Asia/Tokyo", "Pacific/Honolulu"])(
  "a task that repeats on whole days keeps its days in an account in %s",
  async (zone) => {
    const { tasks, moveTo } = await accountIn(zone);
    const { id } = await tasks.create({ title: "Rent", due_at: day(0), recurrence: "weekly" });
    const window = { from: day(1), to: day(15) };
    const dates = await tasks.projectOccurrences(window);
    expect(dates.map(({ due_at }) => due_at)).toEqual([day(7), day(14)]);
    const next = await tasks.materializeOccurrence(id, day(7));
    expect(next).toMatchObject({ due_at: day(7), recurrence_root: id });

    await moveTo("Europe/Berlin");
    expect((await tasks.projectOccurrences(window)).map(({ due_at }) => due_at)).toEqual([day(14)]);
    expect(await tasks.get(next.id)).toMatchObject({ due_at: day(7) });
  },
);

test.each([false, true])(
  "a series uses the days of this computer, not those of the account (series added later: %s)",
  async (isLater) => {
    const { tasks } = await accountIn("Asia/Tokyo");
    // This is Saturday morning in Tokyo.
    const friday = { title: "Call", kind: "event", due_at: "2027-02-26T23:00:00.000Z" } as const;
    const recurrence = "weekdays";
    const { id } = await tasks.create({ ...friday, ...(!isLater && { recurrence }) });
    if (isLater) await tasks.update(id, { recurrence, before: {} });
    const week = { from: "2027-02-27T05:00:00.000Z", to: "2027-03-06T04:59:00.000Z" };
    const days = (await tasks.projectOccurrences(week)).map(({ due_at }) => due_at);
    expect(days).toEqual([1, 2, 3, 4, 5].map((day) => `2027-03-0${day}T23:00:00.000Z`));
  },
);

test("a time zone is sent only with a series that needs it, because older services refuse it", async () => {
  const { stored } = await accountIn("Europe/Berlin");
  const sent: object[] = [];
  const tasks = withWholeDays({
    ...stored,
    create(fields) {
      sent.push(fields);
      return stored.create(fields);
    },
  });
  // 17:00 in Berlin, and 2:00 on the next day.
  const [noon, evening] = ["2027-03-02T16:00:00.000Z", "2027-03-03T01:00:00.000Z"];
  const call = { title: "Call", kind: "event", recurrence: "weekly" } as const;
  for (const due_at of [noon, evening, day(1)]) await tasks.create({ ...call, due_at });
  expect(sent.map((fields) => Object.hasOwn(fields, "timezone"))).toEqual([false, true, false]);
});

test("a task that is due today isn't overdue before tomorrow", async () => {
  const { tasks } = await accountIn("Asia/Tokyo");
  for (const distance of [-1, 0, 1]) await tasks.create({ title: "Bill", due_at: day(distance) });
  expect(await tasks.overdueCount()).toBe(1);
});
