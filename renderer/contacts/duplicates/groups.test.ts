import { expect, test } from "vitest";
import type { DuplicateGroup } from "../../../domain/api/contacts.ts";
import { chooseMerge, dropMergedContacts } from "./groups.ts";

const group = (on: "email" | "phone", ids: string, size = ids.length): DuplicateGroup => ({
  on,
  match: ids,
  size,
  contacts: [...ids].map((id) => ({ id, first_name: id }) as DuplicateGroup["contacts"][number]),
});

test.each([
  [null, "c", "a<b"],
  ["b", "", "b<ac"],
  ["gone", "bc", "a<"],
] as const)("in a group with %j kept and %j excluded, the merge is %j", (kept, out, merge) => {
  const choice = chooseMerge(group("phone", "abc"), kept, new Set(out));
  expect(`${choice.kept?.id}<${choice.others.map(({ id }) => id).join("")}`).toBe(merge);
});

test("merged contacts are removed from all groups, and groups with only one contact disappear", () => {
  const groups = [
    group("email", "abcde", 8),
    group("email", "ax"),
    group("phone", "bxy"),
    group("phone", "xyz", 9),
  ];
  const left = dropMergedContacts(groups, ["b", "c", "d", "e"]);
  expect(left.map(({ match, contacts, size }) => [match, contacts.length, size])).toEqual([
    ["ax", 2, 2],
    ["bxy", 2, 2],
    ["xyz", 3, 9],
  ]);
});
