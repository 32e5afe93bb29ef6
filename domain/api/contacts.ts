/** What the desktop and the account service tell each other about contacts. */
import type { CONTACT_FIELDS } from "../fields/contacts.ts";
import type { Values } from "../fields/table.ts";
import type { ContactStatusRecord } from "./deals.ts";
import type { StoredRecord } from "./records.ts";
import type { RecordField, RecordTag } from "./tags.ts";

/** What a user fills in. Null clears a field. */
export interface ContactFields extends Partial<Values<typeof CONTACT_FIELDS>> {
  /** By field key; null clears a value. */
  custom_fields?: Record<string, string | null>;
}

/** A contact as it is stored. */
export interface ContactRecord extends StoredRecord, Values<typeof CONTACT_FIELDS> {
  first_name: string;
  last_contacted_at: string | null;
}

/** A contact as screens see it: in a list, by itself, and after a write. */
export interface Contact extends Omit<ContactRecord, "user_id"> {
  /** Null when the company is deleted. */
  company_name: string | null;
  deal_value_cents: number;
  /** JSON text of `ListedAddress[]`, in no set order. */
  addresses_json: string;
  tags: RecordTag[];
  status: Omit<ContactStatusRecord, "contact_count"> | null;
  /** JSON text of an object from field key to value. */
  custom_field_values: string;
  /** Where the person doesn't want to be written to. */
  unsubscribed_channels: ConsentChannel[];
}

export interface ContactReply {
  contact: Contact;
}

/** One contact, with its own fields as they are printed. */
export interface ContactDetailReply {
  contact: Contact & { custom_fields: RecordField[] };
}

export interface ContactsReply {
  contacts: ContactRecord[];
}

/** One value for one field of many contacts. An empty text clears it. */
export type BulkChange = (
  | { set: Partial<Record<BulkField, string | null>> }
  | { custom_field: { key: string; value: string | null } }
) & {
  /** By which all of it can be taken back. */
  batch_id?: string;
};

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
  /** What they share; a number in full. */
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
