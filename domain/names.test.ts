import { expect, test } from "vitest";
import { normalizeNameCase } from "./names.ts";

test.each([
  ["AAA VAN BBB", "Aaa van Bbb"],
  ["VAN DER BBB", "Van der Bbb"],
  ["AAA  DE", "Aaa  De"],
  ["MACBBB", "MacBbb"],
  ["MACK", "Mack"],
  ["MCBBB", "McBbb"],
  ["O'BBB", "O'Bbb"],
  ["O’MCBBB-AAA", "O’McBbb-Aaa"],
  ["ÉLODIE", "Élodie"],
  ["McBbb", "McBbb"],
  ["aaa", "aaa"],
  ["123", "123"],
  ["", ""],
])("%s is written %s", (given, written) => {
  expect(normalizeNameCase(given)).toBe(written);
});
