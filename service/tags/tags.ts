/** Tags and their links to contacts, companies and deals. */
import { randomUUID } from "node:crypto";
import { z } from "zod";
import type { TagLinkBody, TagRecord, TagReply } from "../../domain/api/tags.ts";
import { TAG_COLORS } from "../../domain/tag-colors.ts";
import { normalized } from "../../domain/text.ts";
import type { App } from "../ground/area.ts";
import { color, idList, name, readBody } from "../ground/http/read.ts";
import { recorded } from "../ground/records/batches.ts";
import { changing, withOthersChanges } from "../ground/records/changes.ts";
import { carryName } from "../ground/records/naming.ts";
import { deleteWidespread } from "../ground/records/widespread.ts";
import { refuse } from "../ground/refusal.ts";
import { deletionStamp, insert, type Tx, update } from "../ground/store/account.ts";
import { withoutEvents } from "../ground/store/acting.ts";
import { change } from "../ground/store/change.ts";
import { inParts } from "../ground/store/parts.ts";
import type { Db } from "../ground/store/sqlite.ts";

interface Owner {
  entity: string;
  table: string;
  links: string;
  column: string;
  /** What the log adds to an entry, so that it shows on the timelines of linked records. */
  related: string;
}

/** The records that carry tags, by the name of their endpoints. */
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

const tagged = z.object({ contact_ids: idList, batch_id: z.uuid().optional() });

export function tagRoutes(app: App): void {
  app.post("/tags", async (c) => {
    const fields = await readBody(c, tag);
    const made = c.var.account.write((tx) => findOrCreateTag(tx, fields.name, fields.color));
    return c.json({ tag: made } satisfies TagReply);
  });

  app.patch("/tags/:id", async (c) => {
    const position = z.number().int().min(0);
    const body = tag.extend({ is_pinned: z.literal([0, 1]), position }).partial();
    const changes = await readBody(c, changing(body));
    const changed = c.var.account.write((tx) => updateTag(tx, c.req.param("id"), changes));
    return c.json({ tag: changed } satisfies TagReply);
  });

  app.delete("/tags/:id", async (c) => {
    await deleteWidespread(c.var.account, "tags", c.req.param("id"));
    return c.json({ ok: true });
  });

  for (const [path, what] of [
    ["bulk-add", "applied"],
    ["bulk-remove", "removed"],
  ] as const) {
    app.post(`/tags/:id/${path}`, async (c) => {
      const { contact_ids, batch_id: batch = randomUUID() } = await readBody(c, tagged);
      const id = c.req.param("id");
      const name = `${what === "applied" ? "Adding" : "Removing"} tags`;
      await inParts(c.var.account, contact_ids, (tx, some) =>
        recorded(tx, { id: batch, name }, () =>
          linkTag(withoutEvents(tx), "contacts", some, id, what),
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

/** SQLite folds ASCII letters only, so names are compared here. Nobody sees whether "é" is one letter or two. */
const plain = (name: string) => normalized(name.trim(), "NFC").toLowerCase();

export function tagNamed(db: Db, name: string): TagRecord | undefined {
  const wanted = plain(name);
  return db
    .all<TagRecord>("SELECT * FROM tags WHERE deleted_at IS NULL")
    .find((tag) => plain(tag.name) === wanted);
}

/** The tag of that name, made when there is none. */
export function findOrCreateTag(tx: Tx, name: string, color = TAG_COLORS.neutral): TagRecord {
  return tagNamed(tx, name) ?? tagById(tx, insert(tx, "tags", { name: name.trim(), color }));
}

function updateTag(
  tx: Tx,
  id: string,
  body: { name?: string; color?: string; is_pinned?: number; position?: number; before?: object },
): TagRecord {
  const patch = withOthersChanges(tagById(tx, id), body);
  const namesake = patch.name ? tagNamed(tx, patch.name) : undefined;
  if (namesake && namesake.id !== id) {
    throw refuse("CONFLICT", `There is already a tag called "${namesake.name}".`);
  }
  if (patch.name) carryName(tx, "tags", id, patch.name);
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

interface TagSource {
  source?: string;
  /** Records that are made with their tags. That they are there is logged already. */
  made?: Set<string>;
}

/** Adds or removes a tag on records. Unknown records and links that are so already are passed over. */
export function linkTag(
  tx: Tx,
  owner: TagOwner,
  recordIds: string[],
  tagId: string,
  what: "applied" | "removed",
  { source, made }: TagSource = {},
): void {
  const { name: tag_name } = tagById(tx, tagId);
  const { entity, table, links, column, related } = TAG_OWNERS[owner];
  const records = tx.all<{ id: string }>(
    `SELECT id, ${related} FROM ${table}
     WHERE id IN (SELECT value FROM json_each(?)) AND deleted_at IS NULL
       AND ${what === "applied" ? "NOT " : ""}EXISTS (
         SELECT 1 FROM ${links} l WHERE l.${column} = ${table}.id AND l.tag_id = ? AND l.deleted_at IS NULL)`,
    JSON.stringify(recordIds),
    tagId,
  );
  if (what === "applied") {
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
    change(tx, {
      entity,
      id,
      action: `tag_${what}`,
      metadata: link,
      event: `tag.${what}`,
      payload: link,
      logged: !made?.has(id),
    });
  }
}
