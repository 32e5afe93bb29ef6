/** Builds SQL that finds entries of the activity log. */

/**
 * A condition for the log of the whole account. It leaves out what each recipient of a campaign received and did,
 * because a large campaign would hide everything else. The history of each contact shows these entries. An index
 * repeats this text (`service/campaigns/schema.ts`), so both must stay the same.
 */
export const IN_ACCOUNT_LOG =
  "action NOT IN ('campaign_sent', 'campaign_opened', 'campaign_clicked', 'campaign_bounced', 'campaign_unsubscribed')";

/** The kinds of record that have a log of their own. */
export const LOGGED_KINDS = ["contact", "company", "deal"] as const;
export type LoggedKind = (typeof LOGGED_KINDS)[number];

/**
 * Finds the entries about a record, and those that name it in their details. The SQL takes the record's id twice. It is
 * two lookups, each with its own index, because one condition with OR would read the whole log. A condition on
 * `user_id` beside it needs a plus before the column; otherwise SQLite reads the log by time.
 */
export function aboutRecord(kind: LoggedKind): string {
  return `id IN (
    SELECT id FROM activity WHERE entity_type = '${kind}' AND entity_id = ?
    UNION SELECT id FROM activity WHERE json_extract(metadata, '$.${kind}_id') = ?)`;
}

/** A condition on the log, with the values for its question marks. */
export interface LogCondition {
  sql: string;
  args: readonly string[];
}

/**
 * Finds the rowids of the newest entries about a record. Reads both indexes from their end, so that a record with a
 * long history costs no more than others. Columns in `condition` need a plus before them; otherwise SQLite takes
 * another index.
 */
export function newestAboutRecord(
  kind: LoggedKind,
  id: string,
  condition: LogCondition,
  limit: number,
  offset = 0,
): { sql: string; args: (string | number)[] } {
  const latest = (about: string) => `SELECT * FROM (
    SELECT rowid AS place, occurred_at FROM activity
    WHERE ${about} AND deleted_at IS NULL AND ${condition.sql} ORDER BY occurred_at DESC, rowid DESC LIMIT ?)`;
  const args = [id, ...condition.args, limit + offset];
  return {
    sql: `SELECT place FROM (
      ${latest(`entity_type = '${kind}' AND entity_id = ?`)}
      UNION ${latest(`json_extract(metadata, '$.${kind}_id') = ?`)}
    ) ORDER BY occurred_at DESC, place DESC LIMIT ? OFFSET ?`,
    args: [...args, ...args, limit, offset],
  };
}
