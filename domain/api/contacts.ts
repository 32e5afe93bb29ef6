import type { CONTACT_FIELDS } from "../fields/contacts.ts";
import type { Values } from "../fields/table.ts";
import type { ContactStatusRecord } from "./deals.ts";
import type { StoredRecord } from "./records.ts";
import type { RecordField, RecordTag } from "./tags.ts";

/** Null clears a field. */
export interface ContactFields extends Partial<Values<typeof CONTACT_FIELDS>> {
  /** Values by field key. Null clears a value. */
  custom_fields?: Record<string, string | null>;
}

export interface ContactRecord extends StoredRecord, Values<typeof CONTACT_FIELDS> {
  first_name: string;
  last_contacted_at: string | null;
}

/** A contact as lists and pages show it. */
export interface Contact extends Omit<ContactRecord, "user_id"> {
  /** Null when the company is deleted. */
  company_name: string | null;
  deal_value_cents: number;
  /** JSON text of `ListedAddress[]`, in any order. */
  addresses_json: string;
  tags: RecordTag[];
  status: Omit<ContactStatusRecord, "contact_count"> | null;
  /** JSON text of an object with values by field key. */
  custom_field_values: string;
  /** The channels on which the person has opted out. */
  unsubscribed_channels: ConsentChannel[];
}

export interface ContactReply {
  contact: Contact;
}

/** A contact with its custom fields, formatted for display. */
export interface ContactDetailReply {
  contact: Contact & { custom_fields: RecordField[] };
}

export interface ContactsReply {
  contacts: ContactRecord[];
}

/** Sets one field of many contacts to the same value. An empty text clears it. */
export type BulkChange = (
  | { set: Partial<Record<BulkField, string | null>> }
  | { custom_field: { key: string; value: string | null } }
) & {
  /** The id under which the user can undo the whole change. */
  batch_id?: string;
};

/** "status" takes the id of a status. */
export const BULK_FIELDS = ["status", "city", "source", "position", "company_id"] as const;
export type BulkField = (typeof BULK_FIELDS)[number];

export interface BulkUpdateReply {
  updated: number;
  /** Contacts that no longer exist. */
  skipped: number;
}

export interface DuplicateGroup {
  on: "email" | "phone";
  /** The shared address, or the complete number. */
  match: string;
  /** Oldest first. Contains at most as many contacts as one merge allows. */
  contacts: Pick<ContactRecord, "id" | "first_name" | "last_name" | "email" | "phone">[];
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

export interface Consent {
  /** A day, or a time. */
  given_at: string;
  /** Who recorded the consent: the user, a form that the person filled in, or another program. */
  source: "user" | "form" | "api";
  form_name?: string;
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
