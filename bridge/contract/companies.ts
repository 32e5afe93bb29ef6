/** Companies and their addresses. */
import type { CompanyFields, CompanyRecord } from "../../domain/api/companies.ts";
import type { BulkDeleteResult } from "../bulk-delete.ts";
import { group, request } from "../operation.ts";
import type { Contact } from "./contacts.ts";
import { addressGroup, type RecordTag } from "./records.ts";

/** A company as lists show it. */
export interface Company extends CompanyRecord {
  contact_count: number;
  deal_count: number;
  /** The value of its won deals. */
  revenue_cents: number;
  last_activity_at: string | null;
  /** All its addresses as one text. */
  address_search: string;
  /** JSON text of `ListedAddress[]`, in no set order. */
  addresses_json: string;
  tags: RecordTag[];
  /** JSON text of an object from field key to value. */
  custom_field_values: string;
}

export interface CompanyDetail extends CompanyRecord {
  tags: RecordTag[];
  /** JSON text of an object from field key to value. */
  custom_field_values: string;
  /** Its people, by first name. */
  contacts: Pick<
    Contact,
    "id" | "first_name" | "last_name" | "email" | "phone" | "avatar_color" | "last_contacted_at"
  >[];
}

export const companies = group("companies", {
  list: request<() => Company[]>(),
  pickerList: request<() => Pick<Company, "id" | "name" | "city">[]>(),
  /** The same as `list`. */
  withTags: request<() => Company[]>(),
  /** At most 25, by name. */
  search: request<(text: string) => Company[]>(),
  get: request<(id: string) => CompanyDetail | null>(),
  create: request<(fields: CompanyFields & { name: string }) => CompanyRecord>(),
  update: request<(id: string, patch: CompanyFields) => CompanyRecord | null>(),
  delete: request<(id: string) => void>(),
  bulkDelete: request<(ids: string[]) => BulkDeleteResult>(),
});

export const companyAddresses = addressGroup("company-addresses");
