/** Tags and their links to contacts, companies and deals. */
import { randomUUID } from "node:crypto";
import { z } from "zod";
import type { TagLinkBody, TagRecord, TagReply } from "../../domain/api/tags.ts";
import { TAG_COLORS } from "../../domain/tag-colors.ts";
import { safeNormalize } from "../../domain/text.ts";
import type { App } from "../core/area.ts";
import { color, idList, name, readBody } from "../core/http/read.ts";
import { mergeWithStored, withBefore } from "../core/records/changes.ts";
import { rowsAddedBy, withUndo } from "../core/records/undo.ts";
import { renameUses } from "../core/records/uses.ts";
import { deleteWidespread } from "../core/records/widespread.ts";
import { refuse } from "../core/refusal.ts";
import { deletionStamp, insert, type Tx, update } from "../core/store/account.ts";
import { withoutEvents } from "../core/store/acting.ts";
import { recordChange } from "../core/store/change.ts";
import { writeInChunks } from "../core/store/chunks.ts";
import type { Db } from "../core/store/sqlite.ts";

interface Owner {
  entity: string;
  table: string;
  links: string;
  column: string;
  /** Columns for the log entry, so that the timelines of linked records show it. */
  related: string;
}

/** The kinds of records that have tags, by the path of their endpoints. */
const TAG_OWNERS = {
  contacts: {
    entity: "contact",
    table: "contacts",
    links: "contact_tags",
    column: "contact_id",
    related: "id AS contact_id",
  },
  companies: {
    entity: "company",
    table: "companies",
    links: "company_tags",
    column: "company_id",
    related: "id AS company_id",
  },
  deals: {
    entity: "deal",
    table: "deals",
    links: "deal_tags",
    column: "deal_id",
    related: "id AS deal_id, contact_id, company_id",
  },
} satisfies Record<string, Owner>;

export type TagOwner = keyof typeof TAG_OWNERS;

const tag = z.object({ name: name(), color: color.optional() });

const taggedContacts = z.object({ contact_ids: idList, batch_id: z.uuid().optional() });

/** The name of the batch when many contacts get tags. */
export const ADDING_TAGS = "Adding tags";

export function tagRoutes(app: App): void {
  app.post("/tags", async (c) => {
    const fields = await readBody(c, tag);
    const made = c.var.account.write((tx) => findOrCreateTag(tx, fields.name, fields.color));
    return c.json({ tag: made } satisfies TagReply);
  });

  app.patch("/tags/:id", async (c) => {
    const position = z.number().int().min(0);
    const body = tag.extend({ is_pinned: z.literal([0, 1]), position }).partial();
    const changes = await readBody(c, withBefore(body));
    const changed = c.var.account.write((tx) => updateTag(tx, c.req.param("id"), changes));
    return c.json({ tag: changed } satisfies TagReply);
  });

  app.delete("/tags/:id", async (c) => {
    await deleteWidespread(c.var.account, "tags", c.req.param("id"));
    return c.json({ ok: true });
  });

  for (const [path, action] of [
    ["bulk-add", "applied"],
    ["bulk-remove", "removed"],
  ] as const) {
    app.post(`/tags/:id/${path}`, async (c) => {
      const { contact_ids, batch_id: batch = randomUUID() } = await readBody(c, taggedContacts);
      const id = c.req.param("id");
      const name = action === "applied" ? ADDING_TAGS : "Removing tags";
      await writeInChunks(c.var.account, contact_ids, (tx, ids) =>
        withUndo(tx, { id: batch, name }, () =>
          linkTag(withoutEvents(tx), "contacts", ids, id, action),
        ),
      );
      return c.json({ ok: true });
    });
  }
  for (const owner of Object.keys(TAG_OWNERS) as TagOwner[]) {
    app.patch(`/${owner}/:id/tags`, async (c) => {
      const links = await readBody(c, z.object({ add: idList, remove: idList }).partial());
      c.var.account.write((tx) => changeTags(tx, owner, c.req.param("id"), links));
      return c.json({ ok: true });
    });
  }
}

function tagById(db: Db, id: string): TagRecord {
  const tag = db.get<TagRecord>("SELECT * FROM tags WHERE id = ? AND deleted_at IS NULL", id);
  if (!tag) throw refuse("NOT_FOUND", "This tag is no longer there.");
  return tag;
}

/** SQLite ignores the case of ASCII letters only, so names are compared here. "é" may be one character or two. */
const foldName = (name: string) => safeNormalize(name.trim(), "NFC").toLowerCase();

