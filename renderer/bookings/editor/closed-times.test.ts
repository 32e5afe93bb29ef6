import { expect, test } from "vitest";
import type { DateOverride } from "../../../domain/api/calendar.ts";
import type { ShownTask } from "../../records/projected-task.ts";
import { bookedWhileClosed } from "./closed-times.ts";

const opening = (overrides: DateOverride[], days = [1, 2, 3, 4, 5]) => ({
  name: "Site visit",
  availability: { days, start: "09:00", end: "17:00", timezone: "America/Toronto", overrides },
});
const meeting = (guest: string, start: string, more = {}) =>
  ({
    title: `Call — with ${guest}`,
    kind: "meeting",
    due_at: `2027-03-${start}:00Z`,
    ...more,
  }) as ShownTask;
const tasks = [
  meeting("Ada", "04T15:00"),
  meeting("Ben", "04T19:00"),
  meeting("Cleo", "05T15:00", { title: "Site visit — with Cleo" }),
  meeting("Dan", "05T15:00"),
  meeting("Nobody", "04T15:00", { title: "Long talk", contact_name: null }),
  meeting("Eve", "04T15:00", { title: "Call Eve", kind: "task", contact_name: "Eve" }),
];
const dayOff = { date: "2027-03-04" };

test.each([
  ["a day off", opening([dayOff]), ["Ada", "Ben"]],
  ["shorter hours on one day", opening([{ ...dayOff, start: "09:00", end: "12:00" }]), ["Ben"]],
  ["no more Fridays", opening([], [1, 2, 3, 4]), ["Cleo"]],
  ["a day off elsewhere", opening([{ date: "2027-03-03" }]), []],
])("%s names those who are still booked then", (_, after, names) => {
  const found = bookedWhileClosed(tasks, opening([]), after);
  expect(found.map(({ title }) => title.split(" with ")[1])).toEqual(names);
});

test("a guest of a bar who comes after midnight belongs to the evening before", () => {
  const bar = (overrides: DateOverride[]) => {
    const { name, availability } = opening(overrides, [0, 1, 2, 3, 4, 5, 6]);
    return { name, availability: { ...availability, start: "18:00", end: "02:00" } };
  };
  // In Toronto, it is half past midnight on the 5th.
  const late = [meeting("Mo", "05T05:30")];
  expect(bookedWhileClosed(late, bar([]), bar([dayOff]))).toEqual(late);
  expect(bookedWhileClosed(late, bar([]), bar([{ date: "2027-03-05" }]))).toEqual([]);
});
