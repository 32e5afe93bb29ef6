/** Removes duplicates after a restore. For example, a contact may have got the same tag again before the old one was restored. */
import type { Db } from "../store/sqlite.ts";
import type { TablesOf } from "./mentions.ts";

/**
 * Keeps one of several equal rows: the one that was there already, otherwise the first of the restored ones. If only one
 * linked record was restored, such as a tag, `thing` is its column: `tag_id`.
 */
export function deleteDuplicates(
  tx: Db & TablesOf,
  table: string,
  back: string[],
  thing?: string,
): void {
  for (const [column, { once = [] }] of Object.entries(tx.tables[table]?.links ?? {})) {
    if (once.length === 0 || (thing && !once.includes(thing))) continue;
    const equal = [column, ...once].map((name) => `AND twin.${name} IS ${table}.${name}`).join(" ");
    const among = "IN (SELECT value FROM json_each(?1))";
    tx.run(
      `DELETE FROM ${table} WHERE id ${among} AND deleted_at IS NULL AND EXISTS (
         SELECT 1 FROM ${table} twin WHERE twin.deleted_at IS NULL ${equal}
           AND (twin.id < ${table}.id OR (twin.id > ${table}.id AND twin.id NOT ${among})))`,
      JSON.stringify(back),
    );
  }
}
