/** What the desktop and the account service tell each other about contacts. */
import type { RecordField, RecordTag } from "./tags.ts";

/** The fields of a contact that a user fills in. Null clears one. */
export interface ContactFields {
  first_name?: string | null;
  last_name?: string | null;
  email?: string | null;
  phone?: string | null;
  phone_secondary?: string | null;
  primary_phone?: "phone" | "phone_secondary" | null;
  preferred_twilio_number_id?: string | null;
  company_id?: string | null;
  position?: string | null;
  city?: string | null;
  source?: string | null;
  notes?: string | null;
  avatar_color?: string | null;
  ilvy_briefing?: string | null;
  /** Left out, a new contact gets the default status; null gives it none. */
  status_id?: string | null;
  /** By field key; null clears a value. */
  custom_fields?: Record<string, string | null>;
}

/** A contact as it is stored. */
export interface ContactRecord {
  id: string;
  user_id: string;
  first_name: string;
  last_name: string | null;
  email: string | null;
  phone: string | null;
  phone_secondary: string | null;
  primary_phone: "phone" | "phone_secondary" | null;
  preferred_twilio_number_id: string | null;
  company_id: string | null;
  position: string | null;
  city: string | null;
  source: string | null;
  notes: string | null;
  avatar_color: string | null;
  ilvy_briefing: string | null;
  status_id: string | null;
  last_contacted_at: string | null;
  created_at: string;
  updated_at: string;
}

export interface ContactReply {
  contact: ContactRecord;
}

/** One contact with what it is linked to. */
export interface ContactDetailReply {
  contact: ContactRecord & {
    company_name: string | null;
    tags: RecordTag[];
    custom_fields: RecordField[];
  };
}

export interface ContactsReply {
  contacts: ContactRecord[];
}

/** One value for one field of many contacts. An empty text clears it. */
export type BulkChange =
  | { set: Partial<Record<BulkField, string | null>> }
  | { custom_field: { key: string; value: string | null } };

/** "status" takes a status id. */
export const BULK_FIELDS = ["status", "city", "source", "position", "company_id"] as const;
export type BulkField = (typeof BULK_FIELDS)[number];

export interface BulkUpdateReply {
  updated: number;
  /** Contacts that are no longer there. */
  skipped: number;
}

/** Contacts that share an e-mail address or a phone number. */
export interface DuplicateGroup {
  on: "email" | "phone";
  /** What they share. */
  match: string;
  /** The oldest first; at most as many as one merge takes. */
  contacts: Pick<ContactRecord, "id" | "first_name" | "last_name" | "email" | "phone">[];
  /** How many share it in all. */
  size: number;
}

export interface DuplicateGroupsReply {
  groups: DuplicateGroup[];
}

export interface MergeBody {
  keep_id: string;
  merge_ids: string[];
}

export interface MergeReply {
  merged: number;
}

export const CONSENT_CHANNELS = ["email", "sms"] as const;
export type ConsentChannel = (typeof CONSENT_CHANNELS)[number];

/** That, when and how a person agreed to be written to. */
export interface Consent {
  /** A day, or a time. */
  given_at: string;
  /** Who recorded it: the user, a form that the person filled in, or another program. */
  source: "user" | "form" | "api";
  form_name?: string;
  /** The words they agreed to. */
  wording?: string;
}

export type ConsentMap = { [K in ConsentChannel]?: Consent };

export interface ConsentBody {
  channel: ConsentChannel;
  wording?: string | null;
  given_at: string;
}

export interface ConsentReply {
  consent: ConsentMap;
}
