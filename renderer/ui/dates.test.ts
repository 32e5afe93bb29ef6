import { expect, test } from "vitest";
import {
  formatDateText,
  formatRelativeTime,
  parseTimestamp,
  relativeTimeText,
  shortDay,
} from "./dates.ts";

test.each([
  ["2026-05-14T10:00:00Z", Date.UTC(2026, 4, 14, 10)],
  ["2026-05-14 10:00:00", Date.UTC(2026, 4, 14, 10)],
  ["1778752800", Date.UTC(2026, 4, 14, 10)],
  [1778752800000, Date.UTC(2026, 4, 14, 10)],
  ["soon", null],
  ["", null],
  [null, null],
])("the stored time %j is %j", (stored, time) => expect(parseTimestamp(stored)).toBe(time));

const now = new Date(2026, 4, 14, 15, 0).getTime();
test.each([
  [new Date(2026, 4, 14, 14, 59, 30), "Just now"],
  [new Date(2026, 4, 14, 14, 47, 30), "12 minutes ago"],
  [new Date(2026, 4, 14, 13, 1), "1 hour ago"],
  [new Date(2026, 4, 14, 0, 30), "14 hours ago"],
  [new Date(2026, 4, 13, 23, 0), "Yesterday"],
  [new Date(2026, 4, 12, 16, 0), "2 days ago"],
  [new Date(2026, 3, 30, 9, 0), "2 weeks ago"],
  [new Date(2026, 2, 4, 9, 0), "Mar 4"],
  [new Date(2025, 11, 31, 9, 0), "Dec 31, 2025"],
  [new Date(2026, 4, 14, 15, 5), "In 5 minutes"],
  [new Date(2026, 4, 15, 9, 0), "Tomorrow"],
])("%s reads as %s", (time, text) => {
  expect(formatRelativeTime(time.toISOString(), now)).toBe(text);
});

test("inside a sentence, a relative time begins with a small letter", () => {
  expect(shortDay("2025-02-09T12:00:00", now)).toBe("Feb 9, 2025");
  expect(relativeTimeText(new Date(2026, 4, 13).toISOString(), now)).toBe("yesterday");
  expect(formatDateText("no date")).toBe("");
  expect(formatDateText(new Date(2026, 4, 3, 9, 5).toISOString(), "MMM d, yyyy · h:mm a")).toBe(
    "May 3, 2026 · 9:05 AM",
  );
});
