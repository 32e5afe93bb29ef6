import { describe, expect, test } from "vitest";
import { datesOf, isCustomRule, presetRule, type RepeatPreset } from "./recurrence.ts";
import { cpuTimeOf } from "./testing.ts";

const day = (date: string) => Temporal.PlainDate.from(date);
const take = (count: number, rule: string, start: string, from = start) =>
  datesOf(rule, day(start), day(from)).take(count).map(String).toArray();

test.each<[RepeatPreset, string, string[]]>([
  ["daily", "2026-02-27", ["2026-02-27", "2026-02-28", "2026-03-01"]],
  ["weekdays", "2026-01-02", ["2026-01-02", "2026-01-05", "2026-01-06"]],
  ["weekdays", "2026-01-03", ["2026-01-05", "2026-01-06", "2026-01-07"]],
  ["weekly", "2026-12-28", ["2026-12-28", "2027-01-04", "2027-01-11"]],
  ["monthly", "2026-12-15", ["2026-12-15", "2027-01-15", "2027-02-15"]],
  ["monthly", "2026-01-31", ["2026-01-31", "2026-02-28", "2026-03-31", "2026-04-30"]],
  ["monthly", "2027-12-30", ["2027-12-30", "2028-01-30", "2028-02-29", "2028-03-30"]],
  ["yearly", "2026-12-31", ["2026-12-31", "2027-12-31"]],
  ["yearly", "2024-02-29", ["2024-02-29", "2025-02-28", "2026-02-28", "2027-02-28", "2028-02-29"]],
])("%s from %s", (preset, start, dates) => {
  const rule = presetRule(preset, day(start));
  expect(take(dates.length, rule, start)).toEqual(dates);
  expect(isCustomRule(rule)).toBe(false);
});

test.each([
  ["FREQ=WEEKLY;INTERVAL=2;BYDAY=WE,MO", ["2026-01-07", "2026-01-19", "2026-01-21", "2026-02-02"]],
  ["RRULE:FREQ=MONTHLY;BYDAY=-1FR", ["2026-01-30", "2026-02-27", "2026-03-27"]],
  ["FREQ=MONTHLY;INTERVAL=3;BYDAY=2TU", ["2026-01-13", "2026-04-14"]],
  ["FREQ=MONTHLY;BYMONTHDAY=-1,1", ["2026-01-31", "2026-02-01", "2026-02-28"]],
  ["FREQ=DAILY;INTERVAL=10", ["2026-01-07", "2026-01-17", "2026-01-27", "2026-02-06"]],
  ["FREQ=MONTHLY;BYMONTH=2;BYMONTHDAY=30", []],
  ["FREQ=HOURLY", []],
])("%s", (rule, dates) => {
  expect(take(dates.length || 1, rule, "2026-01-07")).toEqual(dates);
  expect(isCustomRule(rule)).toBe(rule !== "FREQ=HOURLY");
});

describe("a period long after the start", () => {
  const rules = [
    "FREQ=DAILY;INTERVAL=3",
    "FREQ=WEEKLY;BYDAY=MO,TU,WE,TH,FR",
    "FREQ=WEEKLY;INTERVAL=3;WKST=SU;BYDAY=SU,SA",
    presetRule("monthly", day("2019-08-31")),
    "FREQ=MONTHLY;INTERVAL=5",
    presetRule("yearly", day("2020-02-29")),
  ];
  test.each(rules)("has the same dates as counting from the start: %s", (rule) => {
    const start = rule.includes("YEARLY") ? "2020-02-29" : "2019-08-31";
    const all = datesOf(rule, day(start)).take(3_000).map(String).toArray();
    for (let i = 0; i < 400; i++) {
      const from = day(start)
        .add({ days: i * 7 - 3 })
        .toString();
      const expected = all.filter((date) => date >= from).slice(0, 3);
      expect(take(expected.length, rule, start, from)).toEqual(expected);
    }
  });

  test("is calculated just as fast for a series of centuries", async () => {
    const takeAll = () => rules.map((rule) => take(1, rule, "1600-03-01", "2026-01-01"));
    expect(await cpuTimeOf(takeAll)).toBeLessThan(50);
  });
});
