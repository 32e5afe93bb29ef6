/** What a record has only once, such as a tag, may have been given to it again before it came back. */
import type { Db } from "../store/sqlite.ts";
import type { TablesOf } from "./mentions.ts";

/**
 * Of equal rows one stays: the one that was there, else the first of those that came back. `thing` is the column of what
 * alone has come back, such as `tag_id`.
 */
export function dropTwins(tx: Db & TablesOf, table: string, back: string[], thing?: string): void {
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
