import { expect, test } from "vitest";
import {
  compareSortValues,
  customFieldSortValue,
  customFieldValueIn,
  readCustomFieldValue,
} from "./own-fields.ts";

test("own fields sort numbers by value, then texts, and blanks last either way", () => {
  const rows = ["abc", "", "10", "Abd", "9"].map((size) => ({ custom_field_values: { size } }));
  const sorted = (direction: "asc" | "desc") =>
    rows
      .map((row) => customFieldSortValue(row, "size"))
      .sort((a, b) => compareSortValues(a, b, direction));
  expect(sorted("asc")).toEqual([9, 10, "abc", "abd", null]);
  expect(sorted("desc")).toEqual(["abd", "abc", 10, 9, null]);
});

test("a field key never reads what every object inherits", () => {
  expect(readCustomFieldValue({ custom_field_values: "{}" }, "constructor")).toBeNull();
  expect(readCustomFieldValue({ custom_field_values: "broken" }, "size")).toBeNull();
});

test.each([
  ["12,50", "12.5"],
  [" ", ""],
  ["1200-1500", null],
])("%j in a field for numbers is %j", (typed, stored) => {
  expect(customFieldValueIn(typed, "number")).toBe(stored);
});
