import { expect, test } from "vitest";
import { refreshFirstPage } from "./more.tsx";

test.each([
  ["a new first row keeps the further pages", "n a b", "a b c d e", true, "n a b c d e"],
  ["a row that has moved up is shown once", "d a b", "a b c d e", true, "d a b c e"],
  ["the last row was deleted elsewhere", "a b", "a b c", false, "a b"],
  ["all rows have changed", "x y", "a b c", true, "x y"],
])("%s", (_, first, shown, hasMore, all) => {
  const rows = (ids: string) => ids.split(" ").map((id) => ({ id }));
  expect(refreshFirstPage(rows(first), rows(shown), hasMore)).toEqual(rows(all));
});
