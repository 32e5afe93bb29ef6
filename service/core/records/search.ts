/**
 * Keeps the columns that searches use up to date. Each record has one with its names and one with all other details, both
 * without accents and capitals. After changing a record or its addresses, update them.
 */
import { foldText } from "../../../domain/text.ts";
import type { Db } from "../store/sqlite.ts";

export interface Searchable {
  table: string;
  /** Columns that a quick search may find. */
  names: string[];
  /** Columns that only the search within a list finds. It finds the addresses too. */
  details: string[];
  addresses: { table: string; column: string };
  phones?: string[];
}

type Texts = Record<string, string | null | undefined>;

/** Returns the values of a record's search columns. `places` is the text of its addresses; a new record has none. */
export function searchColumns(
  { names, details, phones = [] }: Searchable,
  record: Texts,
  places?: string | null,
): Texts {
  return {
    searchable_text: foldText(...names.map((name) => record[name])),
    searchable_details: foldText(...details.map((name) => record[name]), places),
    ...Object.fromEntries(
      phones.map((phone) => [`${phone}_digits`, record[phone]?.replace(/\D/g, "") || null]),
    ),
  };
}

/** True if any of the changed columns is used by searches. */
export function isSearched({ names, details, phones = [] }: Searchable, changes: object): boolean {
  return [...names, ...details, ...phones].some((name) => name in changes);
}

/** Updates the search columns of the given records, or of all. */
export function refreshSearch(db: Db, what: Searchable, ids?: string[]): void {
  const { table, names, details, addresses, phones = [] } = what;
  const rows = db.all<Texts>(
    `SELECT r.id, ${[...names, ...details, ...phones].map((name) => `r.${name}`).join(", ")},
       (SELECT group_concat(concat_ws(' ', street, city, province, postal_code, country), char(10))
        FROM ${addresses.table} a WHERE a.${addresses.column} = r.id AND a.deleted_at IS r.deleted_at) AS places
     FROM ${table} r ${ids ? "WHERE r.id IN (SELECT value FROM json_each(?))" : ""}`,
    ...(ids ? [JSON.stringify(ids)] : []),
  );
  for (const row of rows) {
    const derived = searchColumns(what, row, row.places);
    const columns = Object.keys(derived);
    db.run(
      `UPDATE ${table} SET ${columns.map((name) => `${name} = ?`).join(", ")} WHERE id = ?`,
      ...Object.values(derived),
      row.id,
    );
  }
}
