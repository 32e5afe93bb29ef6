/**
 * Strangers: whom the shop knows by nothing but a door that is open to everybody, such as a form, a booking, a link for
 * posts without a signature, or an unknown number that wrote or called. Anybody can have messages sent through these, to
 * whatever number they name, and the shop pays. So what strangers cause has a limit for each day, whichever way it goes,
 * and takes no place from what customers get:
 *
 *   writeText(isStranger(tx, contactId) ? forStranger(tx) : tx, …);
 */
import { DAY_MS } from "../../domain/durations.ts";
import type { Tx } from "../ground/store/account.ts";
import { timeAfter } from "../ground/store/times.ts";

/** Counts the messages that are written with it against the limits for strangers. */
export const forStranger = (tx: Tx): Tx => ({ ...tx, isForStranger: true });

/** By then somebody has seen them among the contacts. */
const NEW = 7 * DAY_MS;

const CAME_IN = `SELECT max(occurred_at) AS at FROM activity
  WHERE entity_type = 'contact' AND entity_id = ?1 AND occurred_at > ?2
    AND (action = 'created' OR action = 'updated' AND metadata ->> '$.by.isReaddressing')
    AND metadata ->> '$.by.kind' IN ('guest', 'webhook') AND metadata ->> '$.by.isSigned' IS NULL`;

/** What people at the shop have done for them since. */
const KNOWN = `
  SELECT 1 FROM activity WHERE entity_type = 'contact' AND entity_id = ?1 AND occurred_at >= ?2
    AND action IN ('updated', 'merged', 'edited_with_others') AND metadata ->> '$.by' IS NULL
  UNION ALL
  SELECT 1 FROM activity WHERE json_extract(metadata, '$.contact_id') = ?1 AND occurred_at >= ?2
    AND metadata ->> '$.by' IS NULL
    AND entity_type IN ('deal', 'note', 'task', 'invoice', 'quote', 'document', 'time_entry')
    AND action NOT LIKE 'book%'
  LIMIT 1`;

/** Who comes back by such a door, `again`, is still none whom the shop knows, however long ago they first came. */
export function isStranger(tx: Tx, contactId: string, again = false): boolean {
  const since = again ? "" : timeAfter(tx.now, -NEW);
  const { at } = tx.get<{ at: string | null }>(CAME_IN, contactId, since) ?? {};
  return Boolean(at) && tx.get(KNOWN, contactId, at) === undefined;
}
