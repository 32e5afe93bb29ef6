import { expect, test } from "vitest";
import { dateKeyInZone, isZone, zonedTimeToInstant, zoneInWords } from "./zones.ts";

const toronto = "America/Toronto";

test.each([
  ["2026-03-07", "09:00", toronto, "2026-03-07T14:00:00.000Z"],
  ["2026-03-08", "09:00", toronto, "2026-03-08T13:00:00.000Z"],
  ["2026-11-01", "09:00", toronto, "2026-11-01T14:00:00.000Z"],
  ["2026-03-08", "02:30", toronto, "2026-03-08T07:30:00.000Z"],
  ["2026-11-01", "01:30", toronto, "2026-11-01T05:30:00.000Z"],
  ["2026-03-29", "00:00", "Europe/Berlin", "2026-03-28T23:00:00.000Z"],
])("%s %s in %s is %s", (date, time, zone, instant) => {
  expect(new Date(zonedTimeToInstant(date, time, zone)).toISOString()).toBe(instant);
});

test("a date or time that doesn't exist is no instant", () => {
  expect(zonedTimeToInstant("2026-02-30", "09:00", toronto)).toBeNaN();
  expect(zonedTimeToInstant("2026-02-20", "25:00", toronto)).toBeNaN();
});

test("an instant has its own date in each zone", () => {
  const instant = Date.parse("2026-07-01T02:00:00Z");
  expect(dateKeyInZone(instant, toronto)).toBe("2026-06-30");
  expect(dateKeyInZone(instant, "Asia/Kathmandu")).toBe("2026-07-01");
});

test("a time with its zone is no zone", () => {
  expect(isZone("Europe/Paris")).toBe(true);
  expect(isZone("2027-03-02T10:00:00+14:00")).toBe(false);
});

test.each([
  ["America/Los_Angeles", "Pacific Time"],
  ["US/Pacific", "Pacific Time"],
  ["America/Toronto", "Eastern Time"],
  ["America/Mexico_City", "Mexico City time"],
  ["Europe/Berlin", "Berlin time"],
  ["Etc/UTC", "UTC"],
])("customers read %s as %s", (zone, words) => {
  expect(zoneInWords(zone, Date.parse("2027-03-01T18:00:00Z"))).toBe(words);
});
