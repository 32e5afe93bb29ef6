import { expect, test } from "vitest";
import { dayCounts } from "./day-counts.ts";

const at = (text: string) => Temporal.ZonedDateTime.from(text);

test.each([
  [
    "23:30 in New York, the next day in UTC",
    "2026-12-31T04:30",
    "2026-12-31T09:00[America/New_York]",
    28,
  ],
  ["just after midnight", "2026-12-31T05:00", "2026-12-31T09:00[America/New_York]", 29],
  ["with a blank in the text", "2026-12-31 05:00", "2026-12-31T09:00[America/New_York]", 29],
  ["the first minute of the first day", "2026-12-01T15:00", "2026-12-31T09:00[Asia/Tokyo]", 0],
  ["the minute before", "2026-12-01T14:59", "2026-12-31T09:00[Asia/Tokyo]", undefined],
  ["tomorrow", "2026-12-31T15:00", "2026-12-31T09:00[Asia/Tokyo]", undefined],
  ["the day the clocks changed", "2026-10-25T22:59", "2026-11-01T09:00[Europe/Madrid]", 22],
  ["no time", "2026-12-30Tnoon", "2026-12-31T09:00[Asia/Tokyo]", undefined],
])("%s", (_, m, now, day) => {
  const { series_30d, delta_7d } = dayCounts([{ m, n: 3 }], at(now));
  expect(series_30d).toHaveLength(30);
  expect(series_30d.indexOf(3)).toBe(day ?? -1);
  expect(delta_7d).toBe(day !== undefined && day >= 23 ? 3 : 0);
});
