import { expect, test } from "vitest";
import type { ShownTask } from "../records/projected-task.ts";
import { groupTasksByDay, isAllDayTask, timeSpan } from "../tasks/index.ts";
import { layoutTimedEvents } from "./layout.ts";
import { rescheduledTimes, resizedTimes } from "./slots.ts";

const utc = (local?: string) => (local ? new Date(local).toISOString() : null);
const entry = (start: string, end?: string) =>
  ({ id: start, due_at: utc(start), end_at: utc(end) }) as ShownTask;
const local = (time: string | null) => time && new Date(time).toLocaleString("sv");

const day = "2027-03-09";
const at = (start: string, end?: string) => entry(`${day}T${start}`, end && `${day}T${end}`);

test.each<[string, ShownTask[], [top: number, height: number, left: number, width: number][]]>([
  [
    "two entries that overlap share the width",
    [at("09:00", "10:00"), at("09:30", "10:30")],
    [
      [9, 1, 0, 50],
      [9.5, 1, 50, 50],
    ],
  ],
  [
    "an entry that begins when another ends uses the same column",
    [at("09:00", "10:00"), at("10:00", "11:00")],
    [
      [9, 1, 0, 100],
      [10, 1, 0, 100],
    ],
  ],
  [
    "if three entries overlap, all entries of the day are in three columns",
    [at("14:00", "15:00"), at("09:00", "12:00"), at("10:00", "11:00"), at("10:30", "10:40")],
    [
      [9, 3, 0, 33],
      [10, 1, 33, 33],
      [10.5, 0.5, 67, 33],
      [14, 1, 0, 33],
    ],
  ],
  [
    "an entry over midnight continues below, and one without an end takes 45 minutes",
    [entry(`${day}T23:30`, "2027-03-10T01:30"), at("08:00")],
    [
      [8, 0.75, 0, 100],
      [23.5, 2, 0, 100],
    ],
  ],
  [
    "a job of three days ends at midnight",
    [entry(`${day}T09:00`, "2027-03-11T17:00")],
    [[9, 15, 0, 100]],
  ],
  [
    "in the night in which an hour is skipped, the height follows the clock",
    [entry("2027-03-14T01:00", "2027-03-14T04:00")],
    [[1, 3, 0, 100]],
  ],
])("%s", (_, tasks, places) => {
  const laidOut = layoutTimedEvents(tasks, 100).map(({ top, height, leftPct, widthPct }) => [
    top / 100,
    (height + 2) / 100,
    Math.round(leftPct),
    Math.round(widthPct),
  ]);
  expect(laidOut).toEqual(places);
});

test("in a week of forty entries, each is shown once and on its own day, even if the clocks change", () => {
  // Six days from Thursday on, with six entries each. One of them has no time. Four more entries end just before
  // midnight.
  const days = Array.from({ length: 6 }, (_, n) => `2027-03-${11 + n}`);
  const tasks = days.flatMap((day) => [
    entry(`${day}T00:00`),
    ...["07:30", "09:00", "12:15", "16:00", "23:45"].map((time) => entry(`${day}T${time}`)),
  ]);
  tasks.push(...days.slice(0, 4).map((day) => entry(`${day}T22:00`, `${day}T23:59`)));
  const byDay = groupTasksByDay(tasks.reverse());
  expect([...byDay.keys()].sort()).toEqual(days);
  const drawn = [...byDay].flatMap(([day, own]) => {
    const timed = own.filter((task) => !isAllDayTask(task));
    expect(own.length - timed.length).toBe(1);
    return layoutTimedEvents(timed, 56).map(({ task }) => [day, task.id.slice(0, 10)]);
  });
  expect(drawn).toHaveLength(34);
  expect(drawn.filter(([day, own]) => day !== own)).toEqual([]);
});

test.each([
  ["to an hour, with its minutes", "2027-03-09T14:15", "15:00", "2027-03-11|10", "10:15", "11:00"],
  ["to a day, with its time", "2027-03-09T14:15", "15:00", "2027-03-11", "14:15", "15:00"],
  ["past the change of the clock", "2027-03-12T09:00", "10:30", "2027-03-15", "09:00", "10:30"],
  ["into the short day", "2027-03-12T01:30", "04:30", "2027-03-14", "01:30", "04:30"],
])("dragged %s", (_, start, end, place, newStart, newEnd) => {
  const task = entry(start, `${start.slice(0, 10)}T${end}`);
  const times = rescheduledTimes(task, place);
  const on = place.slice(0, 10);
  expect([times?.due_at, times?.end_at].map((time) => local(time ?? null))).toEqual([
    `${on} ${newStart}:00`,
    `${on} ${newEnd}:00`,
  ]);
});

test("an entry dropped on its own slot doesn't change, and on the all-day row it loses its time", () => {
  const task = entry("2027-03-09T14:15", "2027-03-09T15:00");
  expect(rescheduledTimes(task, "2027-03-09")).toBeNull();
  expect(rescheduledTimes(task, "2027-03-09|14")).toBeNull();
  const alone = { due_at: utc("2027-03-09T00:00"), end_at: null };
  expect(rescheduledTimes(task, "2027-03-09|allday")).toEqual(alone);
  expect(rescheduledTimes(alone, "2027-03-09|allday")).toBeNull();
});

test("an entry of whole days is shown on each of them, and keeps its length when it is dragged from any", () => {
  // The clocks change on the 14th.
  const fair = entry("2027-03-12T00:00", "2027-03-15T00:00");
  const period = { from: new Date("2027-03-13T00:00"), to: new Date("2027-03-20T23:59") };
  const byDay = groupTasksByDay([entry("2027-03-14T09:00"), fair], period);
  expect([...byDay].map(([day, own]) => [day.slice(8), own.indexOf(fair)]).sort()).toEqual([
    ["12", 0],
    ["13", 0],
    ["14", 0],
  ]);
  expect(timeSpan(fair)).toBe("Mar 12 – Mar 14");
  const moved = { due_at: utc("2027-03-13T00:00"), end_at: utc("2027-03-16T00:00") };
  expect(rescheduledTimes(fair, "2027-03-14|allday", "2027-03-13")).toEqual(moved);
  expect(rescheduledTimes(fair, "2027-03-13", "2027-03-13")).toBeNull();
  expect(timeSpan(entry("2027-03-12T00:00", "2027-03-12T00:00"))).toBe("All day");
});

test("the end moves in steps of 15 minutes, and never before the start", () => {
  const task = entry("2027-11-07T00:30", "2027-11-07T03:00");
  expect(local(resizedTimes(task, 40)?.end_at ?? null)).toBe("2027-11-07 03:45:00");
  expect(local(resizedTimes(task, -500)?.end_at ?? null)).toBe("2027-11-07 00:45:00");
  expect(resizedTimes(task, 5)).toBeNull();
  expect(resizedTimes(entry("2027-11-07T00:30"), 30)).toBeNull();
});

test.each([
  [at("22:00", "23:00"), "10:00 PM – 11:00 PM"],
  [entry(`${day}T22:00`, "2027-03-10T06:00"), "10:00 PM – 6:00 AM"],
  [entry(`${day}T09:00`, "2027-03-11T17:00"), "9:00 AM – Mar 11, 5:00 PM"],
])("the end is shown with its date if it is a day or more away", (task, text) => {
  expect(timeSpan(task).replace(/\s/g, " ")).toBe(text);
});
