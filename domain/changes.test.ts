import { expect, test } from "vitest";
import { mergeChanges } from "./changes.ts";

const vat = { name: "VAT", rate: "20" };
const low = { name: "Low", rate: "7" };
const none = { name: "None", rate: "0" };

test.each([
  ["only ours", "95", "80", "95", "80"],
  ["only theirs", "95", "80", "80", "95"],
  ["parts of one thing", { a: 2, b: 1 }, { a: 1, b: 2 }, { a: 1, b: 1 }, { a: 2, b: 2 }],
  ["one added by each", [vat, low], [vat, none], [vat], [vat, none, low]],
  ["one name for two new ones", [{ ...vat, rate: "5" }], [vat], [], null],
  ["one taken out, another changed", [vat], [vat, { ...low, rate: "8" }], [vat, low], null],
  ["one taken out by each", [low, none], [vat, none], [vat, low, none], [none]],
  ["their new day in our new order", [1, 3, 2], [2, 1], [1, 2], [2, 1, 3]],
  ["plain entries", ["sms", "calls"], ["sms", "email"], ["sms"], ["sms", "email", "calls"]],
])("merges the changes of two people: %s", (_, now, next, before, value) => {
  const both = mergeChanges<unknown>(now, next, before);
  if (value === null) expect(both).toEqual({ value: next, clashes: true });
  else expect(both).toEqual({ value, clashes: false });
});
