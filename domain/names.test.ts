import { expect, test } from "vitest";
import { hasOwnFirstName, normalizeNameCase, splitFullName, splitLastNameFirst } from "./names.ts";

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

test.each([
  ["Amy & Kevin Burke", "Amy & Kevin", "Burke"],
  ["Marie et Paul de la Tour", "Marie et Paul", "de la Tour"],
  ["Burke, Amy and Kevin", "Amy and Kevin", "Burke"],
  ["Burke & Sons", "Burke", "& Sons"],
  ["Amy", "Amy", null],
])("%s is split into %s and %s", (name, first_name, last_name) => {
  expect(splitFullName(name)).toEqual({ first_name, last_name });
});

test.each([
  ["grace.cote", "grace.cote@x.example", false],
  ["grace.cote", "a-later-address@x.example", false],
  ["Grace_Cote", "grace_cote@x.example", false],
  ["mike77", "mike77@x.example", false],
  ["(416) 555-0111", null, false],
  ["anne-marie", "anne-marie@x.example", true],
  ["A.J.", "a.j@x.example", true],
  ["Mme", "perrin@x.example", false],
])("%s with the address %s has a first name: %s", (first_name, email, isOwn) => {
  expect(hasOwnFirstName({ first_name, email })).toBe(isOwn);
});
