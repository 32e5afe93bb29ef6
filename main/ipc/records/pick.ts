/** Finds the best matches for a picker while the user types. */
import type { JsonText } from "../../../bridge/json-text.ts";
import type { Rows } from "../../../domain/rows/sql.ts";
import { foldText, splitWords } from "../../../domain/text.ts";
import { cloudDb } from "../../account/cloud-db.ts";
import type { SqlValue } from "../../account/cloud-query.ts";
import { readList } from "./read.ts";

const MAX_OFFERED = 50;
const MAX_WORDS = 20;

interface Search {
  text: string;
  /** An index with all columns that the search needs. */
  index?: string;
  /** By default, the name must contain the word. */
  word?: (word: string) => { sql: string; args: SqlValue[] };
  only?: string;
}

/** A phone number with spaces counts as one word. */
export const searchWords = (text: string): string[] =>
  /^[\d\s()+./-]+$/.test(text) ? [text.trim()].filter(Boolean) : splitWords(text);

/** All words must match. Names that begin with the text come first, then those with a word that does. */
export async function bestMatches<Row>(
  rows: Rows<Row>,
  { text, index, word = inName(rows.as), only = "1" }: Search,
): Promise<JsonText<Row[]>> {
  const { table, as } = rows;
  const words = searchWords(text).slice(0, MAX_WORDS).map(word);
  const phrase = foldText(text.trim());
  const conditions = words.map(({ sql }) => `AND (${sql})`).join(" ");
  // Check other columns, such as the user, only after the search, because the index doesn't contain them.
  const sql = phrase
    ? `SELECT found.place FROM (
         SELECT ${as}.rowid AS place FROM ${table} ${as} ${index ? `INDEXED BY ${index}` : ""}
         WHERE ${as}.deleted_at IS NULL ${conditions}
         ORDER BY CASE instr(' ' || ${as}.searchable_text, ' ' || ?) WHEN 1 THEN 0 WHEN 0 THEN 2 ELSE 1 END,
           ${as}.searchable_text LIMIT -1) found
       CROSS JOIN ${table} ${as} ON ${as}.rowid = found.place WHERE ${as}.user_id = ? AND ${only}`
    : `SELECT ${as}.rowid AS place FROM ${table} ${as}
       WHERE ${as}.user_id = ? AND ${as}.deleted_at IS NULL AND ${only}
       ORDER BY ${as}.searchable_text`;
  const userId = await cloudDb.getUserId();
  const args = phrase ? [...words.flatMap(({ args }) => args), phrase, userId] : [userId];
  return readList(rows, { sql, args, limit: MAX_OFFERED });
}

const inName = (as: string) => (word: string) => ({
  sql: `instr(${as}.searchable_text, ?) > 0`,
  args: [foldText(word)],
});
