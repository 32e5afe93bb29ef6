import { expect, test } from "vitest";
import { dueTimeIn } from "./whole-days.ts";

const TORONTO = "America/Toronto";
const TOKYO = "Asia/Tokyo";

test.each([
  ["a day in summer", "2027-07-08T04:00:00.000Z", "2027-07-07T15:00:00.000Z"],
  ["a day in winter", "2027-01-08T05:00:00.000Z", "2027-01-07T15:00:00.000Z"],
  ["a time of day", "2027-07-08T18:30:00.000Z", "2027-07-08T18:30:00.000Z"],
  ["11 AM, when Tokyo's next day begins", "2027-07-08T15:00:00.000Z", "2027-07-08T15:00:00.001Z"],
  ["1 PM in Tokyo, Toronto's midnight", "2027-07-08T04:00:00.001Z", "2027-07-08T04:00:00.000Z"],
])("%s is told by the other zone, and back", (_, toronto, tokyo) => {
  expect(dueTimeIn(toronto, TORONTO, TOKYO)).toBe(tokyo);
  expect(dueTimeIn(tokyo, TOKYO, TORONTO)).toBe(toronto);
});
