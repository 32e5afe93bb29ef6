/**
 * Creates and removes example records. Records that the user has used stay. The others are removed completely, even
 * from the activity log.
 */
import type { z } from "zod";
import { readSetting, writeSetting } from "../core/settings/stored.ts";
import type { Tx } from "../core/store/account.ts";
import type { Db } from "../core/store/sqlite.ts";
import { cascadingLinks, entityOf, linksTo } from "../core/store/tables.ts";
import { EXAMPLES, uneditedPeople } from "./example-people.ts";
import { createExamples } from "./examples.ts";

type Examples = z.infer<typeof EXAMPLES.schema>;

const examplesIn = (db: Db) => readSetting(db, EXAMPLES.key, EXAMPLES.schema);

interface ExampleTable {
  table: "notes" | "tasks" | "deals" | "contacts" | "companies";
  /** The column by which other tables refer to the record. */
  column?: string;
}

/** In the order in which they are removed, so that a record that others still refer to can stay. */
const TABLES: ExampleTable[] = [
  { table: "notes" },
  { table: "tasks" },
  { table: "deals", column: "deal_id" },
  { table: "contacts", column: "contact_id" },
  { table: "companies", column: "company_id" },
];

/** Entries in these tables don't mean that a record is used. */
const HISTORY = ["activity", "events"];

export function seedExamples(tx: Tx): void {
  if (countUnusedContacts(tx) > 0) return;
  const stayed = [...uneditedPeople(tx)];
  writeSetting(tx, EXAMPLES.key, { made_at: tx.now, ...createExamples(tx), stayed });
}

/** Counts the example contacts that the user hasn't used. */
export function countUnusedContacts(db: Db): number {
  const made = examplesIn(db);
  const contacts = TABLES.find(({ table }) => table === "contacts") as ExampleTable;
  return made?.contacts.filter((id) => isUnused(db, made, contacts, id)).length ?? 0;
}

/** The examples that can have a stage or a status. */
export function exampleIds(db: Db): string[] {
  const { deals = [], contacts = [] } = examplesIn(db) ?? {};
  return [...deals, ...contacts];
}

export function removeExamples(tx: Tx): number {
  const made = examplesIn(tx);
  if (!made || made.contacts.length === 0) return made?.removed ?? 0;
  let removed = 0;
  for (const exampleTable of TABLES) {
    const { table } = exampleTable;
    const links = linksTo(tx.tables, table).filter((link) => !HISTORY.includes(link.table));
    for (const id of made[table]) {
      const isReferredTo = links.some((link) =>
        tx.get(`SELECT 1 FROM ${link.table} WHERE ${link.column} = ? AND deleted_at IS NULL`, id),
      );
      if (isReferredTo || !isUnused(tx, made, exampleTable, id)) continue;
      for (const part of cascadingLinks(tx.tables, table))
        tx.run(`DELETE FROM ${part.table} WHERE ${part.column} = ?`, id);
      const entity = entityOf(table);
      tx.run("DELETE FROM activity WHERE entity_type = ? AND entity_id = ?", entity, id);
      removed += tx.run(`DELETE FROM ${table} WHERE id = ?`, id);
    }
  }
  writeSetting(tx, EXAMPLES.key, {
    made_at: made.made_at,
    removed,
    stayed: [...uneditedPeople(tx)],
  });
  return removed;
}

/** True if nobody has changed the record, and no event refers to it since it was created. */
function isUnused(db: Db, { made_at }: Examples, { table, column }: ExampleTable, id: string) {
  const since = (condition: string) =>
    `AND NOT EXISTS (SELECT 1 FROM activity WHERE ${condition} AND occurred_at > ?1)`;
  const about = column ? since(`json_extract(metadata, '$.${column}') = ?2`) : "";
  const row = db.get(
    `SELECT 1 FROM ${table} WHERE id = ?2 AND deleted_at IS NULL AND updated_at <= ?1
       ${since(`entity_type = '${entityOf(table)}' AND entity_id = ?2`)} ${about}`,
    made_at,
    id,
  );
  return row !== undefined;
}
