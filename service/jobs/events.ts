/**
 * Events reach whoever listens. An area says in its declaration what it does on which:
 *
 *   listeners: {
 *     "invoices.draft": listen(["deal.won"], ({ payload: deal }, { account }) => {
 *       if (deal.value_cents > 0) return (tx) => createDraft(tx, deal);
 *     }),
 *   },
 *
 * It is told after the commit, once, however the service ends in between: each listener has a job of its own for the
 * event, with all that jobs can do. Events about one record are heard in their order, unless one fails. The key is the
 * listener's name for good, as with jobs.
 *
 * What a listener writes in the transaction that it is given may give off events of its own. They know their causes, and
 * where ten follow from each other nobody hears of the next. Who writes in another way, or later, passes the causes on:
 * `{ ...tx, causes: causesBy(event) }`.
 */
import type { EventPayload, RecordEvent } from "../../domain/events.ts";
import type { Account, Tx } from "../store/account.ts";
import type { Db } from "../store/sqlite.ts";
import { type Finish, type JobHandler, type JobHandlers, schedule, type Work } from "./jobs.ts";

/** For several names, telling them apart by `name` tells the payload too. */
export type EventOf<Name extends RecordEvent> = {
  [N in Name]: {
    id: string;
    name: N;
    /** "contact", "deal", … and the id of the record. */
    entity_type: string;
    entity_id: string;
    payload: EventPayload<N>;
    /** The events that led to it, the first one first. */
    causes: string[];
    created_at: string;
  };
}[Name];

type Told = Omit<Work, "payload">;

export interface Listener {
  events: readonly RecordEvent[];
  hear(event: EventOf<RecordEvent>, work: Told): Finish | Promise<Finish>;
  uncertain?(tx: Tx, event: EventOf<RecordEvent>): void;
}

/** `uncertain` is for who hands something over to the outside (see `jobs.ts`). */
export function listen<Name extends RecordEvent>(
  events: readonly Name[],
  hear: (event: EventOf<Name>, work: Told) => Finish | Promise<Finish>,
  uncertain?: (tx: Tx, event: EventOf<Name>) => void,
): Listener {
  // It is called with these events only.
  return { events, hear, uncertain } as Listener;
}

export type Listeners = Record<string, Listener>;

export const causesBy = ({ causes, id }: { causes: string[]; id: string }) => [...causes, id];

const AT_ONCE = 500;
const LONGEST_CHAIN = 10;

interface NewEvent {
  id: string;
  name: RecordEvent;
  entity_id: string;
  depth: number;
}

/** Gives each listener its job for each new event. Answers whether there may be more. */
export function passOnEvents(account: Account, listeners: Listeners): boolean {
  const isNew = "listeners IS NULL";
  if (!account.get(`SELECT id FROM events WHERE ${isNew} LIMIT 1`)) return false;
  return account.write((tx) => {
    const events = tx.all<NewEvent>(
      `SELECT id, name, entity_id, json_array_length(causes) AS depth FROM events
       WHERE ${isNew} ORDER BY rowid LIMIT ${AT_ONCE}`,
    );
    for (const { id, name, entity_id, depth } of events) {
      const kinds = Object.keys(listeners).filter(
        (kind) => listeners[kind]?.events.includes(name) && depth < LONGEST_CHAIN,
      );
      if (depth >= LONGEST_CHAIN) console.warn(`[events] ${name} follows from itself, it seems.`);
      for (const kind of kinds) {
        const lane = `${kind} ${entity_id}`;
        schedule(tx, { kind, key: id, dueAt: tx.now, payload: { event: id }, lane });
      }
      if (kinds.length === 0) tx.run("DELETE FROM events WHERE id = ?", id);
      else tx.run("UPDATE events SET listeners = ? WHERE id = ?", kinds.length, id);
    }
    return events.length === AT_ONCE;
  });
}

export function listenerJobs(listeners: Listeners): JobHandlers {
  return Object.fromEntries(
    Object.entries(listeners).map(([kind, listener]) => [kind, jobOf(listener)]),
  );
}

function jobOf({ hear, uncertain }: Listener): JobHandler<{ event: string }> {
  return {
    async run({ payload, ...work }) {
      const event = eventById(work.account, payload.event);
      // It went with the records that a reset took.
      if (!event) return;
      const finish = await hear(event, work);
      return (tx) => {
        finish?.({ ...tx, causes: causesBy(event) });
        forget(tx, event.id);
      };
    },
    uncertain:
      uncertain &&
      ((tx, payload) => {
        const event = eventById(tx, payload.event);
        if (event) uncertain(tx, event);
        forget(tx, payload.event);
      }),
  };
}

function eventById(db: Db, id: string): EventOf<RecordEvent> | undefined {
  const row = db.get<{ payload: string; causes: string }>(
    `SELECT id, name, entity_type, entity_id, payload, causes, created_at FROM events WHERE id = ?`,
    id,
  );
  if (!row) return undefined;
  const { payload, causes } = row;
  return {
    ...row,
    payload: JSON.parse(payload),
    causes: JSON.parse(causes),
  } as object as EventOf<RecordEvent>;
}

/** It goes when the last one has heard it. */
function forget(tx: Tx, id: string): void {
  tx.run("UPDATE events SET listeners = listeners - 1 WHERE id = ?", id);
  tx.run("DELETE FROM events WHERE id = ? AND listeners <= 0", id);
}
