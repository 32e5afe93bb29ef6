/** What a backup brings and the account has already, under whatever id. */
import type { Tx } from "../ground/store/account.ts";
import type { Value } from "../ground/store/sqlite.ts";
import type { TableChoice } from "../ground/store/tables.ts";
import type { Translate } from "./backup-rows.ts";

/** The one that is marked so already stays the one. */
const MARKS_OF_ONE = ["is_default", "voice_default", "is_primary"];

/** Only rows of the tables named are matched. Those of all others follow, and point to what is here. */
export function matching(tx: Tx, tables: string[]): Translate {
  const here = new Map<unknown, string>();
  const empty = new Set(tables.filter((table) => !tx.get(`SELECT 1 FROM ${table} LIMIT 1`)));
  return (table, row) => {
    const fields = { ...row };
    const { links, same, names } = tx.tables[table] as TableChoice;
    let isOwn = true;
    for (const column of Object.keys(links)) {
      const id = here.get(fields[column]);
      if (!id) continue;
      fields[column] = id;
      isOwn = false;
    }
    // Filters, steps and the like hold ids within their texts.
    for (const column of Object.keys(names?.columns ?? {})) {
      const text = fields[column];
      if (here.size === 0 || typeof text !== "string") continue;
      fields[column] = text.replace(/"([\w-]{36,100})"/g, (quoted, id) =>
        here.has(id) ? `"${here.get(id)}"` : quoted,
      );
    }
    if (!tables.includes(table)) return fields;
    // Nothing is like it where there was nothing, unless two things of the backup are one here.
    if (empty.has(table) && isOwn && !same) return fields;

    const living = (columns: string[], comparison: string) =>
      tx.get<{ id: string }>(
        `SELECT id FROM ${table} WHERE deleted_at IS NULL
         AND ${columns.map((column) => `${column} ${comparison}`).join(" AND ")}`,
        ...columns.map((column): Value => fields[column]),
      );
    const known =
      (same && living(same, "= ? COLLATE NOCASE")) ??
      // What a record has only once, such as a tag.
      Object.entries(links)
        .filter(([column, { once = [] }]) => fields[column] && once.some((name) => fields[name]))
        .map(([column, { once = [] }]) => living([column, ...once], "IS ?"))
        .find((found) => found);
    if (known) {
      here.set(row.id, known.id);
      return null;
    }
    const [owner] = Object.keys(links).filter((column) => links[column]?.deleted === "goes");
    for (const mark of MARKS_OF_ONE) {
      if (!fields[mark]) continue;
      const among = mark === "is_primary" && owner ? [owner] : [];
      if (living([mark, ...among], "IS ?")) fields[mark] = 0;
    }
    return fields;
  };
}
