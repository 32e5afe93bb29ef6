/**
 * Links restored entries to their events in outside calendars. Backups don't contain these links, and without them each
 * entry would appear twice.
 */
import { DAY_MS, MINUTE_MS } from "../../../domain/durations.ts";
import { type OutsideEvent, tokenFor } from "../../core/providers/calendars.ts";
import type { Tx } from "../../core/store/account.ts";
import type { Provider } from "./connections.ts";
import { type OwnEntry, ownEntries } from "./entries.ts";
import { agreedText } from "./merge.ts";

/** Returns the entry that equals a new event, and isn't linked to another one. */
export function equalEntry(
  tx: Tx,
  provider: Provider,
  event: OutsideEvent,
  start: string,
): OwnEntry | undefined {
  const to = new Date(Date.parse(start) + (event.isAllDay ? DAY_MS : MINUTE_MS)).toISOString();
  const candidates = ownEntries(tx, { from: start, to }, event.title);
  // A copy that was made from here finds its own entry, even if it has changed since.
  if (candidates.some(({ name }) => tokenFor(tx.userId, name) === event.token)) return undefined;
  return candidates.find(
    (entry) => agreedText(entry) === agreedText(event) && !hasEvent(tx, provider, entry.name),
  );
}

const hasEvent = (tx: Tx, provider: Provider, name: string): boolean =>
  tx.get("SELECT 1 FROM outside_events WHERE provider = ? AND entry = ?", provider, name) !==
  undefined;

/**
 * A merged backup may bring entries that an outside calendar has brought back meanwhile. Keeps the restored one, with
 * all that belongs to it.
 */
export function joinRestored(tx: Tx): void {
  const pairs = tx.all<{ event: string; imported: string; restored: string }>(
    `SELECT e.id AS event, imported.id AS imported, restored.id AS restored FROM outside_events e
     JOIN tasks imported ON imported.id = e.entry
     JOIN tasks restored ON restored.due_at = imported.due_at AND restored.end_at IS imported.end_at
       AND restored.title = imported.title AND restored.location IS imported.location
       AND restored.id <> imported.id
     WHERE e.token IS NULL AND imported.deleted_at IS NULL
       AND restored.deleted_at IS NULL AND restored.kind <> 'task'
       AND imported.contact_id IS NULL AND imported.company_id IS NULL AND imported.deal_id IS NULL
       AND NOT EXISTS (SELECT 1 FROM outside_events o WHERE o.entry = restored.id)`,
  );
  const joined = new Set<string>();
  for (const { event, imported, restored } of pairs) {
    if (joined.has(imported) || joined.has(restored)) continue;
    joined.add(imported).add(restored);
    tx.run("UPDATE outside_events SET entry = ? WHERE id = ?", restored, event);
    tx.run("DELETE FROM tasks WHERE id = ?", imported);
  }
  // Copies that another account made find their entries when all events are listed.
  tx.run("DELETE FROM outside_events WHERE entry IS NULL AND token IS NOT NULL");
  tx.run("UPDATE outside_calendars SET cursor = NULL");
}
