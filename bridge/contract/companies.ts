/** Companies and their addresses. */
import type { Company, CompanyFields } from "../../domain/api/companies.ts";
import type { BulkDeleteResult } from "../bulk-delete.ts";
import { forward, group, request } from "../operation.ts";
import type { Contact } from "./contacts.ts";
import { addressGroup } from "./records.ts";

export type { Company };

export interface CompanyDetail extends Company {
  /** By first name. */
  contacts: Pick<
    Contact,
    "id" | "first_name" | "last_name" | "email" | "phone" | "avatar_color" | "last_contacted_at"
  >[];
}

export type OfferedCompany = Pick<Company, "id" | "name" | "city">;

export interface Industry {
  industry: string | null;
  count: number;
}

export const companies = group("companies", {
  /** By name. */
  list: request<(options?: { limit?: number }) => Company[]>(),
  /** Most frequent first. Includes companies without an industry. */
  industries: request<() => Industry[]>(),
  /** Works like `contacts.pick`. */
  pick: request<(text?: string) => OfferedCompany[]>(),
  pickerList: request<() => OfferedCompany[]>(),
  /** The same as `list`. */
  withTags: request<() => Company[]>(),
  /** At most 25, by name. */
  search: request<(text: string) => Company[]>(),
  get: request<(id: string) => CompanyDetail | null>(),
  create: forward<(fields: CompanyFields & { name: string }) => Company>(
    "POST /companies",
    "company",
  ),
  /** `before` works as in `contacts.update`. */
  update: request<(id: string, patch: CompanyFields, before: CompanyFields) => Company | null>(),
  delete: forward<(id: string) => void>("DELETE /companies/:id"),
  bulkDelete: request<(ids: string[]) => BulkDeleteResult>(),
});

export const companyAddresses = addressGroup("company-addresses");
