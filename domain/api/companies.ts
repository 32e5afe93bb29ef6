/** What the desktop and the account service tell each other about companies. */
import type { RecordField, RecordTag } from "./tags.ts";

/** The fields of a company that a user fills in. Null clears one. */
export interface CompanyFields {
  name?: string;
  industry?: string | null;
  website?: string | null;
  city?: string | null;
  state?: string | null;
  country?: string | null;
  notes?: string | null;
  /** By field key; null clears a value. */
  custom_fields?: Record<string, string | null>;
}

/** A company as it is stored. */
export interface CompanyRecord {
  id: string;
  user_id: string;
  name: string;
  industry: string | null;
  website: string | null;
  city: string | null;
  state: string | null;
  country: string | null;
  notes: string | null;
  created_at: string;
  updated_at: string;
}

export const COMPANY_COLUMNS = [
  "id",
  "user_id",
  "name",
  "industry",
  "website",
  "city",
  "state",
  "country",
  "notes",
  "created_at",
  "updated_at",
] satisfies (keyof CompanyRecord)[];

export interface CompanyReply {
  company: CompanyRecord;
}

export interface CompanyDetailReply {
  company: CompanyRecord & {
    tags: RecordTag[];
    custom_fields: RecordField[];
  };
}