export function tagNamed(db: Db, name: string): TagRecord | undefined {
  const wanted = foldName(name);
  return db
    .all<TagRecord>("SELECT * FROM tags WHERE deleted_at IS NULL")
    .find((tag) => foldName(tag.name) === wanted);
}

export function findOrCreateTag(tx: Tx, name: string, color = TAG_COLORS.neutral): TagRecord {
  return tagNamed(tx, name) ?? tagById(tx, insert(tx, "tags", { name: name.trim(), color }));
}

function updateTag(
  tx: Tx,
  id: string,
  body: { name?: string; color?: string; is_pinned?: number; position?: number; before?: object },
): TagRecord {
  const patch = mergeWithStored(tagById(tx, id), body);
  const namesake = patch.name ? tagNamed(tx, patch.name) : undefined;
  if (namesake && namesake.id !== id) {
    throw refuse("CONFLICT", `There is already a tag called "${namesake.name}".`);
  }
  if (patch.name) renameUses(tx, "tags", id, patch.name);
  update(tx, "tags", id, patch);
  return tagById(tx, id);
}

function changeTags(
  tx: Tx,
  owner: TagOwner,
  id: string,
  { add = [], remove = [] }: TagLinkBody,
): void {
  const { entity, table } = TAG_OWNERS[owner];
  if (!tx.get(`SELECT id FROM ${table} WHERE id = ? AND deleted_at IS NULL`, id)) {
    throw refuse("NOT_FOUND", `This ${entity} is no longer there.`);
  }
  for (const tagId of add) linkTag(tx, owner, [id], tagId, "applied");
  for (const tagId of remove) linkTag(tx, owner, [id], tagId, "removed");
}

export interface TaggedContact {
  contact_id: string;
  tag_id: string;
  tag_name: string;
}

/** Returns the tags that contacts have got by a bulk change, in this order. */
export const tagsAddedBy = (db: Db, batch: string, max: number): TaggedContact[] =>
  db.all(
    `SELECT l.contact_id, l.tag_id, t.name AS tag_name
     FROM contact_tags l JOIN tags t ON t.id = l.tag_id JOIN contacts c ON c.id = l.contact_id
     WHERE l.id IN (SELECT value FROM json_each(?))
       AND l.deleted_at IS NULL AND t.deleted_at IS NULL AND c.deleted_at IS NULL ORDER BY l.rowid`,
    JSON.stringify(rowsAddedBy(db, batch, "contact_tags", max)),
  );

interface TagSource {
  source?: string;
  /** Records that were created with their tags. Their log entry for the creation is enough. */
  newIds?: Set<string>;
}

/** Skips unknown records, and those that have or lack the tag already. */
export function linkTag(
  tx: Tx,
  owner: TagOwner,
  recordIds: string[],
  tagId: string,
  action: "applied" | "removed",
  { source, newIds }: TagSource = {},
): void {
  const { name: tag_name } = tagById(tx, tagId);
  const { entity, table, links, column, related } = TAG_OWNERS[owner];
  const records = tx.all<{ id: string }>(
    `SELECT id, ${related} FROM ${table}
     WHERE id IN (SELECT value FROM json_each(?)) AND deleted_at IS NULL
       AND ${action === "applied" ? "NOT " : ""}EXISTS (
         SELECT 1 FROM ${links} l WHERE l.${column} = ${table}.id AND l.tag_id = ? AND l.deleted_at IS NULL)`,
    JSON.stringify(recordIds),
    tagId,
  );
  if (action === "applied") {
    for (const { id } of records) insert(tx, links, { [column]: id, tag_id: tagId });
  } else if (records.length > 0) {
    tx.run(
      `UPDATE ${links} SET deleted_at = ?, updated_at = ?
       WHERE tag_id = ? AND deleted_at IS NULL AND ${column} IN (SELECT value FROM json_each(?))`,
      deletionStamp(tx),
      tx.now,
      tagId,
      JSON.stringify(records.map(({ id }) => id)),
    );
  }
  for (const { id, ...linked } of records) {
    const link = { ...linked, tag_id: tagId, tag_name, ...(source ? { source } : {}) };
    recordChange(tx, {
      entity,
      id,
      action: `tag_${action}`,
      metadata: link,
      event: `tag.${action}`,
      payload: link,
      logged: !newIds?.has(id),
    });
  }
}
