/** The records that somebody who types means most likely: what a picker offers. */
import type { JsonText } from "../../../bridge/json-text.ts";
import type { Rows } from "../../../domain/rows/sql.ts";
import { foldText, wordsOf } from "../../../domain/text.ts";
import { cloudDb } from "../../account/cloud-db.ts";
import type { SqlValue } from "../../account/cloud-query.ts";
import { readList } from "./read.ts";

const MOST_OFFERED = 50;
const MOST_WORDS = 20;

interface Search {
  text: string;
  /** An index that holds all that a search looks at. */
  index?: string;
  /** Beside the name, in what else a word may be found. */
  word?: (word: string) => { sql: string; args: SqlValue[] };
  /** A condition that holds for all of them. */
  only?: string;
}

/** A number as people write it, with blanks between its parts, is one word. */
export const searchWords = (text: string): string[] =>
  /^[\d\s()+./-]+$/.test(text) ? [text.trim()].filter(Boolean) : wordsOf(text);

/** Every word has to be found. Names that begin with the text come first, then those of which a word does. */
export async function bestMatches<Row>(
  rows: Rows<Row>,
  { text, index, word = inName(rows.as), only = "1" }: Search,
): Promise<JsonText<Row[]>> {
  const { table, as } = rows;
  const words = searchWords(text).slice(0, MOST_WORDS).map(word);
  const phrase = foldText(text.trim());
  const found = words.map(({ sql }) => `AND (${sql})`).join(" ");
  // What the index doesn't hold, such as whose the records are, would be looked up for all that are found.
  const sql = phrase
    ? `SELECT found.place FROM (
         SELECT ${as}.rowid AS place FROM ${table} ${as} ${index ? `INDEXED BY ${index}` : ""}
         WHERE ${as}.deleted_at IS NULL ${found}
         ORDER BY CASE instr(' ' || ${as}.searchable_text, ' ' || ?) WHEN 1 THEN 0 WHEN 0 THEN 2 ELSE 1 END,
           ${as}.searchable_text LIMIT -1) found
       CROSS JOIN ${table} ${as} ON ${as}.rowid = found.place WHERE ${as}.user_id = ? AND ${only}`
    : `SELECT ${as}.rowid AS place FROM ${table} ${as}
       WHERE ${as}.user_id = ? AND ${as}.deleted_at IS NULL AND ${only}
       ORDER BY ${as}.searchable_text`;
  const userId = await cloudDb.getUserId();
  const args = phrase ? [...words.flatMap(({ args }) => args), phrase, userId] : [userId];
  return readList(rows, { sql, args, limit: MOST_OFFERED });
}

const inName = (as: string) => (word: string) => ({
  sql: `instr(${as}.searchable_text, ?) > 0`,
  args: [foldText(word)],
});
