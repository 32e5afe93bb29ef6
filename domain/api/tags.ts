/** Tags, custom fields, saved views and the activity log. */

export interface TagRecord {
  id: string;
  user_id: string;
  name: string;
  /** #RRGGBB */
  color: string;
  is_pinned: 0 | 1;
  /** The position among the pinned tags, from 1. It is 0 if the tag isn't pinned. */
  position: number;
  created_at: string;
  updated_at: string;
  deleted_at: string | null;
}

/** A tag as records contain it. */
export type RecordTag = Pick<TagRecord, "id" | "name" | "color">;

export interface TagReply {
  tag: TagRecord;
}

export interface TagLinkBody {
  add?: string[];
  remove?: string[];
}

export const FIELD_ENTITIES = ["contact", "company", "deal"] as const;
export type FieldEntity = (typeof FIELD_ENTITIES)[number];

export const FIELD_TYPES = ["text", "number", "date", "url", "email", "select"] as const;
export type FieldType = (typeof FIELD_TYPES)[number];

export interface CustomFieldRecord {
  id: string;
  entity_type: FieldEntity;
  name: string;
  /** Is created from the first name and never changes, because values are stored under it. */
  field_key: string;
  type: FieldType;
  options: string[] | null;
  position: number;
  created_at: string;
}

/** The value of a custom field, formatted for display. */
export interface RecordField {
  name: string;
  type: string;
  value: string;
}

export interface CustomFieldsReply {
  custom_fields: CustomFieldRecord[];
}

export interface CustomFieldReply {
  custom_field: CustomFieldRecord;
}

export const VIEW_ENTITIES = ["contact", "company", "deal", "task"] as const;
export type ViewEntity = (typeof VIEW_ENTITIES)[number];

const PLURALS = new Map<string, string>([
  ["contacts", "contact"],
  ["companies", "company"],
  ["deals", "deal"],
  ["tasks", "task"],
]);

/** Turns the plural name of a list page into the kind of its records. */
export function viewEntity(entity: string): string {
  const name = entity.trim();
  return PLURALS.get(name) ?? name;
}

export interface SavedViewRecord {
  id: string;
  entity_type: ViewEntity;
  name: string;
  color: string | null;
  filter_json: string;
  /** Names what the filter refers to and no longer exists. The view is then empty. */
  problem?: string | null;
  position: number;
  created_at: string;
  updated_at: string;
}

export interface SavedViewsReply {
  saved_views: SavedViewRecord[];
}

export interface SavedViewReply {
  saved_view: SavedViewRecord;
}

export interface ActivityEntry {
  id: string;
  user_id: string;
  entity_type: string;
  entity_id: string;
  action: string;
  /** JSON text. */
  metadata: string | null;
  occurred_at: string;
  created_at: string;
}

export interface ActivityReply {
  /** Newest first. */
  activity: ActivityEntry[];
}
