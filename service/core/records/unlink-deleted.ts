/**
 * Removes the links to records that are deleted for good, such as that of a deal to its contact. If a row can't exist without
 * the link, the row is deleted too.
 */
import type { Account, Tx } from "../store/account.ts";
import { writeInChunks } from "../store/chunks.ts";
import type { Db } from "../store/sqlite.ts";
import { entityOf, linksTo } from "../store/tables.ts";
import { isRequired } from "./links.ts";
import type { TablesOf } from "./mentions.ts";

/** How to remove the links in one table, in SQL. `?1` is the present time. */
export interface UnlinkRule {
  table: string;
  /** The condition for rows that link to the records with the ids `?2`. */
  condition: string;
  /** The beginnings of the statements to run, in this order. The condition follows. */
  statements: string[];
}

const THESE = "IN (SELECT value FROM json_each(?2))";

export function unlinkRules(db: Db & TablesOf, gone: string): UnlinkRule[] {
  const rules = linksTo(db.tables, gone).flatMap((link) => {
    const { table, column, kind, says = [], spared = () => "0" } = link;
    const goes = link.forgotten || isRequired(db, link);
    const emptied = [column, ...says].map((name) => `${name} = NULL`).join(", ");
    const statements = [
      ...(goes ? [`DELETE FROM ${table} WHERE NOT (${spared("?1")}) AND`] : []),
      `UPDATE ${table} SET ${emptied} WHERE`,
    ];
    const ofKind = kind ? `${kind} = '${entityOf(gone)}' AND` : "";
    return livingAndDeleted(db, table).map((living) => ({
      table,
      condition: `${ofKind} ${column} ${THESE} ${living}`,
      statements,
    }));
  });
  return gone === "contacts" ? [...rules, LOG_OF_CONTACT] : rules;
}

/**
 * These lines contain the contact's name, number and words. Lines about deals and invoices stay, because they belong to
 * those.
 */
const LOG_OF_CONTACT: UnlinkRule = {
  table: "activity",
  condition: `json_extract(metadata, '$.contact_id') ${THESE}
    AND +entity_type IN ('sms', 'email', 'call', 'task', 'note')`,
  statements: ["DELETE FROM activity WHERE"],
};

export function unlinkDeleted(tx: Tx, rules: UnlinkRule[], ids: string[]): void {
  const these = JSON.stringify(ids);
  for (const { condition, statements } of rules) {
    for (const statement of statements) tx.run(`${statement} ${condition}`, tx.now, these);
  }
}

const BATCH_SIZE = 500;

/**
 * Removes most of the links in chunks, so that other requests are served in between, because a contact may have thousands of
 * lines in the log. Leaves less than one batch in each table, for `unlinkDeleted`. Calls `gone` each time, because somebody may
 * restore a record meanwhile.
 */
export async function unlinkMostDeleted(
  account: Account,
  rules: UnlinkRule[],
  gone: (db: Db) => string[],
): Promise<void> {
  const now = account.now().toISOString();
  for (const { table, condition, statements } of rules) {
    const next = () =>
      account.all<{ place: number }>(
        `SELECT rowid AS place FROM ${table} WHERE ${condition} LIMIT ${BATCH_SIZE}`,
        now,
        JSON.stringify(gone(account)),
      );
    for (let rows = next(); rows.length === BATCH_SIZE; rows = next()) {
      await writeInChunks(account, rows, (tx, chunk) => {
        const these = JSON.stringify(gone(tx));
        // The condition is checked again, because the `rowid` of a deleted row may belong to another one by now.
        const places = JSON.stringify(chunk.map(({ place }) => place));
        const among = `rowid IN (SELECT value FROM json_each(?3)) AND ${condition}`;
        for (const statement of statements) tx.run(`${statement} ${among}`, now, these, places);
      });
    }
  }
}

/** Returns separate conditions for deleted and other rows, because many indexes contain only rows that aren't deleted. */
function livingAndDeleted(db: Db, table: string): string[] {
  const isMarked = db.get("SELECT 1 FROM pragma_table_info(?) WHERE name = 'deleted_at'", table);
  return isMarked ? ["AND deleted_at IS NULL", "AND deleted_at IS NOT NULL"] : [""];
}
