/**
 * Records a change in the transaction that makes it: adds a line to the activity log, and an event. After the commit, the stored
 * events start webhooks, workflows and notices.
 */

import type { EventPayloads, RecordEvent } from "../../../domain/events.ts";
import { insert, type Tx } from "./account.ts";
import { newId } from "./new-id.ts";

/** Causes of an event that came from a public page, or from an unsigned request to a webhook. Anybody can use these. */
export const GUEST = "guest";
export const ANYBODY = "anybody";
/** The cause of events that nobody awaits, such as an invoice that repeats. Texts that follow from them wait for the day. */
export const CAN_WAIT = "can wait";

export function doorOf({ by }: Pick<Tx, "by">): string[] {
  if (by?.kind === "guest") return [GUEST];
  return by?.kind === "webhook" && !by.isSigned ? [ANYBODY] : [];
}

interface Entry {
  /** "contact", "deal", … */
  entity: string;
  id: string;
  /** "created", "stage_moved", …; the activity log shows a sentence for each. */
  action: string;
  /** The data that the sentence and the timelines need: names, `contact_id`, `company_id`, `deal_id`. */
  metadata?: object;
  /** False for changes that the activity log doesn't show. */
  logged?: boolean;
}

interface ChangeEvent<Event extends keyof EventPayloads> {
  event: Event;
  payload: EventPayloads[Event];
}

export function recordChange<Event extends RecordEvent>(
  tx: Tx,
  {
    logged = true,
    metadata = {},
    ...entry
  }: Entry & (ChangeEvent<Event> | { event?: never; payload?: never }),
): void {
  if (logged && !tx.unlogged) {
    insert(tx, "activity", {
      entity_type: entry.entity,
      entity_id: entry.id,
      action: entry.action,
      metadata: JSON.stringify(tx.by ? { ...metadata, by: tx.by } : metadata),
      occurred_at: tx.now,
    });
  }
  if (entry.event && tx.quiet !== true) {
    const marks = [...doorOf(tx), ...(tx.quiet ? [tx.quiet] : [])];
    tx.run(
      `INSERT INTO events (id, name, entity_type, entity_id, payload, causes, created_at)
       VALUES (?, ?, ?, ?, ?, ?, ?)`,
      newId(),
      entry.event,
      entry.entity,
      entry.id,
      JSON.stringify(entry.payload),
      JSON.stringify([...(tx.causes ?? []), ...marks]),
      tx.now,
    );
  }
}
