import { expect, test } from "vitest";
import { renamedChoices } from "./choices.ts";

test.each([
  ["two lines written anew", "Cold, Warm, Hot", "Chilly, Warm, Burning", "Cold>Chilly Hot>Burning"],
  ["a line moved", "Cold, Warm, Hot", "Warm, Cold, Hot", ""],
  ["a word that went on to the next line", "Cold, Warm", "Warm, Hot", ""],
  ["a line added", "Cold, Warm", "Chilly, Warm, Hot", ""],
])("%s", (_, before, after, renamed) => {
  const found = renamedChoices(before.split(", "), after.split(", "));
  expect(found.map(({ from, to }) => `${from}>${to}`).join(" ")).toBe(renamed);
});
