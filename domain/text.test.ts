import { expect, test } from "vitest";
import { foldText } from "./text.ts";

test.each([
  ["Łódź", "lodz"],
  ["Søren Ærø", "soren aero"],
  ["Groß", "gross"],
  ["O’Neil", "o'neil"],
  ["O'Neil", "ONeil"],
])("%s is found by typing %s", (text, typed) => {
  expect(foldText(text)).toBe(foldText(typed));
});
