/** The endpoints of tags, custom fields and saved views, and the activity of a record. */
import { z } from "zod";
import {
  type ActivityReply,
  type CustomFieldReply,
  type CustomFieldsReply,
  FIELD_ENTITIES,
  FIELD_TYPES,
  type SavedViewReply,
  type SavedViewsReply,
  type TagReply,
  VIEW_ENTITIES,
} from "../../domain/api/tags.ts";
import type { App, Area } from "../area.ts";
import { count, readBody, readQuery, text } from "../http/read.ts";
import { softDelete } from "../store/account.ts";
import { createCustomField, customFields, updateCustomField } from "./custom-fields.ts";
import { createSavedView, savedViews, updateSavedView } from "./saved-views.ts";
import { tagAccess, tagSteps } from "./schema.ts";
import {
  deleteTag,
  findOrCreateTag,
  linkTag,
  TAG_OWNERS,
  type TagOwner,
  updateTag,
} from "./tags.ts";

const name = text(200).trim().min(1, "is missing");
const color = z.string().regex(/^#[0-9a-f]{6}$/i, "is not a colour like #2563EB");
const ids = z.array(text(100)).max(1_000);
const position = z.number().int().min(0).max(1_000_000);

export const tags: Area = {
  steps: tagSteps,
  access: tagAccess,
  routes(app) {
    tagRoutes(app);
    customFieldRoutes(app);
    savedViewRoutes(app);
    activityRoutes(app);
  },
};

function tagRoutes(app: App): void {
  app.post("/tags", async (c) => {
    const tag = await readBody(c, z.object({ name, color: color.optional() }));
    return c.json({
      tag: c.var.account.write((tx) => findOrCreateTag(tx, tag.name, tag.color)),
    } satisfies TagReply);
  });

  app.patch("/tags/:id", async (c) => {
    const patch = await readBody(
      c,
      z.object({
        name: name.optional(),
        color: color.optional(),
        is_pinned: z.literal([0, 1]).optional(),
        position: position.optional(),
      }),
    );
    return c.json({
      tag: c.var.account.write((tx) => updateTag(tx, c.req.param("id"), patch)),
    } satisfies TagReply);
  });

  app.delete("/tags/:id", (c) => {
    c.var.account.write((tx) => deleteTag(tx, c.req.param("id")));
    return c.json({ ok: true });
  });

  for (const [path, what] of [
    ["bulk-add", "applied"],
    ["bulk-remove", "removed"],
  ] as const) {
    app.post(`/tags/:id/${path}`, async (c) => {
      const { contact_ids } = await readBody(c, z.object({ contact_ids: ids }));
      const changed = c.var.account.write((tx) =>
        linkTag(tx, "contacts", contact_ids, c.req.param("id"), what),
      );
      return c.json({ ok: true, changed });
    });
  }

  for (const owner of Object.keys(TAG_OWNERS) as TagOwner[]) {
    app.patch(`/${owner}/:id/tags`, async (c) => {
      const links = await readBody(c, z.object({ add: ids.default([]), remove: ids.default([]) }));
      const record = [c.req.param("id")];
      c.var.account.write((tx) => {
        for (const tag of links.add) linkTag(tx, owner, record, tag, "applied");
        for (const tag of links.remove) linkTag(tx, owner, record, tag, "removed");
      });
      return c.json({ ok: true });
    });
  }
}

function customFieldRoutes(app: App): void {
  const options = z.array(text(200).trim().min(1)).max(500).nullish();

  app.get("/custom-fields", (c) => {
    const query = readQuery(c, z.object({ entity_type: z.enum(FIELD_ENTITIES).optional() }));
    return c.json({
      custom_fields: customFields(c.var.account, query.entity_type),
    } satisfies CustomFieldsReply);
  });

  app.post("/custom-fields", async (c) => {
    const field = await readBody(
      c,
      z.object({
        name,
        entity_type: z.enum(FIELD_ENTITIES),
        type: z.enum(FIELD_TYPES),
        options,
        position: position.optional(),
      }),
    );
    return c.json({
      custom_field: c.var.account.write((tx) => createCustomField(tx, field)),
    } satisfies CustomFieldReply);
  });

  app.patch("/custom-fields/:id", async (c) => {
    const patch = await readBody(
      c,
      z.object({ name: name.optional(), options, position: position.optional() }),
    );
    return c.json({
      custom_field: c.var.account.write((tx) => updateCustomField(tx, c.req.param("id"), patch)),
    } satisfies CustomFieldReply);
  });

  app.delete("/custom-fields/:id", (c) => {
    c.var.account.write((tx) => softDelete(tx, "custom_fields", c.req.param("id")));
    return c.json({ ok: true });
  });
}

function savedViewRoutes(app: App): void {
  const fields = {
    name,
    color: color.nullish(),
    filter_json: text(100_000).refine(isJson, "is not valid JSON"),
    position: position.optional(),
  };

  app.get("/saved-views", (c) => {
    const query = readQuery(c, z.object({ entity_type: z.enum(VIEW_ENTITIES).optional() }));
    return c.json({
      saved_views: savedViews(c.var.account, query.entity_type),
    } satisfies SavedViewsReply);
  });

  app.post("/saved-views", async (c) => {
    const { entity_type, ...view } = await readBody(
      c,
      z.object({ ...fields, entity_type: z.enum(VIEW_ENTITIES) }),
    );
    return c.json({
      saved_view: c.var.account.write((tx) => createSavedView(tx, entity_type, view)),
    } satisfies SavedViewReply);
  });

  app.patch("/saved-views/:id", async (c) => {
    const patch = await readBody(c, z.object(fields).partial());
    return c.json({
      saved_view: c.var.account.write((tx) => updateSavedView(tx, c.req.param("id"), patch)),
    } satisfies SavedViewReply);
  });

  app.delete("/saved-views/:id", (c) => {
    c.var.account.write((tx) => softDelete(tx, "saved_views", c.req.param("id")));
    return c.json({ ok: true });
  });
}

function activityRoutes(app: App): void {
  app.get("/activity", (c) => {
    const query = readQuery(
      c,
      z.object({
        contact_id: text(100).optional(),
        company_id: text(100).optional(),
        deal_id: text(100).optional(),
        limit: count(200, 50),
      }),
    );
    const kind = (["contact", "company", "deal"] as const).find((name) => query[`${name}_id`]);
    const id = kind ? query[`${kind}_id`] : null;
    const activity = kind
      ? c.var.account.all<ActivityReply["activity"][number]>(
          `SELECT id, entity_type, entity_id, action, metadata, occurred_at FROM activity
           WHERE entity_type = ? AND entity_id = ?
           UNION
           SELECT id, entity_type, entity_id, action, metadata, occurred_at FROM activity
           WHERE json_extract(metadata, '$.${kind}_id') = ?
           ORDER BY occurred_at DESC LIMIT ?`,
          kind,
          id,
          id,
          query.limit,
        )
      : c.var.account.all<ActivityReply["activity"][number]>(
          `SELECT id, entity_type, entity_id, action, metadata, occurred_at FROM activity
           ORDER BY occurred_at DESC LIMIT ?`,
          query.limit,
        );
    return c.json({ activity } satisfies ActivityReply);
  });
}

function isJson(value: string): boolean {
  try {
    JSON.parse(value);
    return true;
  } catch {
    return false;
  }
}
