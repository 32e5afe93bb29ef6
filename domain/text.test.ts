import { expect, test } from "vitest";
import { foldText, respelledWords } from "./text.ts";

test.each([
  ["Łódź", "lodz"],
  ["Søren Ærø", "soren aero"],
  ["Groß", "gross"],
  ["O’Neil", "o'neil"],
  ["O'Neil", "ONeil"],
])("%s is found by typing %s", (text, typed) => {
  expect(foldText(text)).toBe(foldText(typed));
});

test("a text of however many such words is indexed whole", () => {
  const text = Array.from({ length: 200_000 }, (_, at) => `ł${at}`).join(" ");
  expect(respelledWords(text)).toHaveLength(text.length);
});
