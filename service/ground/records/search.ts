/**
 * What searches look at, kept beside each record: its names, and apart from them the rest, folded, so that accents and
 * capitals don't matter. Whoever writes a record or its addresses refreshes them.
 */
import { foldText } from "../../../domain/text.ts";
import type { Db } from "../store/sqlite.ts";

export interface Searchable {
  table: string;
  /** Columns that a quick search may find. */
  names: string[];
  /** Columns that only the search of a list looks at, besides the addresses. */
  details: string[];
  addresses: { table: string; column: string };
  phones?: string[];
}

type Texts = Record<string, string | null | undefined>;

/** What a record's row keeps for searches. A new record brings it along and has no places yet. */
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

/** Whether searches look at any of the columns that change. */
export function isSearched({ names, details, phones = [] }: Searchable, changes: object): boolean {
  return [...names, ...details, ...phones].some((name) => name in changes);
}

/** Of the records named, or of all. */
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
