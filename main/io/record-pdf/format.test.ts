import { expect, test } from "vitest";
import { pdfFileSlug } from "./export.ts";
import { activityLabel, formatPdfDate, formatPdfMoney, formatPdfPhone, html } from "./format.ts";

const local = (time: string) =>
  new Date(time).toLocaleString(undefined, { month: "short", day: "numeric", year: "numeric" });

test.each([
  [null, "—"],
  ["2027-03-14", local("2027-03-14T12:00")],
  ["2027-03-14 23:30:00", local("2027-03-14T23:30:00Z")],
  ["2027-03-14T23:30", local("2027-03-14T23:30")],
  ["2027-03-14 23:30+02:00", local("2027-03-14T21:30Z")],
  ["soon", "soon"],
])("the date %j is printed as %j", (value, expected) => {
  expect(formatPdfDate(value)).toBe(expected);
});

test.each([
  [formatPdfPhone("+1 415-555-0100"), "+1 (415) 555-0100"],
  [formatPdfPhone("415.555.0100"), "(415) 555-0100"],
  [formatPdfPhone("555-0100"), "555-0100"],
  [formatPdfPhone("+4930123456"), "+49 30 123456"],
  [formatPdfMoney(-50, "EUR"), "-€0.50"],
  [formatPdfMoney(123, "ZZ"), "ZZ 1.23"],
  [activityLabel("stage_moved"), "Stage moved"],
  [activityLabel(""), "Activity"],
  [pdfFileSlug("Café & Söhne!"), "caf-s-hne"],
  [pdfFileSlug("¿?"), "untitled"],
  [html`${"<"}${[html`<i>`, null, false, 0]}`.html, "&lt;<i>0"],
])("%j is %j", (actual, expected) => {
  expect(actual).toBe(expected);
});
