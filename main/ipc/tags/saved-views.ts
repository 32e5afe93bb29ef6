/** Saved views are filters with a name. Each is returned with the number of its contacts. */
import { type SavedView, savedViews } from "../../../bridge/contract/tags.ts";
import {
  type SavedViewRecord,
  type SavedViewReply,
  type SavedViewsReply,
  viewEntity,
} from "../../../domain/api/tags.ts";
import { cloudDb } from "../../account/cloud-db.ts";
import { workerApi } from "../../account/worker-api.ts";
import { uploadLegacyRows } from "../../store/legacy-upload.ts";
import { definedFields } from "../defined-fields.ts";
import { type Endpoint, serve } from "../endpoint.ts";

const viewPath = (id: string) => `/saved-views/${encodeURIComponent(id)}`;

const toSavedView = (view: SavedViewRecord): SavedView => ({ ...view, entity: view.entity_type });

async function fetchViews(entity?: string): Promise<SavedViewRecord[]> {
  const query = { entity_type: entity && viewEntity(entity) };
  return (await workerApi<SavedViewsReply>("/saved-views", { query })).saved_views ?? [];
}

function tagNameOf({ filter_json }: SavedViewRecord): string | null {
  try {
    const name = JSON.parse(filter_json)?.tagName;
    return typeof name === "string" && name ? name : null;
  } catch {
    return null;
  }
}

/** If this fails, the views are still useful without counts. */
async function countContactsByTag(names: string[]): Promise<Map<string, number>> {
  if (names.length === 0) return new Map();
  const rows = await cloudDb
    .raw<{ name: string; n: number }>(
      `SELECT t.name, count(DISTINCT c.id) AS n FROM tags t
       CROSS JOIN contact_tags l ON l.tag_id = t.id AND l.deleted_at IS NULL
       CROSS JOIN contacts c ON c.id = l.contact_id AND c.deleted_at IS NULL
       WHERE t.user_id = ? AND t.deleted_at IS NULL AND t.name IN (SELECT value FROM json_each(?))
       GROUP BY t.name`,
      [await cloudDb.getUserId(), JSON.stringify(names)],
    )
    .catch(() => []);
  return new Map(rows.map((row) => [row.name, row.n]));
}

function assertView({ name, entity, filter_json }: Record<string, unknown>): void {
  const isText = (value: unknown) => typeof value === "string" && value.trim() !== "";
  if (!isText(name)) throw new Error("View name is required");
  if (!isText(entity)) {
    throw new Error('A saved view requires an entity ("contact", "company", "deal", or "task").');
  }
  if (!isText(filter_json)) {
    throw new Error("A saved view requires filter_json (a JSON string of filter conditions).");
  }
  try {
    JSON.parse(filter_json as string);
  } catch {
    throw new Error("filter_json must be valid JSON.");
  }
}

export function registerSavedViewsHandlers(endpoint: Endpoint): void {
  serve(endpoint, savedViews, {
    async list(entity) {
      await uploadLegacyRows("saved_views");
      const listed = await fetchViews(entity);
      const names = listed.map(tagNameOf).filter((name) => name !== null);
      const counts = await countContactsByTag([...new Set(names)]);
      return listed.map((view) => ({
        ...toSavedView(view),
        count: counts.get(tagNameOf(view) ?? "") ?? 0,
      }));
    },
    async create(fields) {
      assertView({ ...fields });
      const { name, entity, color = null, filter_json } = fields;
      const last = Math.max(
        0,
        ...(await fetchViews(entity)).map((view) => Number(view.position) || 0),
      );
      const reply = await workerApi<SavedViewReply>("/saved-views", {
        method: "POST",
        userInput: fields,
        body: {
          entity_type: viewEntity(entity),
          name: name.trim(),
          color,
          filter_json,
          position: last + 1,
        },
      });
      return toSavedView(reply.saved_view);
    },
    async update(id, patch) {
      const body = definedFields(patch, ["name", "color", "filter_json", "position"]);
      if (Object.keys(body).length === 0) {
        const view = (await fetchViews()).find((candidate) => candidate.id === id);
        return view ? toSavedView(view) : null;
      }
      const reply = await workerApi<SavedViewReply>(viewPath(id), {
        method: "PATCH",
        body: { ...body, before: patch.before },
      });
      return toSavedView(reply.saved_view);
    },
  });
}
