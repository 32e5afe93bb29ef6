/**
 * The one way in which a change becomes known: its line in the activity log and its event, in the transaction that
 * makes it. Webhooks, workflows and notices start from the stored events, after the commit.
 */
import { randomUUIDv7 } from "node:crypto";
import type { EventPayloads, RecordEvent } from "../../../domain/events.ts";
import { insert, type Tx } from "./account.ts";

/** Among the causes of what comes in by a door that is open to everybody: a guest's page, or an unsigned post. */
export const GUEST = "guest";
export const ANYBODY = "anybody";

export function doorOf({ by }: Pick<Tx, "by">): string[] {
  if (by?.kind === "guest") return [GUEST];
  return by?.kind === "webhook" && !by.isSigned ? [ANYBODY] : [];
}

interface Entry {
  /** "contact", "deal", … */
  entity: string;
  id: string;
  /** "created", "stage_moved", …; the activity log shows a sentence for it. */
  action: string;
  /** What the sentence and the timelines need: names, `contact_id`, `company_id`, `deal_id`. */
  metadata?: object;
  /** False for changes that the log doesn't tell. */
  logged?: boolean;
}

interface Told<Event extends keyof EventPayloads> {
  event: Event;
  payload: EventPayloads[Event];
}

export function recordChange<Event extends RecordEvent>(
  tx: Tx,
  {
    logged = true,
    metadata = {},
    ...what
  }: Entry & (Told<Event> | { event?: never; payload?: never }),
): void {
  if (logged && !tx.unlogged) {
    insert(tx, "activity", {
      entity_type: what.entity,
      entity_id: what.id,
      action: what.action,
      metadata: JSON.stringify(tx.by ? { ...metadata, by: tx.by } : metadata),
      occurred_at: tx.now,
    });
  }
  if (what.event && tx.quiet !== true) {
    const marks = [...doorOf(tx), ...(tx.quiet ? [tx.quiet] : [])];
    tx.run(
      `INSERT INTO events (id, name, entity_type, entity_id, payload, causes, created_at)
       VALUES (?, ?, ?, ?, ?, ?, ?)`,
      randomUUIDv7(),
      what.event,
      what.entity,
      what.id,
      JSON.stringify(what.payload),
      JSON.stringify([...(tx.causes ?? []), ...marks]),
      tx.now,
    );
  }
}
