/** Tags and their links to contacts, companies and deals. */
import type { TagRecord } from "../../domain/api/tags.ts";
import { refuse } from "../http/refusal.ts";
import { deletionStamp, insert, type Tx, update } from "../store/account.ts";
import { change } from "../store/change.ts";
import type { Db } from "../store/sqlite.ts";

interface Owner {
  entity: string;
  table: string;
  links: string;
  column: string;
  /** What the log adds to an entry, so that it shows on the timelines of linked records. */
  related: string;
}

/** The records that carry tags, by the name of their endpoints. */
export const TAG_OWNERS = {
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

export const DEFAULT_TAG_COLOR = "#A1A1AA";

export function tagById(db: Db, id: string): TagRecord {
  const tag = db.get<TagRecord>("SELECT * FROM tags WHERE id = ? AND deleted_at IS NULL", id);
  if (!tag) throw refuse("NOT_FOUND", "This tag is no longer there.");
  return tag;
}

/** SQLite folds ASCII letters only, so names are compared here. */
function tagNamed(db: Db, name: string): TagRecord | undefined {
  const wanted = name.trim().toLowerCase();
  return db
    .all<TagRecord>("SELECT * FROM tags WHERE deleted_at IS NULL")
    .find((tag) => tag.name.toLowerCase() === wanted);
}

/** The tag of that name, made when there is none. */
export function findOrCreateTag(tx: Tx, name: string, color = DEFAULT_TAG_COLOR): TagRecord {
  return tagNamed(tx, name) ?? tagById(tx, insert(tx, "tags", { name: name.trim(), color }));
}

export function updateTag(
  tx: Tx,
  id: string,
  patch: { name?: string; color?: string; is_pinned?: number; position?: number },
): TagRecord {
  tagById(tx, id);
  const namesake = patch.name ? tagNamed(tx, patch.name) : undefined;
  if (namesake && namesake.id !== id) {
    throw refuse("CONFLICT", `There is already a tag called "${namesake.name}".`);
  }
  update(tx, "tags", id, patch);
  return tagById(tx, id);
}

export function deleteTag(tx: Tx, id: string): void {
  const stamp = deletionStamp(tx);
  tx.run("UPDATE tags SET deleted_at = ? WHERE id = ? AND deleted_at IS NULL", stamp, id);
  for (const { links } of Object.values(TAG_OWNERS)) {
    tx.run(
      `UPDATE ${links} SET deleted_at = ?, updated_at = ? WHERE tag_id = ? AND deleted_at IS NULL`,
      stamp,
      tx.now,
      id,
    );
  }
}

type LinkChange = "applied" | "removed";

/** Adds or removes a tag on records. Unknown records and links that are so already are passed over. */
export function linkTag(
  tx: Tx,
  owner: TagOwner,
  recordIds: string[],
  tagId: string,
  what: LinkChange,
  source?: string,
): number {
  const tag = tagById(tx, tagId);
  const { entity, table, links, column, related } = TAG_OWNERS[owner];
  const records = tx.all<{ id: string }>(
    `SELECT id, ${related} FROM ${table}
     WHERE id IN (SELECT value FROM json_each(?)) AND deleted_at IS NULL
       AND ${what === "applied" ? "NOT " : ""}EXISTS (
         SELECT 1 FROM ${links} l WHERE l.${column} = ${table}.id AND l.tag_id = ? AND l.deleted_at IS NULL)`,
    JSON.stringify(recordIds),
    tagId,
  );
  for (const { id, ...linked } of records) {
    if (what === "applied") insert(tx, links, { [column]: id, tag_id: tagId });
    else {
      tx.run(
        `UPDATE ${links} SET deleted_at = ?, updated_at = ?
         WHERE ${column} = ? AND tag_id = ? AND deleted_at IS NULL`,
        deletionStamp(tx),
        tx.now,
        id,
        tagId,
      );
    }
    change(tx, {
      entity,
      id,
      action: `tag_${what}`,
      metadata: { ...linked, tag_id: tagId, tag_name: tag.name, ...(source ? { source } : {}) },
      event: `tag.${what}`,
    });
  }
  return records.length;
}

/** The living tags of one record, by name. */
export function tagsOf(db: Db, owner: TagOwner, recordId: string): TagRecord[] {
  const { links, column } = TAG_OWNERS[owner];
  return db.all<TagRecord>(
    `SELECT t.* FROM ${links} l JOIN tags t ON t.id = l.tag_id AND t.deleted_at IS NULL
     WHERE l.${column} = ? AND l.deleted_at IS NULL ORDER BY t.name COLLATE NOCASE`,
    recordId,
  );
}
