/**
 * Strangers are contacts whom nobody at the shop has dealt with yet. They came by a way that is open to everybody: a form, a
 * booking, an unsigned webhook, or a text or call from an unknown number. Anybody can use these to have messages sent to any
 * number at the shop's cost. So messages to strangers have their own limit for each day, and never use up that for customers:
 *
 *   writeText(isStranger(tx, contactId) ? forStranger(tx) : tx, …);
 */
import { DAY_MS } from "../../domain/durations.ts";
import type { Tx } from "../core/store/account.ts";
import { timeAfter } from "../core/store/times.ts";

/** Returns a transaction whose messages count against the limits for strangers. */
export const forStranger = (tx: Tx): Tx => ({ ...tx, isForStranger: true });

/** After this time, somebody at the shop has probably seen the new contact. */
const NEW_FOR_MS = 7 * DAY_MS;

const CAME_IN = `SELECT max(occurred_at) AS at FROM activity
  WHERE entity_type = 'contact' AND entity_id = ?1 AND occurred_at > ?2
    AND (action = 'created' OR action = 'updated' AND metadata ->> '$.by.isReaddressing')
    AND metadata ->> '$.by.kind' IN ('guest', 'webhook') AND metadata ->> '$.by.isSigned' IS NULL`;

/** Finds anything that people at the shop have done for the contact since. */
const KNOWN = `
  SELECT 1 FROM activity WHERE entity_type = 'contact' AND entity_id = ?1 AND occurred_at >= ?2
    AND action IN ('updated', 'merged', 'edited_with_others') AND metadata ->> '$.by' IS NULL
  UNION ALL
  SELECT 1 FROM activity WHERE json_extract(metadata, '$.contact_id') = ?1 AND occurred_at >= ?2
    AND metadata ->> '$.by' IS NULL
    AND entity_type IN ('deal', 'note', 'task', 'invoice', 'quote', 'document', 'time_entry')
    AND action NOT LIKE 'book%'
  LIMIT 1`;

/** Set `again` if the contact has just come back by such a way. They are then a stranger even if they first came long ago. */
export function isStranger(tx: Tx, contactId: string, again = false): boolean {
  const since = again ? "" : timeAfter(tx.now, -NEW_FOR_MS);
  const { at } = tx.get<{ at: string | null }>(CAME_IN, contactId, since) ?? {};
  return Boolean(at) && tx.get(KNOWN, contactId, at) === undefined;
}
