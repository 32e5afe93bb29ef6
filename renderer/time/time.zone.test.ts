import { expect, test } from "vitest";
import type { TimeEntry } from "../../domain/api/time.ts";
import { newTimeValues, timesOf, timeValuesOf, workOf } from "./dialog/values.ts";
import { dayLabel } from "./list.tsx";
import { type TimePeriod, timePeriodRange } from "./periods.ts";

const local = (time: string) => new Date(time).toISOString();

const entry = {
  id: "e",
  started_at: local("2027-03-01T09:10:20"),
  duration_sec: 5399,
  running: false,
  description: "Stairs",
  contact_id: "ada",
  contact_name: "Ada",
  billable: true,
  rate: "85.00",
  invoice_id: null,
} as TimeEntry;

test("only what was changed about the time is sent, so that nothing is rounded", () => {
  const before = timeValuesOf(entry);
  expect(before).toMatchObject({ date: "2027-03-01", startedAt: "09:10", length: "1:30" });
  expect(timesOf({ ...before, description: "Deck" }, before)).toEqual({});
  expect(timesOf({ ...before, length: " 2h " }, before)).toEqual({ duration: "2h" });
  expect(timesOf({ ...before, date: "2027-02-28" }, before)).toEqual({
    started_at: local("2027-02-28T09:10"),
  });
});

test("an earlier day without a start begins at nine, and the service sets the start of today's entries", () => {
  const now = new Date("2027-03-02T15:00");
  const today = { ...newTimeValues([], now), length: "45m" };
  expect(timesOf(today, null, now)).toEqual({ duration: "45m" });
  const earlier = timesOf({ ...today, date: "2027-03-01" }, null, now);
  expect(earlier.started_at).toBe(local("2027-03-01T09:00"));
});

test("an empty rate means none for an existing entry, and is left out for a new one", () => {
  const blank = { ...timeValuesOf(entry), rate: " " };
  expect(workOf(blank, entry)).toMatchObject({ contact_id: "ada", company_id: null, rate: null });
  expect(workOf(blank)).not.toHaveProperty("rate");
  // Fields that only a colleague has changed are not sent.
  expect(workOf(blank, entry, { billable: true })).toEqual({ billable: true });
  const billed: TimeEntry = { ...entry, invoice_id: "i", invoice_status: "draft" };
  expect(workOf(timeValuesOf(billed), billed)).not.toHaveProperty("rate");
  expect(workOf(blank, { ...billed, invoice_status: "void" })).toHaveProperty("rate", null);
});

test.each<[TimePeriod, string, string, string]>([
  ["week", "2027-03-14T20:00", "2027-03-08T00:00", "2027-03-15T00:00"],
  ["week", "2027-03-15T00:00", "2027-03-15T00:00", "2027-03-22T00:00"],
  ["last-week", "2027-03-15T09:00", "2027-03-08T00:00", "2027-03-15T00:00"],
  ["month", "2027-12-31T23:00", "2027-12-01T00:00", "2028-01-01T00:00"],
  ["last-month", "2027-01-31T09:00", "2026-12-01T00:00", "2027-01-01T00:00"],
])("%s at %s runs from %s to %s", (period, now, start, end) => {
  expect(timePeriodRange(period, new Date(now))).toEqual({
    start: new Date(start),
    end: new Date(end),
  });
});

test("the label of a day follows the local date", () => {
  const now = new Date("2027-01-02T00:30");
  const labels = ["2027-01-02T00:01", "2027-01-01T23:30", "2026-12-31T12:00"];
  expect(labels.map((time) => dayLabel(local(time), now))).toEqual([
    "Today",
    "Yesterday",
    "Thu, Dec 31, 2026",
  ]);
});
