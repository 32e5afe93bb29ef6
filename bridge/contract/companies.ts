/** Companies and their addresses. */
import type { Company, CompanyFields } from "../../domain/api/companies.ts";
import type { BulkDeleteResult } from "../bulk-delete.ts";
import { group, passed, request } from "../operation.ts";
import type { Contact } from "./contacts.ts";
import { addressGroup } from "./records.ts";

export type { Company };

export interface CompanyDetail extends Company {
  /** Its people, by first name. */
  contacts: Pick<
    Contact,
    "id" | "first_name" | "last_name" | "email" | "phone" | "avatar_color" | "last_contacted_at"
  >[];
}

/** A company as a picker offers it. */
export type OfferedCompany = Pick<Company, "id" | "name" | "city">;

export interface Industry {
  industry: string | null;
  count: number;
}

export const companies = group("companies", {
  /** By name. */
  list: request<(options?: { limit?: number }) => Company[]>(),
  /** How many there are of each, the most frequent first, and how many without one. */
  industries: request<() => Industry[]>(),
  /** As with contacts. */
  pick: request<(text?: string) => OfferedCompany[]>(),
  pickerList: request<() => OfferedCompany[]>(),
  /** The same as `list`. */
  withTags: request<() => Company[]>(),
  /** At most 25, by name. */
  search: request<(text: string) => Company[]>(),
  get: request<(id: string) => CompanyDetail | null>(),
  create: passed<(fields: CompanyFields & { name: string }) => Company>(
    "POST /companies",
    "company",
  ),
  /** `before` as with contacts. */
  update: request<(id: string, patch: CompanyFields, before: CompanyFields) => Company | null>(),
  delete: passed<(id: string) => void>("DELETE /companies/:id"),
  bulkDelete: request<(ids: string[]) => BulkDeleteResult>(),
});

export const companyAddresses = addressGroup("company-addresses");
