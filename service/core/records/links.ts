/** Checks the ids by which one record links to another. */
import { refuseField } from "../refusal.ts";
import type { Tx } from "../store/account.ts";
import type { Db } from "../store/sqlite.ts";
import type { Tables } from "../store/tables.ts";

/** Throws if a field links to a record that doesn't exist or is deleted. */
export function checkLinks(tx: Tx, fields: object): void {
  const [lost] = brokenLinks(tx, fields);
  if (lost) throw refuseField(lost, "is no longer there");
}

/**
 * Removes links to deleted records. Use it for automatic changes, which must not fail because a company was deleted
 * meanwhile.
 */
export function withoutDeletedLinks<Fields extends object>(tx: Tx, fields: Fields): Fields {
  const lost = brokenLinks(tx, fields);
  const there = Object.entries(fields).filter(([field]) => !lost.includes(field));
  return Object.fromEntries(there) as Fields;
}

function brokenLinks(tx: Tx, fields: object): string[] {
  return Object.entries(fields).flatMap(([field, id]) => {
    const table = id ? targetOf(tx.tables, field) : undefined;
    const isThere =
      !table || tx.get(`SELECT id FROM ${table} WHERE id = ? AND deleted_at IS NULL`, id);
    return isThere ? [] : [field];
  });
}

/** Finds the table to which a column links. Columns of the same name link to the same table everywhere. */
function targetOf(tables: Tables, column: string): string | undefined {
  for (const { links } of Object.values(tables)) {
    if (Object.hasOwn(links, column)) return links[column]?.to[0];
  }
}

/** True if the column can't be null, so that its row can't exist without the linked one. */
export function isRequired(db: Db, { table, column }: { table: string; column: string }): boolean {
  return (
    db.get(`SELECT 1 FROM pragma_table_info('${table}') WHERE name = ? AND "notnull"`, column) !==
    undefined
  );
}
