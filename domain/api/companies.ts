import type { COMPANY_FIELDS } from "../fields/companies.ts";
import type { Values } from "../fields/table.ts";
import type { StoredRecord } from "./records.ts";
import type { RecordField, RecordTag } from "./tags.ts";

/** Null clears a field. */
export interface CompanyFields extends Partial<Values<typeof COMPANY_FIELDS>> {
  /** Values by field key. Null clears a value. */
  custom_fields?: Record<string, string | null>;
}

export interface CompanyRecord extends StoredRecord, Values<typeof COMPANY_FIELDS> {}

/** A company as lists and pages show it. */
export interface Company extends CompanyRecord {
  contact_count: number;
  deal_count: number;
  /** Of its won deals. */
  revenue_cents: number;
  last_activity_at: string | null;
  /** All its addresses in one text, for searching. */
  address_search: string;
  /** JSON text of `ListedAddress[]`, in any order. */
  addresses_json: string;
  tags: RecordTag[];
  /** JSON text of an object with values by field key. */
  custom_field_values: string;
}

export interface CompanyReply {
  company: Company;
}

/** A company with its custom fields, formatted for display. */
export interface CompanyDetailReply {
  company: Company & { custom_fields: RecordField[] };
}
