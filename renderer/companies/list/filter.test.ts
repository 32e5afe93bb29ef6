import { expect, test } from "vitest";
import type { Company } from "../../../domain/api/companies.ts";
import { companyMatcher, companySortValue, compareCompanies } from "./filter.ts";

const cafe = {
  name: "Café Noir",
  industry: "Hospitality",
  address_search: "5 Rue Élan",
} as Company;

test.each([
  ["cafe", null, true],
  ["élan", "Hospitality", true],
  ["", "Retail", false],
  ["bakery", null, false],
])("a search for %j among the companies of %s finds the café: %s", (query, industry, found) => {
  expect(companyMatcher(query, industry)(cafe)).toBe(found);
});

test("numbers are sorted by value and texts by the alphabet, in both directions", () => {
  const companies = [
    { name: "Zoo", deal_count: 9 },
    { name: "Élan", deal_count: 10 },
    { name: "Fern", deal_count: 2 },
  ] as Company[];
  const sorted = (key: string, direction: "asc" | "desc") =>
    companies
      .toSorted((a, b) =>
        compareCompanies(companySortValue(a, key), companySortValue(b, key), direction),
      )
      .map(({ name }) => name);
  expect(sorted("name", "asc")).toEqual(["Élan", "Fern", "Zoo"]);
  expect(sorted("deal_count", "desc")).toEqual(["Élan", "Zoo", "Fern"]);
});
