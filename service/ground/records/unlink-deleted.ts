/**
 * What lives on without a record that is gone for good stops naming it: a contact's deals, or a note that came back with its
 * deal. What has to name it goes as well.
 */
import type { Account, Tx } from "../store/account.ts";
import { writeInChunks } from "../store/chunks.ts";
import type { Db } from "../store/sqlite.ts";
import { entityOf, linksTo } from "../store/tables.ts";
import { isRequired } from "./links.ts";
import type { TablesOf } from "./mentions.ts";

/** In SQL, at the time `?1`. */
export interface Way {
  table: string;
  /** Which rows name the records whose ids are `?2`. */
  names: string;
  /** What becomes of them, one after the other. */
  ends: string[];
}

const THESE = "IN (SELECT value FROM json_each(?2))";

export function waysToLetGo(db: Db & TablesOf, gone: string): Way[] {
  const ways = linksTo(db.tables, gone).flatMap((link) => {
    const { table, column, kind, says = [], spared = () => "0" } = link;
    const goes = link.forgotten || isRequired(db, link);
    const emptied = [column, ...says].map((name) => `${name} = NULL`).join(", ");
    const ends = [
      ...(goes ? [`DELETE FROM ${table} WHERE NOT (${spared("?1")}) AND`] : []),
      `UPDATE ${table} SET ${emptied} WHERE`,
    ];
    const ofKind = kind ? `${kind} = '${entityOf(gone)}' AND` : "";
    return livingAndDeleted(db, table).map((some) => ({
      table,
      names: `${ofKind} ${column} ${THESE} ${some}`,
      ends,
    }));
  });
  return gone === "contacts" ? [...ways, TOLD] : ways;
}

/** It tells their name, number and words. What became of deals and invoices belongs to these. */
const TOLD: Way = {
  table: "activity",
  names: `json_extract(metadata, '$.contact_id') ${THESE}
    AND +entity_type IN ('sms', 'email', 'call', 'task', 'note')`,
  ends: ["DELETE FROM activity WHERE"],
};

export function letGo(tx: Tx, ways: Way[], ids: string[]): void {
  const these = JSON.stringify(ids);
  for (const { names, ends } of ways) {
    for (const end of ends) tx.run(`${end} ${names}`, tx.now, these);
  }
}

const MANY = 500;

/**
 * Ahead of it, while others are served: somebody may have thousands of lines in the log. Less than many stay. `gone` is asked
 * each time, since somebody may bring a record back meanwhile.
 */
export async function letGoOfMany(
  account: Account,
  ways: Way[],
  gone: (db: Db) => string[],
): Promise<void> {
  const now = account.now().toISOString();
  for (const { table, names, ends } of ways) {
    const next = () =>
      account.all<{ place: number }>(
        `SELECT rowid AS place FROM ${table} WHERE ${names} LIMIT ${MANY}`,
        now,
        JSON.stringify(gone(account)),
      );
    for (let rows = next(); rows.length === MANY; rows = next()) {
      await writeInChunks(account, rows, (tx, some) => {
        const these = JSON.stringify(gone(tx));
        // The place of a row that has gone since may be another one's by now.
        const places = JSON.stringify(some.map(({ place }) => place));
        const among = `rowid IN (SELECT value FROM json_each(?3)) AND ${names}`;
        for (const end of ends) tx.run(`${end} ${among}`, now, these, places);
      });
    }
  }
}

/** Apart, since many an index holds the living only. */
function livingAndDeleted(db: Db, table: string): string[] {
  const isMarked = db.get("SELECT 1 FROM pragma_table_info(?) WHERE name = 'deleted_at'", table);
  return isMarked ? ["AND deleted_at IS NULL", "AND deleted_at IS NOT NULL"] : [""];
}
