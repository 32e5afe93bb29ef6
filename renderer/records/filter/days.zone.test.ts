import { expect, test } from "vitest";
import { conditionMatches } from "./match.ts";
import { type FilterOperator, filterFieldsFor } from "./model.ts";

test.each<[stored: string | null, operator: FilterOperator, day: string, matches: boolean]>([
  // 9:30 pm on May 1 in Toronto.
  ["2024-05-02T01:30:00.000Z", "eq", "2024-05-01", true],
  ["2024-05-02T01:30:00.000Z", "eq", "2024-05-02", false],
  ["2024-05-02T01:30:00.000Z", "before", "2024-05-02", true],
  ["2024-05-01 10:00:00", "after", "2024-05-01", true],
  ["2024-05-01 03:59:59", "after", "2024-05-01", false],
  ["2024-05-01", "eq", "2024-05-01", true],
  ["2024-05-01", "before", "2024-05-01", false],
  [null, "before", "2024-05-01", false],
])("in Toronto, %s %s %s is %s", (created_at, operator, value, matches) => {
  const field = filterFieldsFor("contact", []).find(({ key }) => key === "created_at");
  if (!field) throw new Error("There is no such field.");
  const condition = { id: "c", fieldKey: field.key, operator, value };
  expect(conditionMatches({ created_at }, condition, field)).toBe(matches);
});
