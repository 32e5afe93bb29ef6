import { expect, test } from "vitest";
import type { MeetingType } from "../../../domain/api/calendar.ts";
import { DAY_MS } from "../../../domain/durations.ts";
import { daysToBook, pickedStart } from "./plan.ts";

test.each([
  ["2027-03-14", "01:30", { start: "2027-03-14T06:30:00.000Z" }],
  ["2027-03-14", "03:00", { start: "2027-03-14T07:00:00.000Z" }],
  ["2027-03-14", "02:30", { problem: expect.stringMatching("clocks skip") }],
  ["2027-02-30", "09:00", { problem: expect.stringMatching("not valid") }],
  ["2027-02-01", "09:00", { problem: expect.stringMatching("passed") }],
])("the time picked on %s at %s", (date, time, picked) => {
  expect(pickedStart({ date, time }, Date.parse("2027-03-01T12:00Z"))).toEqual(picked);
});

test.each(["2027-03-13T23:30", "2027-11-07T00:30"])(
  "from %s on, each day is offered once",
  (now) => {
    const type = { availability: { timezone: "America/Toronto" } } as MeetingType;
    const days = daysToBook(type, new Date(now).getTime());
    const first = Date.parse(now.slice(0, 10));
    const expected = days.map((_, i) => new Date(first + i * DAY_MS).toISOString().slice(0, 10));
    expect(days).toEqual(expected);
  },
);
