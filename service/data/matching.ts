/** Finds the records of a backup that the account already has, perhaps under other ids. */
import type { Tx } from "../core/store/account.ts";
import type { Value } from "../core/store/sqlite.ts";
import type { TableChoice } from "../core/store/tables.ts";
import type { Translate } from "./backup-rows.ts";

/** Only one row may have these. If the account has one, that one keeps the flag. */
const EXCLUSIVE_FLAGS = ["is_default", "voice_default", "is_primary"];

/** Looks for duplicates in `tables` only. Rows of all tables are changed to point to the records that exist here. */
export function matchExisting(tx: Tx, tables: string[]): Translate {
  const idHere = new Map<unknown, string>();
  const empty = new Set(tables.filter((table) => !tx.get(`SELECT 1 FROM ${table} LIMIT 1`)));
  return (table, row) => {
    const fields = { ...row };
    const { links, same: uniqueColumns, names } = tx.tables[table] as TableChoice;
    let pointsToNothingHere = true;
    for (const column of Object.keys(links)) {
      const id = idHere.get(fields[column]);
      if (!id) continue;
      fields[column] = id;
      pointsToNothingHere = false;
    }
    // Filters, workflow steps and the like hold ids within their JSON.
    for (const column of Object.keys(names?.columns ?? {})) {
      const text = fields[column];
      if (idHere.size === 0 || typeof text !== "string") continue;
      fields[column] = text.replace(/"([\w-]{36,100})"/g, (quoted, id) =>
        idHere.has(id) ? `"${idHere.get(id)}"` : quoted,
      );
    }
    if (!tables.includes(table)) return fields;
    // An empty table can't hold a duplicate, unless two records of the backup have become one here.
    if (empty.has(table) && pointsToNothingHere && !uniqueColumns) return fields;

    const findActive = (columns: string[], comparison: string) =>
      tx.get<{ id: string }>(
        `SELECT id FROM ${table} WHERE deleted_at IS NULL
         AND ${columns.map((column) => `${column} ${comparison}`).join(" AND ")}`,
        ...columns.map((column): Value => fields[column]),
      );
    const duplicate =
      (uniqueColumns && findActive(uniqueColumns, "= ? COLLATE NOCASE")) ??
      // Things that a record can have only once, such as a tag.
      Object.entries(links)
        .filter(([column, { once = [] }]) => fields[column] && once.some((name) => fields[name]))
        .map(([column, { once = [] }]) => findActive([column, ...once], "IS ?"))
        .find((found) => found);
    if (duplicate) {
      idHere.set(row.id, duplicate.id);
      return null;
    }
    const [owner] = Object.keys(links).filter((column) => links[column]?.deleted === "goes");
    for (const flag of EXCLUSIVE_FLAGS) {
      if (!fields[flag]) continue;
      const scope = flag === "is_primary" && owner ? [owner] : [];
      if (findActive([flag, ...scope], "IS ?")) fields[flag] = 0;
    }
    return fields;
  };
}
