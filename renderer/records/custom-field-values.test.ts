import { expect, test, vi } from "vitest";
import {
  compareSortValues,
  customFieldInput,
  customFieldSortValue,
  customFieldValueIn,
  readCustomFieldValue,
} from "./custom-field-values.ts";

test("custom fields sort numbers by value, then texts, and empty values always last", () => {
  const rows = ["abc", "", "10", "Abd", "9"].map((size) => ({ custom_field_values: { size } }));
  const sorted = (direction: "asc" | "desc") =>
    rows
      .map((row) => customFieldSortValue(row, "size"))
      .sort((a, b) => compareSortValues(a, b, direction));
  expect(sorted("asc")).toEqual([9, 10, "abc", "abd", null]);
  expect(sorted("desc")).toEqual(["abd", "abc", 10, 9, null]);
});

test("a field key never reads inherited properties of objects", () => {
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

test("with decimal commas, 10.000 in a number field is ten thousand", () => {
  vi.spyOn(Intl.NumberFormat.prototype, "formatToParts").mockReturnValue([
    { type: "decimal", value: "," },
  ]);
  expect(customFieldValueIn("10.000", "number")).toBe("10000");
  const shown = customFieldInput("12.125", "number");
  expect([shown, customFieldValueIn(shown, "number")]).toEqual(["12.1250", "12.125"]);
});
