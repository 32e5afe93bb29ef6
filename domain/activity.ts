/** Which entries of the activity log belong to a record. */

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
