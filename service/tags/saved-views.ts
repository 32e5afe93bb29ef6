/** Saved views: named filters of the lists. */
import type { SavedViewRecord, ViewEntity } from "../../domain/api/tags.ts";
import { refuse } from "../http/refusal.ts";
import { insert, type Tx, update } from "../store/account.ts";
import type { Db } from "../store/sqlite.ts";

export interface ViewFields {
  name: string;
  color?: string | null;
  filter_json: string;
  position?: number;
}

export function savedViews(db: Db, entity?: ViewEntity): SavedViewRecord[] {
  return db.all(
    `SELECT * FROM saved_views WHERE deleted_at IS NULL AND entity_type = coalesce(?, entity_type)
     ORDER BY entity_type, position, created_at`,
    entity,
  );
}

/** Every new computer of a user uploads the same first views: an identical one is answered, not added. */
export function createSavedView(
  tx: Tx,
  entity: ViewEntity,
  { name, color = null, filter_json, position = 0 }: ViewFields,
): SavedViewRecord {
  const same = savedViews(tx, entity).find(
    (view) => view.name === name && view.filter_json === filter_json,
  );
  if (same) return same;
  const id = insert(tx, "saved_views", {
    entity_type: entity,
    name,
    color,
    filter_json,
    position,
  });
  return savedViewById(tx, id);
}

export function updateSavedView(tx: Tx, id: string, patch: Partial<ViewFields>): SavedViewRecord {
  savedViewById(tx, id);
  update(tx, "saved_views", id, { ...patch });
  return savedViewById(tx, id);
}

function savedViewById(db: Db, id: string): SavedViewRecord {
  const view = savedViews(db).find((known) => known.id === id);
  if (!view) throw refuse("NOT_FOUND", "This view is no longer there.");
  return view;
}
