/** Tags, the activity log, saved views and custom fields. */
import type {
  ActivityEntry,
  FieldEntity,
  FieldType,
  SavedViewRecord,
  TagRecord,
} from "../../domain/api/tags.ts";
import type { Change } from "../../domain/changes.ts";
import type { RenamedChoice } from "../../domain/choices.ts";
import { forward, group, request } from "../operation.ts";

/** A colour is #RRGGBB or one of the names green, amber, blue, accent and neutral. */
interface TagFields {
  name?: string;
  color?: string;
}

export const tags = group("tags", {
  list: request<() => TagRecord[]>(),
  usage: request<() => { id: string; contact_count: number; deal_count: number }[]>(),
  /** Returns an existing tag with `created` false. */
  create: request<(fields: { name: string; color?: string }) => TagRecord & { created: boolean }>(),
  update: request<(id: string, fields: Change<TagFields>) => TagRecord | null>(),
  delete: forward<(id: string) => void>("DELETE /tags/:id"),
  addToContact: forward<(contactId: string, tagId: string) => void>(
    "PATCH /contacts/:id/tags {add[]}",
  ),
  removeFromContact: forward<(contactId: string, tagId: string) => void>(
    "PATCH /contacts/:id/tags {remove[]}",
  ),
  addToCompany: forward<(companyId: string, tagId: string) => void>(
    "PATCH /companies/:id/tags {add[]}",
  ),
  removeFromCompany: forward<(companyId: string, tagId: string) => void>(
    "PATCH /companies/:id/tags {remove[]}",
  ),
  addToDeal: forward<(dealId: string, tagId: string) => void>("PATCH /deals/:id/tags {add[]}"),
  removeFromDeal: forward<(dealId: string, tagId: string) => void>(
    "PATCH /deals/:id/tags {remove[]}",
  ),
  /** `import.undo` takes back all changes with the same `batchId`. */
  bulkAddToContacts: request<(contactIds: string[], tagId: string, batchId?: string) => void>(),
  bulkRemoveFromContacts:
    request<(contactIds: string[], tagId: string, batchId?: string) => void>(),
  setPinned: request<(id: string, pinned: boolean) => TagRecord>(),
  reorder: request<(ids: string[]) => void>(),
});

export type { ActivityEntry };

export interface ActivityFilter {
  limit?: number;
  offset?: number;
  entity_type?: string;
  entity_id?: string;
  action?: string;
  contact_id?: string;
  company_id?: string;
  deal_id?: string;
}

export const activity = group("activity", {
  list: request<(filter?: ActivityFilter) => ActivityEntry[]>(),
  listForContact: request<(contactId: string, limit?: number) => ActivityEntry[]>(),
  listForCompany: request<(companyId: string, limit?: number) => ActivityEntry[]>(),
});

export interface SavedView extends SavedViewRecord {
  /** The same as `entity_type`. */
  entity: string;
}

export interface ListedView extends SavedView {
  /** Contacts with the tag of its filter. */
  count: number;
}

export interface SavedViewFields {
  name: string;
  /** In the singular or plural. */
  entity: string;
  color?: string | null;
  filter_json: string;
}

export const savedViews = group("saved-views", {
  list: request<(entity?: string) => ListedView[]>(),
  create: request<(fields: SavedViewFields) => SavedView>(),
  update:
    request<
      (
        id: string,
        patch: Change<
          Partial<Pick<SavedViewRecord, "name" | "color" | "filter_json" | "position">>
        >,
      ) => SavedView | null
    >(),
  delete: forward<(id: string) => void>("DELETE /saved-views/:id"),
});

export interface CustomField {
  id: string;
  entity: FieldEntity;
  label: string;
  field_key: string;
  field_type: FieldType;
  /** JSON text of the choices. */
  options: string | null;
  position: number;
  created_at: string;
}

export interface NewCustomField {
  entity: FieldEntity;
  field_type: FieldType;
  label: string;
  options?: string[];
}

/** The keys are those of the fields (`field_key`). */
export type FieldValues = Record<string, string | number | null | undefined>;

export const customFields = group("custom-fields", {
  list: request<(entity: string) => CustomField[]>(),
  listAll: request<() => CustomField[]>(),
  create: request<(fields: NewCustomField) => CustomField>(),
  /** `follows` lists renamed choices, so that records get the new name. */
  update:
    request<
      (
        id: string,
        patch: Change<{ label?: string; options?: string[] }>,
        follows?: RenamedChoice[],
      ) => CustomField | null
    >(),
  countHolding: forward<(id: string, value: string) => number>(
    "GET /custom-fields/:id/holding?value",
    "count",
  ),
  delete: forward<(id: string) => void>("DELETE /custom-fields/:id"),
  reorder: request<(ids: string[]) => void>(),
  /** Cleared values are empty texts. `before` works as in `contacts.update`. */
  setValues:
    request<
      (
        entity: string,
        recordId: string,
        values: FieldValues,
        before: FieldValues,
      ) => Record<string, string>
    >(),
});
