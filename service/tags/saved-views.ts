/** Saved views: named filters of the lists. */
import { randomUUID } from "node:crypto";
import { z } from "zod";
import {
  type SavedViewRecord,
  type SavedViewReply,
  type SavedViewsReply,
  VIEW_ENTITIES,
  type ViewEntity,
} from "../../domain/api/tags.ts";
import { FIRST_VIEWS } from "../../domain/first-records.ts";
import type { App } from "../core/area.ts";
import { color, name, readBody, readQuery, text } from "../core/http/read.ts";
import { mergeWithStored, withBefore } from "../core/records/changes.ts";
import { type Mention, type Names, problemOf, type Stopped } from "../core/records/uses.ts";
import { refuse } from "../core/refusal.ts";
import { insert, softDelete, type Tx, update } from "../core/store/account.ts";
import type { Db } from "../core/store/sqlite.ts";

const view = z.object({
  name: name(),
  color: color.nullish(),
  filter_json: text(100_000).refine(isJson, "is not valid JSON"),
  position: z.number().int().min(0).optional(),
});
type ViewFields = z.output<typeof view>;

export function savedViewRoutes(app: App): void {
  app.get("/saved-views", (c) => {
    const query = readQuery(c, z.object({ entity_type: z.enum(VIEW_ENTITIES).optional() }));
    const saved_views = savedViews(c.var.account, query.entity_type);
    return c.json({ saved_views } satisfies SavedViewsReply);
  });

  app.post("/saved-views", async (c) => {
    const fields = await readBody(c, view.extend({ entity_type: z.enum(VIEW_ENTITIES) }));
    const saved_view = c.var.account.write((tx) => createSavedView(tx, fields));
    return c.json({ saved_view } satisfies SavedViewReply, 201);
  });

  app.patch("/saved-views/:id", async (c) => {
    const body = await readBody(c, withBefore(view.partial()));
    const id = c.req.param("id");
    const saved_view = c.var.account.write((tx) => {
      const patch = mergeWithStored(savedViewById(tx, id), body);
      update(tx, "saved_views", id, { ...patch, ...(patch.filter_json && { missing: null }) });
      return savedViewById(tx, id);
    });
    return c.json({ saved_view } satisfies SavedViewReply);
  });

  app.delete("/saved-views/:id", (c) => {
    c.var.account.write((tx) => softDelete(tx, "saved_views", c.req.param("id")));
    return c.json({ ok: true });
  });
}

function savedViews(db: Db, entity?: ViewEntity): SavedViewRecord[] {
  const views = db.all<SavedViewRecord & Stopped>(
    `SELECT * FROM saved_views WHERE deleted_at IS NULL AND entity_type = coalesce(?, entity_type)
     ORDER BY position, created_at`,
    entity,
  );
  return views.map(({ missing, ...view }) => ({
    ...view,
    problem: problemOf({ ...view, missing }),
  }));
}

export function seedViews(tx: Tx): void {
  for (const fields of FIRST_VIEWS)
    insert(tx, "saved_views", { entity_type: "contact", ...fields });
}

/** Several computers may upload the views of older versions, so an identical one isn't added. */
function createSavedView(
  tx: Tx,
  fields: ViewFields & { entity_type: ViewEntity },
): SavedViewRecord {
  const same = savedViews(tx, fields.entity_type).find(
    (view) => view.name === fields.name && view.filter_json === fields.filter_json,
  );
  return same ?? savedViewById(tx, insert(tx, "saved_views", { position: 0, ...fields }));
}

const FIELDS: Record<string, string> = {
  tags: "tags",
  contact_statuses: "status_name",
  deal_stages: "stage_name",
};

interface Condition {
  id?: string;
  fieldKey: string;
  operator?: string;
  value?: unknown;
}

/**
 * Filters contain tags, statuses, stages and choices by name. A view whose filter asks for a deleted one shows nothing,
 * since it would otherwise show everybody that it kept out.
 */
export const viewNames: Names = {
  columns: {
    filter_json: (mention, { entity_type }) => {
      const { thing, asked } = mention;
      return (key, value) => {
        if (thing.entity && thing.entity !== entity_type) return value;
        if (key === "tagName" && thing.table === "tags") return asked.name(value);
        if (key !== "conditions" || !Array.isArray(value)) return value;
        return value.flatMap((condition: Condition) => inCondition(mention, condition));
      };
    },
  },
  beside: ["entity_type"],
  without: {
    warning: ({ name }) => `The view “${name}” shows nothing until its filter is changed.`,
  },
};

function inCondition(mention: Mention, condition: Condition): Condition | Condition[] {
  const { thing, asked, offered, isThere, also } = mention;
  const { fieldKey, operator = "", value } = condition;
  if (thing.table === "custom_fields") {
    if (fieldKey === `custom__${thing.name}`) asked.name(thing.name);
    return condition;
  }
  if (fieldKey !== (thing.field ? `custom__${thing.field}` : FIELDS[thing.table])) return condition;
  // These operators ignore the value, which may be an old one.
  if (operator === "empty" || operator === "not_empty") return condition;
  const other = operator === "ne" && also(value);
  if (other) return [condition, { ...condition, id: randomUUID(), value: other }];
  if (!Array.isArray(value)) return { ...condition, value: asked.name(value) };
  const isOneOfSeveral = operator === "in" && value.some(isThere);
  return { ...condition, value: value.map((isOneOfSeveral ? offered : asked).name) };
}

function savedViewById(db: Db, id: string): SavedViewRecord {
  const found = savedViews(db).find((view) => view.id === id);
  if (!found) throw refuse("NOT_FOUND", "This view is no longer there.");
  return found;
}

function isJson(value: string): boolean {
  try {
    JSON.parse(value);
    return true;
  } catch {
    return false;
  }
}
