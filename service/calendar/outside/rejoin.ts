/**
 * A restored backup brings entries without what was known of their events elsewhere. Both sides hold the same again, and
 * nothing may be doubled on either.
 */
import { DAY_MS, MINUTE_MS } from "../../../domain/durations.ts";
import { type OutsideEvent, tokenFor } from "../../ground/providers/calendars.ts";
import type { Tx } from "../../ground/store/account.ts";
import { agreedText } from "./agreed.ts";
import type { Provider } from "./connections.ts";
import { type OwnEntry, ownEntries } from "./entries.ts";

/** The entry that an event new to this account belongs to, if one is equal and has no event there yet. */
export function equalEntry(
  tx: Tx,
  provider: Provider,
  event: OutsideEvent,
  start: string,
): OwnEntry | undefined {
  const to = new Date(Date.parse(start) + (event.isAllDay ? DAY_MS : MINUTE_MS)).toISOString();
  const near = ownEntries(tx, { from: start, to }, event.title);
  // A copy that was made from here finds its own entry, whatever has changed since.
  if (near.some(({ name }) => tokenFor(tx.userId, name) === event.token)) return undefined;
  return near.find(
    (entry) => agreedText(entry) === agreedText(event) && !hasEvent(tx, provider, entry.name),
  );
}

const hasEvent = (tx: Tx, provider: Provider, name: string): boolean =>
  tx.get("SELECT 1 FROM outside_events WHERE provider = ? AND entry = ?", provider, name) !==
  undefined;

/** A merge brings back what has come in from there meanwhile: the restored entry stays, with all that belongs to it. */
export function joinRestored(tx: Tx): void {
  const pairs = tx.all<{ event: string; brought: string; restored: string }>(
    `SELECT e.id AS event, x.id AS brought, y.id AS restored FROM outside_events e
     JOIN tasks x ON x.id = e.entry
     JOIN tasks y ON y.due_at = x.due_at AND y.end_at IS x.end_at AND y.title = x.title
       AND y.location IS x.location AND y.id <> x.id
     WHERE e.token IS NULL AND x.deleted_at IS NULL AND y.deleted_at IS NULL AND y.kind <> 'task'
       AND x.contact_id IS NULL AND x.company_id IS NULL AND x.deal_id IS NULL
       AND NOT EXISTS (SELECT 1 FROM outside_events o WHERE o.entry = y.id)`,
  );
  const joined = new Set<string>();
  for (const { event, brought, restored } of pairs) {
    if (joined.has(brought) || joined.has(restored)) continue;
    joined.add(brought).add(restored);
    tx.run("UPDATE outside_events SET entry = ? WHERE id = ?", restored, event);
    tx.run("DELETE FROM tasks WHERE id = ?", brought);
  }
  // Copies that another account made find their entries when all events are listed again.
  tx.run("DELETE FROM outside_events WHERE entry IS NULL AND token IS NOT NULL");
  tx.run("UPDATE outside_calendars SET cursor = NULL");
}
