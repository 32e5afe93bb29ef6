/** Which entries of the activity log belong to a record. */

/**
 * SQL for the log of the whole account. What each recipient of a campaign got and did stands with them only: of a large one
 * it would hide all else. An index has the same words.
 */
export const TOLD =
  "action NOT IN ('campaign_sent', 'campaign_opened', 'campaign_clicked', 'campaign_bounced', 'campaign_unsubscribed')";

/** The kinds of record that have a log of their own. */
export const LOGGED = ["contact", "company", "deal"] as const;
export type Logged = (typeof LOGGED)[number];

/**
 * SQL for the entries about a record or naming it in their details; takes its id twice. Two lookups, each by its own
 * index: one condition joined with OR would read the whole log. A condition on `user_id` beside it needs a plus before
 * it, or the log is read by time.
 */
export function concerns(kind: Logged): string {
  return `id IN (
    SELECT id FROM activity WHERE entity_type = '${kind}' AND entity_id = ?
    UNION SELECT id FROM activity WHERE json_extract(metadata, '$.${kind}_id') = ?)`;
}

/** A condition on the log, with its values. */
export interface LogCondition {
  sql: string;
  args: readonly string[];
}

/**
 * SQL for the places of the latest entries that concern a record, with its values. Both kinds are read from the end of
 * their index, so that of a record with a long past only those are looked at. A column in the condition needs a plus
 * before it, or another index is taken.
 */
export function latestAbout(
  kind: Logged,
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
