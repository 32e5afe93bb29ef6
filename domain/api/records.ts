/** Types that several kinds of record share, such as deletions and postal addresses. */

/** The columns that every record has besides its fields. */
export interface StoredRecord {
  id: string;
  user_id: string;
  created_at: string;
  updated_at: string;
}

/** The records that a delete has removed. A repeated request after a lost reply returns the same. */
export interface DeletionReply {
  deleted: number;
  ids: string[];
  /**
   * Restores exactly these records. Missing if nothing was deleted, or only a part of what an earlier delete had
   * removed.
   */
  deleted_at?: string;
}

/** Records that can be deleted and restored: their endpoint, and their name in the settings. */
export const DELETED_KINDS = { contacts: "Contacts", companies: "Companies", deals: "Deals" };
export type DeletedKind = keyof typeof DELETED_KINDS;

export interface DeletedRecord {
  id: string;
  name: string;
  detail: string | null;
  /** Records that were deleted together have the same value. */
  deleted_at: string;
}

export interface DeletedRecordsReply {
  items: DeletedRecord[];
  total: number;
}

export interface RestoreReply {
  restored: number;
  /** True if the request has to be repeated, because there is more to restore. */
  more?: boolean;
}

/** Tables whose records other things may depend on, so that deleting them needs a warning. */
export const TABLES_WITH_WARNING = [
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

/** Tables whose rows the user can restore with one click right after deleting them. */
export const UNDOABLE_TABLES = [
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
export type UndoableTable = (typeof UNDOABLE_TABLES)[number];

export interface PlannedDeletion {
  kind: (typeof TABLES_WITH_WARNING)[number];
  ids: string[];
  /** What replaces the deleted thing, such as the stage to which the deals move. */
  next?: string;
}

export interface ConsequencesReply {
  /** One sentence for each consequence that the dialog doesn't mention by itself. */
  consequences: string[];
}

export interface AddressFields {
  /** "home", "work", "mailing", "other", or any other word. */
  label?: string | null;
  /** Words of the user, which are shown in place of the label. */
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

/** All addresses of the record: the primary one first, then the oldest. */
export interface AddressesReply {
  addresses: Address[];
}
