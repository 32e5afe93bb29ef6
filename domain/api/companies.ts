/** What the desktop and the account service tell each other about companies. */
import type { COMPANY_FIELDS } from "../fields/companies.ts";
import type { Values } from "../fields/table.ts";
import type { StoredRecord } from "./records.ts";
import type { RecordField, RecordTag } from "./tags.ts";

/** What a user fills in. Null clears a field. */
export interface CompanyFields extends Partial<Values<typeof COMPANY_FIELDS>> {
  /** By field key; null clears a value. */
  custom_fields?: Record<string, string | null>;
}

/** A company as it is stored. */
export interface CompanyRecord extends StoredRecord, Values<typeof COMPANY_FIELDS> {}

/** A company as screens see it: in a list, by itself, and after a write. */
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

export interface CompanyReply {
  company: Company;
}

/** One company, with its own fields as they are printed. */
export interface CompanyDetailReply {
  company: Company & { custom_fields: RecordField[] };
}
