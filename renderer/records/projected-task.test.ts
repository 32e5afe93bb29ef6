import { expect, test } from "vitest";
import { guestFirstTitle } from "./projected-task.ts";

test.each([
  [
    "meeting",
    "First visit with Maya — with Sam Lee",
    "Ruth Lee",
    "Sam Lee — First visit with Maya",
  ],
  ["meeting", "Site visit", "Callum Reid", "Callum Reid — Site visit"],
  ["meeting", "Site visit", null, "Site visit"],
  ["task", "Call Callum", "Callum Reid", "Call Callum"],
] as const)("in the calendar, the %s “%s” with %s is “%s”", (kind, title, contact_name, shown) => {
  expect(guestFirstTitle({ kind, title, contact_name })).toBe(shown);
});
