import { expect, test } from "vitest";
import { findRenamedChoices } from "./choices.ts";

test.each([
  ["two renamed lines", "Cold, Warm, Hot", "Chilly, Warm, Burning", "Cold>Chilly Hot>Burning"],
  ["a moved line", "Cold, Warm, Hot", "Warm, Cold, Hot", ""],
  ["a word that moved to the next line", "Cold, Warm", "Warm, Hot", ""],
  ["an added line", "Cold, Warm", "Chilly, Warm, Hot", ""],
])("%s", (_, before, after, renamed) => {
  const found = findRenamedChoices(before.split(", "), after.split(", "));
  expect(found.map(({ from, to }) => `${from}>${to}`).join(" ")).toBe(renamed);
});
