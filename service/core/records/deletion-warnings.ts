/**
 * Builds warnings that are shown before records are deleted (`deletionWarning` in `store/tables.ts`):
 *
 *   deletionWarning: countWarning(["contacts"], (ofThese) => `SELECT count(*) AS n FROM visits WHERE ${ofThese}`, [
 *     "1 visit stays.",
 *     "# visits stay.",
 *   ]),
 */
import type { Db } from "../store/sqlite.ts";
import type { Deleted } from "../store/tables.ts";

type Words = [one: string, several: string];

export const countWarning =
  (tables: string[], sql: (ofThese: string, now: string) => string, words: Words) =>
  (db: Db, { table, ids, now }: Deleted): string | undefined => {
    if (!tables.includes(table)) return undefined;
    const column = COLUMNS[table] ?? "id";
    const { n } = db.get(sql(`${column} IN (SELECT value FROM json_each(?))`, now), ids) as {
      n: number;
    };
    return sentenceFor(n, words);
  };

/** Returns the sentence for this number of records, or undefined for none. */
export const sentenceFor = (n: number, [one, several]: Words): string | undefined =>
  n === 0 ? undefined : n === 1 ? one : several.replace("#", n.toLocaleString("en"));

const COLUMNS: Record<string, string> = {
  contacts: "contact_id",
  companies: "company_id",
  deals: "deal_id",
  campaigns: "campaign_id",
};
