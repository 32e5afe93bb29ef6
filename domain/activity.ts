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
