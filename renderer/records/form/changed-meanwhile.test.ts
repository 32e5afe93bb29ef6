import { expect, test } from "vitest";
import { changedNote } from "./changed-meanwhile.ts";

test.each([
  ["+14165550199", "to “(416) 555-0199”"],
  ["Ash, not oak", "to “Ash, not oak”"],
  [["Trade", "+3 days"], "to “Trade, +3 days”"],
  [null, "meanwhile"],
])("the note shows a colleague's value as forms show it: %j", (present, words) => {
  expect(changedNote(present)).toBe(
    `Somebody else has changed this ${words}. Save again to keep yours.`,
  );
});
