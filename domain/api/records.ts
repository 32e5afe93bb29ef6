/** What several kinds of record have alike: how they are deleted, and their postal addresses. */

/** What every record has besides its fields. */
export interface StoredRecord {
  id: string;
  user_id: string;
  created_at: string;
  updated_at: string;
}

/** What one delete took. Asked again after a lost reply, it is the same. */
export interface DeletionReply {
  deleted: number;
  ids: string[];
  /** The mark by which exactly these records come back; absent for none, and for a part of what another delete took. */
  deleted_at?: string;
}

/** Records that can be deleted and brought back, by the names of their endpoints, with how the settings call them. */
export const DELETED_KINDS = { contacts: "Contacts", companies: "Companies", deals: "Deals" };
export type DeletedKind = keyof typeof DELETED_KINDS;

export interface DeletedRecord {
  id: string;
  name: string;
  detail: string | null;
  /** Records that went in one delete have the same. */
  deleted_at: string;
}

export interface DeletedRecordsReply {
  items: DeletedRecord[];
  total: number;
}

export interface RestoreReply {
  restored: number;
  /** The delete took so many that it has to be asked for again. */
  more?: boolean;
}

/** What deleting can have consequences elsewhere, by the names of the tables. */
export const CONSEQUENTIAL = [
  "contacts",
  "companies",
  "deals",
  "tags",
  "contact_statuses",
  "deal_stages",
  "custom_fields",
  "campaigns",
  "tasks",
] as const;

/** What a press takes back right after it was deleted, by the names of the tables. */
export const UNDOABLE = [
  "tags",
  "deal_stages",
  "custom_fields",
  "saved_views",
  "message_templates",
  "invoice_items",
  "tasks",
  "time_entries",
  "playbooks",
  "voicemail_drops",
  "webhooks",
  "inbound_webhooks",
] as const;
export type Undoable = (typeof UNDOABLE)[number];

export interface Deleting {
  kind: (typeof CONSEQUENTIAL)[number];
  ids: string[];
  /** What takes its place, as with a stage whose deals are moved. */
  next?: string;
}

export interface ConsequencesReply {
  /** A sentence each, beyond what the question says by itself. */
  consequences: string[];
}

/** Of a contact or a company; one of a record's addresses is its primary one. */
export interface AddressFields {
  /** "home", "work", "mailing", "other", or any other word. */
  label?: string | null;
  /** The user's own words, shown in place of the label. */
  custom_label?: string | null;
  is_primary?: 0 | 1 | boolean;
  street?: string | null;
  city?: string | null;
  province?: string | null;
  postal_code?: string | null;
  country?: string | null;
  notes?: string | null;
}

export const ADDRESS_FIELDS = [
  "label",
  "custom_label",
  "is_primary",
  "street",
  "city",
  "province",
  "postal_code",
  "country",
  "notes",
] satisfies (keyof AddressFields)[];

export interface Address {
  id: string;
  user_id: string;
  contact_id?: string;
  company_id?: string;
  label: string;
  custom_label: string | null;
  is_primary: 0 | 1;
  street: string | null;
  city: string | null;
  province: string | null;
  postal_code: string | null;
  country: string | null;
  notes: string | null;
  created_at: string;
  updated_at: string;
  deleted_at: string | null;
}

/** The record's whole list, the primary one first, then the oldest. */
export interface AddressesReply {
  addresses: Address[];
}
