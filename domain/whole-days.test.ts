import { expect, test } from "vitest";
import { convertWholeDays, postpone } from "./whole-days.ts";

const TORONTO = "America/Toronto";
const TOKYO = "Asia/Tokyo";

test.each([
  ["a day in summer", "2027-07-08T04:00:00.000Z", "2027-07-07T15:00:00.000Z"],
  ["a day in winter", "2027-01-08T05:00:00.000Z", "2027-01-07T15:00:00.000Z"],
  ["a time of day", "2027-07-08T18:30:00.000Z", "2027-07-08T18:30:00.000Z"],
  ["11 AM, when Tokyo's next day begins", "2027-07-08T15:00:00.000Z", "2027-07-08T15:00:00.001Z"],
  ["1 PM in Tokyo, Toronto's midnight", "2027-07-08T04:00:00.001Z", "2027-07-08T04:00:00.000Z"],
])("%s is converted to the other zone and back", (_, toronto, tokyo) => {
  expect(convertWholeDays({ due_at: toronto }, TORONTO, TOKYO).due_at).toBe(tokyo);
  expect(convertWholeDays({ due_at: tokyo }, TOKYO, TORONTO).due_at).toBe(toronto);
});

test.each([
  [
    "a day stays a day where the clocks change",
    "2027-11-05T04:00:00.000Z",
    "2027-11-12T05:00:00.000Z",
  ],
  ["a time of day moves by the hours", "2027-11-05T14:00:00.000Z", "2027-11-12T14:00:00.000Z"],
  ["what is late counts from now", "2027-10-05T14:00:00.000Z", "2027-11-08T16:00:00.000Z"],
  ["a day that is over counts from today", "2027-10-05T04:00:00.000Z", "2027-11-08T05:00:00.000Z"],
])("moved by a week, %s", (_, due, later) => {
  expect(postpone(due, 7 * 1440, Date.parse("2027-11-01T16:00:00Z"), TORONTO)).toBe(later);
});
