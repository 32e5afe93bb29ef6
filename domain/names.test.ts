import { expect, test } from "vitest";
import { normalizeNameCase, splitLastNameFirst } from "./names.ts";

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

test.each([
  ["Duval Marta", "Marta", "Duval"],
  ["DE LA TOUR Anne Marie", "Anne Marie", "DE LA TOUR"],
  ["de la Tour Anne", "Anne", "de la Tour"],
  ["DUVAL MARTA", "MARTA", "DUVAL"],
  ["Duval, Marta", "Marta", "Duval"],
  ["Duval", "Duval", null],
  ["SARL Bati Plus", "SARL", "Bati Plus"],
])("%s with the last name first is %s %s", (name, first_name, last_name) => {
  expect(splitLastNameFirst(name)).toEqual({ first_name, last_name });
});
