import { expect, test } from "vitest";
import { foldText, wordsWithSpecialLetters } from "./text.ts";

test.each([
  ["Łódź", "lodz"],
  ["Søren Ærø", "soren aero"],
  ["Groß", "gross"],
  ["O’Neil", "o'neil"],
  ["O'Neil", "ONeil"],
])("%s is found by typing %s", (text, typed) => {
  expect(foldText(text)).toBe(foldText(typed));
});

test("all special words of a long text are indexed", () => {
  const text = Array.from({ length: 200_000 }, (_, at) => `ł${at}`).join(" ");
  expect(wordsWithSpecialLetters(text)).toHaveLength(text.length);
});

test("half a million marks on one letter take no longer than any other text", () => {
  const began = performance.now();
  // Each pair is in the wrong order. The second kind becomes an accent only when Unicode splits it.
  for (const marks of ["\u0301\u0323", "\u0301\uFF9E"]) {
    expect(foldText(`ø${marks.repeat(250_000)} Łódź`)).toMatch(/^o.{0,60} lodz$/);
  }
  // It took a minute before.
  expect(performance.now() - began).toBeLessThan(2_000);
});
