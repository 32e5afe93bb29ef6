/** Filters and sorts the loaded companies. */
import type { Company } from "../../../domain/api/companies.ts";
import { readCustomFieldValue, type SortDirection } from "../../records/custom-field-values.ts";
import type { RecordFilter } from "../../records/filter/model.ts";
import { customKeyOf } from "../../records/list/custom-column.tsx";
import type { ViewFilter } from "../../records/list/saved-views.ts";
import { searchFor } from "../../ui/search.ts";

export interface CompanyFilter extends RecordFilter {
  query: string;
}

export const companyFilter = {
  read: ({ query, conditions }: ViewFilter): CompanyFilter => ({
    query,
    ...(conditions && { conditions }),
  }),
  textOf: ({ query, conditions = [] }: CompanyFilter) => JSON.stringify({ query, conditions }),
};

export function companyMatcher(query: string, chosenIndustry: string | null) {
  const matchesText = searchFor(query);
  return ({ name, industry, city, address_search }: Company) =>
    (chosenIndustry === null || industry === chosenIndustry) &&
    matchesText([name, industry, city, address_search]);
}

type SortValue = string | number;

/** Returns the value by which a column is sorted. */
export function companySortValue(company: Company, key: string): SortValue {
  const customKey = customKeyOf(key);
  const value = customKey
    ? readCustomFieldValue(company, customKey)
    : company[key as keyof Company];
  return typeof value === "number" ? value : String(value ?? "");
}

const { compare } = new Intl.Collator();

export function compareCompanies(a: SortValue, b: SortValue, direction: SortDirection): number {
  const order =
    typeof a === "number" && typeof b === "number" ? a - b : compare(String(a), String(b));
  return direction === "asc" ? order : -order;
}
