/**
 * Events reach whoever listens. An area says in its declaration what it does on which:
 *
 *   listeners: {
 *     "invoices.draft": listen(["deal.won"], (tx, { payload: deal }) => createDraft(tx, deal), {
 *       wants: ({ payload: deal }) => deal.value_cents > 0,
 *     }),
 *   },
 *
 * `wants` is asked first, so that an event which nobody waits for costs next to nothing.
 *
 * It is told after the commit, once, however the service ends in between: each listener has a job of its own for the
 * event, with all that jobs can do. Events about one record are heard in their order, unless one fails. The key is the
 * listener's name for good, as with jobs.
 *
 * What a listener writes in the transaction that it is given may give off events of its own. They know their causes, and
 * where ten follow from each other nobody hears of the next. Who writes in another way, or later, passes the causes on:
 * `causedBy(tx, causesBy(event))`.
 */
import type { EventPayloads, RecordEvent } from "../../../domain/events.ts";
import { type Account, HEARD_BEFORE, type Tx } from "../store/account.ts";
import { causedBy } from "../store/acting.ts";
import type { Db } from "../store/sqlite.ts";
import {
  type FinalWrite,
  type JobContext,
  type JobHandler,
  type JobHandlers,
  schedule,
} from "./jobs.ts";

/** For several names, telling them apart by `name` tells the payload too. */
export type EventOf<Name extends RecordEvent> = {
  [N in Name]: {
    id: string;
    name: N;
    /** "contact", "deal", … and the id of the record. */
    entity_type: string;
    entity_id: string;
    payload: EventPayloads[N];
    /** The events that led to it, the first one first. */
    causes: string[];
    created_at: string;
  };
}[Name];

type Told = Omit<JobContext, "payload">;

interface Ways<Name extends RecordEvent> {
  /** Whether it has anything to do, as far as a quick look tells. */
  wants?(event: EventOf<Name>, db: Db): unknown;
  /**
   * Also what had come in before an older copy of the account was brought back, which doesn't know it: for who only writes
   * down what people want, and does nothing that they would notice twice.
   */
  hearsAgain?: boolean;
  /** For who hands something over to the outside (see `jobs.ts`). */
  uncertain?(tx: Tx, event: EventOf<Name>): void;
  /** It isn't told, since too much has followed from itself by then. Its user may have to know. */
  cutOff?(tx: Tx, event: EventOf<Name>): void;
}

export interface Listener extends Ways<RecordEvent> {
  events: readonly RecordEvent[];
  hear(event: EventOf<RecordEvent>, work: Told): Promise<FinalWrite>;
}

/** For listeners that only write. They do it in the transaction that ends their job. */
export const listen = <Name extends RecordEvent>(
  events: readonly Name[],
  write: (tx: Tx, event: EventOf<Name>, work: Told) => unknown,
  ways?: Ways<Name>,
): Listener => listenAsync(events, async (event, work) => (tx) => write(tx, event, work), ways);

/** For listeners that first ask somebody outside, or work for long. They return what is to be written in the end, if anything. */
export function listenAsync<Name extends RecordEvent>(
  events: readonly Name[],
  hear: (event: EventOf<Name>, work: Told) => Promise<FinalWrite>,
  ways: Ways<Name> = {},
): Listener {
  // It is called with these events only.
  return { events, hear, ...ways } as Listener;
}

export type Listeners = Record<string, Listener>;

export const causesBy = ({ causes, id }: { causes: string[]; id: string }) => [...causes, id];

/** Whoever saves waits for these. */
const AT_ONCE = 100;
/** Milliseconds, where listeners look for long whether they have anything to do. */
const LONGEST = 25;
const LONGEST_CHAIN = 10;

/** Gives each listener that wants it a job for each new event. Answers whether there may be more. */
export function passOnEvents(account: Account, listeners: Listeners): boolean {
  const isNew = "listeners IS NULL";
  if (!account.get(`SELECT id FROM events WHERE ${isNew} LIMIT 1`)) return false;
  return account.write((tx) => {
    const events = tx.all<Row>(
      `SELECT ${EVENT} FROM events WHERE ${isNew} ORDER BY rowid LIMIT ${AT_ONCE}`,
    );
    const start = performance.now();
    for (const event of events.map(eventOf)) {
      if (performance.now() - start > LONGEST) return true;
      const { id, name, entity_id, causes } = event;
      const isEndless = causes.length >= LONGEST_CHAIN;
      if (isEndless) console.warn(`[events] ${name} follows from itself, it seems.`);
      const wanted = Object.entries(listeners).filter(
        ([, one]) =>
          one.events.includes(name) &&
          (one.hearsAgain || !causes.includes(HEARD_BEFORE)) &&
          isWanted(one, event, tx),
      );
      if (isEndless) for (const [, one] of wanted) one.cutOff?.(tx, event);
      const kinds = isEndless ? [] : wanted.map(([kind]) => kind);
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

/** Who can't tell is given its job, which may fail without harm to others. */
function isWanted({ wants }: Listener, event: EventOf<RecordEvent>, db: Db): boolean {
  try {
    return !wants || Boolean(wants(event, db));
  } catch (error) {
    console.error(`[events] ${event.name}:`, error);
    return true;
  }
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
        finish?.(causedBy(tx, causesBy(event)));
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

const EVENT = "id, name, entity_type, entity_id, payload, causes, created_at";

interface Row {
  payload: string;
  causes: string;
}

function eventById(db: Db, id: string): EventOf<RecordEvent> | undefined {
  const row = db.get<Row>(`SELECT ${EVENT} FROM events WHERE id = ?`, id);
  return row && eventOf(row);
}

function eventOf(row: Row): EventOf<RecordEvent> {
  const { payload, causes } = row;
  const event: object = { ...row, payload: JSON.parse(payload), causes: JSON.parse(causes) };
  return event as EventOf<RecordEvent>;
}

/** It goes when the last one has heard it. */
function forget(tx: Tx, id: string): void {
  tx.run("UPDATE events SET listeners = listeners - 1 WHERE id = ?", id);
  tx.run("DELETE FROM events WHERE id = ? AND listeners <= 0", id);
}
