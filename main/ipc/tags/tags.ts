import { tags } from "../../../bridge/contract/tags.ts";
import type { TagRecord, TagReply } from "../../../domain/api/tags.ts";
import { normalizeTagColor, TAG_COLORS } from "../../../domain/tag-colors.ts";
import { cloudDb } from "../../account/cloud-db.ts";
import { longWork } from "../../account/long-work.ts";
import { workerApi } from "../../account/worker-api.ts";
import { type Endpoint, serve } from "../endpoint.ts";

const BULK_TAG_CHUNK = 1_000;

const tagPath = (id: string) => `/tags/${encodeURIComponent(id)}`;

async function patchTag(id: string, body: object): Promise<TagRecord> {
  return (await workerApi<TagReply>(tagPath(id), { method: "PATCH", body })).tag;
}

async function changeContactTags(path: string, ids: string[], batch_id?: string): Promise<void> {
  async function run() {
    for (let at = 0; at < ids.length; at += BULK_TAG_CHUNK) {
      const contact_ids = ids.slice(at, at + BULK_TAG_CHUNK);
      await workerApi(path, { method: "POST", body: { contact_ids, batch_id } });
    }
  }
  const description = `changing the tags of ${ids.length.toLocaleString("en")} contacts`;
  await (ids.length > BULK_TAG_CHUNK ? longWork(description, run) : run());
}

export function registerTagHandlers(endpoint: Endpoint): void {
  serve(endpoint, tags, {
    list: () =>
      cloudDb.select<TagRecord>("tags", {
        orderBy: "is_pinned DESC, CASE WHEN is_pinned = 1 THEN position END, folded(name)",
      }),
    usage: async () =>
      cloudDb.raw(
        `SELECT t.id,
           (SELECT count(*) FROM contact_tags l WHERE l.tag_id = t.id AND l.deleted_at IS NULL) AS contact_count,
           (SELECT count(*) FROM deal_tags l WHERE l.tag_id = t.id AND l.deleted_at IS NULL) AS deal_count
         FROM tags t WHERE t.user_id = ? AND t.deleted_at IS NULL`,
        [await cloudDb.getUserId()],
      ),
    async create({ name, color }) {
      const newName = (name ?? "").trim();
      if (!newName) throw new Error("Tag name is required");
      const before = await cloudDb.select<TagRecord>("tags");
      const existing = before.find((tag) => tag.name.toLowerCase() === newName.toLowerCase());
      if (existing) return { ...existing, created: false };
      const body = { name: newName, color: normalizeTagColor(color) ?? TAG_COLORS.neutral };
      const { tag } = await workerApi<TagReply>("/tags", { method: "POST", body });
      return { ...tag, created: true };
    },
    async update(id, fields) {
      const [name, color] = [fields.name?.trim(), normalizeTagColor(fields.color)];
      const body = { ...(name ? { name } : {}), ...(color ? { color } : {}) };
      if (Object.keys(body).length > 0) return patchTag(id, { ...body, before: fields.before });
      const [tag] = await cloudDb.select<TagRecord>("tags", { where: { id } });
      return tag ?? null;
    },
    bulkAddToContacts: (ids, tag, batch) =>
      changeContactTags(`${tagPath(tag)}/bulk-add`, ids, batch),
    bulkRemoveFromContacts: (ids, tag, batch) =>
      changeContactTags(`${tagPath(tag)}/bulk-remove`, ids, batch),
    async setPinned(id, pinned) {
      if (!pinned) return patchTag(id, { is_pinned: 0, position: 0 });
      const others = await cloudDb.select<TagRecord>("tags", { where: { is_pinned: 1 } });
      const last = Math.max(0, ...others.map((tag) => tag.position));
      return patchTag(id, { is_pinned: 1, position: last + 1 });
    },
    async reorder(ids) {
      for (const [i, id] of ids.entries()) await patchTag(id, { is_pinned: 1, position: i + 1 });
    },
  });
}
