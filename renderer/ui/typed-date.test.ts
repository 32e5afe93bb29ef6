import { format } from "date-fns";
import { expect, test } from "vitest";
import { readTypedDate } from "./typed-date.ts";

test.each([
  ["2026-05-14", "2026-05-14"],
  ["May 14, 2026", "2026-05-14"],
  ["May 22, 2026 · 9:00 AM", "2026-05-22 09:00"],
  ["14 sept 2:30 p.m.", "2026-09-14 14:30"],
  ["5/3", "2026-05-03"],
  ["5.3.", "2026-03-05"],
  ["28.1.2027 9:30", "2027-01-28 09:30"],
  ["28/1/2027", "2027-01-28"],
  ["Jan 11", "2027-01-11"],
  ["5/3/85 17:05", "1985-05-03 17:05"],
  ["28/6 14h30", "2026-06-28 14:30"],
  ["28/6 8 h", "2026-06-28 08:00"],
  ["12/24/27 12am", "2027-12-24 00:00"],
  ["February 29", null],
  ["6/31/2026", null],
  ["2026-05", null],
  ["May", null],
  ["ju 4", null],
  ["5/3 25:00", null],
  ["soon", null],
  ["", null],
])("%s is read as %s", (text, expected) => {
  const read = readTypedDate(text, new Date(2026, 4, 14));
  const shown = read && [format(read.day, "yyyy-MM-dd"), read.time].filter(Boolean).join(" ");
  expect(shown).toBe(expected);
});
