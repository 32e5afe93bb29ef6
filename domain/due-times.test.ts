import { expect, test } from "vitest";
import { nextOpenTime, nextTime, timesAfter } from "./due-times.ts";

const zone = "America/Toronto";
const at = (time: string) =>
  Temporal.PlainDateTime.from(time).toZonedDateTime(zone).epochMilliseconds;
const format = (time = Number.NaN) =>
  Temporal.Instant.fromEpochMilliseconds(time).toZonedDateTimeISO(zone).toString().slice(0, 22);

test("half past two comes once on each day of the year, also when the clocks change", () => {
  const year = [...timesAfter({ zone, time: "02:30" }, at("2027-01-01T00:00")).take(365)];
  const days = new Set(year.map((time) => format(time).slice(0, 10)));
  expect(days.size).toBe(365);
  expect(format(year[72])).toBe("2027-03-14T03:30:00-04");
  expect(format(year[310])).toBe("2027-11-07T02:30:00-05");
});

test("after a long sleep, the next time comes once, and the missed ones can be listed", () => {
  const weekly = { zone, time: "09:00", rule: "FREQ=WEEKLY;BYDAY=MO", start: "2027-01-04" };
  expect(format(nextTime(weekly, at("2027-03-03T10:00")))).toBe("2027-03-08T09:00:00-05");
  const missed = timesAfter(weekly, at("2027-02-22T09:00")).take(2).map(format).toArray();
  expect(missed).toEqual(["2027-03-01T09:00:00-05", "2027-03-08T09:00:00-05"]);
});

test.each([
  ["within the hours", "2027-03-08T10:20", "2027-03-08T10:20:00-05"],
  ["before them", "2027-03-08T07:00", "2027-03-08T09:00:00-05"],
  ["after them", "2027-03-08T17:00", "2027-03-09T09:00:00-05"],
  ["over a weekend with another clock", "2027-03-12T18:00", "2027-03-15T09:00:00-04"],
])("messages wait for their hours: %s", (_, from, expected) => {
  const window = { days: [1, 2, 3, 4, 5], start_hour: 9, end_hour: 17 };
  expect(format(nextOpenTime(window, at(from), zone))).toBe(expected);
});

test("a window can last until midnight, and one that never opens delays nothing", () => {
  const late = { days: [1], start_hour: 20, end_hour: 24 };
  expect(format(nextOpenTime(late, at("2027-03-08T23:59"), zone))).toBe("2027-03-08T23:59:00-05");
  const never = { days: [1], start_hour: 9, end_hour: 9 };
  expect(nextOpenTime(never, 5, zone)).toBe(5);
});
