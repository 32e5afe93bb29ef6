import { expect, test } from "vitest";
import { renewed } from "./more.tsx";

test.each([
  ["a new one above keeps the further pages", "n a b", "a b c d e", true, "n a b c d e"],
  ["one that has moved up stands once", "d a b", "a b c d e", true, "d a b c e"],
  ["the last one was deleted elsewhere", "a b", "a b c", false, "a b"],
  ["nothing is as it was", "x y", "a b c", true, "x y"],
])("%s", (_, first, shown, hasMore, all) => {
  const rows = (ids: string) => ids.split(" ").map((id) => ({ id }));
  expect(renewed(rows(first), rows(shown), hasMore)).toEqual(rows(all));
});
