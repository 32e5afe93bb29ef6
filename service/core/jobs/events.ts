/**
 * Passes events on to their listeners. An area declares which events it handles, and how:
 *
 *   listeners: {
 *     "invoices.draft": listen(["deal.won"], (tx, { payload: deal }) => createDraft(tx, deal), {
 *       wants: ({ payload: deal }) => deal.value_cents > 0,
 *     }),
 *   },
 *
 * `wants` is called first, so that an event that nobody needs costs next to nothing.
 *
 * After the commit, each listener gets a job for the event. So it handles the event once, even if the service ends in between.
 * Events about one record are handled in their order, unless one fails. The key ("invoices.draft") is stored, so never change it.
 *
 * The changes that a listener makes in its transaction may cause further events. These store their causes, and after a chain
 * of ten the next one isn't passed on, so that listeners can't start each other for ever. If a listener writes in another
 * transaction, pass the causes on: `causedBy(tx, causesBy(event))`.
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

/** An event with one of the given names. A check of `name` also narrows the type of the payload. */
export type EventOf<Name extends RecordEvent> = {
  [N in Name]: {
    id: string;
    name: N;
    /** "contact", "deal", … and the id of the record. */
    entity_type: string;
    entity_id: string;
    payload: EventPayloads[N];
    /** The ids of the events that led to this one, the earliest first. */
    causes: string[];
    created_at: string;
  };
}[Name];

type EventContext = Omit<JobContext, "payload">;

interface ListenerOptions<Name extends RecordEvent> {
  /** Returns a false value if the listener has nothing to do. Must be quick. */
  wants?(event: EventOf<Name>, db: Db): unknown;
  /**
   * Handles events again that were handled before an older copy of the account was restored. Only for listeners that store what
   * people want, such as an opt-out, and do nothing that people would notice twice.
   */
  hearsAgain?: boolean;
  /** Needed if the listener uses `handOver` (see `jobs.ts`). */
  uncertain?(tx: Tx, event: EventOf<Name>): void;
  /** Runs if the event isn't passed on because its chain of causes is too long, for example to warn the user. */
  cutOff?(tx: Tx, event: EventOf<Name>): void;
}

export interface Listener extends ListenerOptions<RecordEvent> {
  events: readonly RecordEvent[];
  handle(event: EventOf<RecordEvent>, context: EventContext): Promise<FinalWrite>;
}

/** For listeners that only write. `write` runs in the transaction that ends the job. */
export const listen = <Name extends RecordEvent>(
  events: readonly Name[],
  write: (tx: Tx, event: EventOf<Name>, context: EventContext) => unknown,
  options?: ListenerOptions<Name>,
): Listener =>
  listenAsync(events, async (event, context) => (tx) => write(tx, event, context), options);

/** For listeners that call a provider, or work for long. `handle` may return a function that writes the result in the end. */
export function listenAsync<Name extends RecordEvent>(
  events: readonly Name[],
  handle: (event: EventOf<Name>, context: EventContext) => Promise<FinalWrite>,
  options: ListenerOptions<Name> = {},
): Listener {
  // The type is wider than the functions, but they are called with these events only.
  return { events, handle, ...options } as Listener;
}

export type Listeners = Record<string, Listener>;

export const causesBy = ({ causes, id }: { causes: string[]; id: string }) => [...causes, id];

/** Few, because nobody else can save meanwhile. */
const BATCH_SIZE = 100;
/** Stops a batch early if the `wants` functions take long. */
const MAX_BATCH_MS = 25;
const MAX_CAUSES = 10;

/** Gives each listener that wants a new event a job for it. Returns true if there may be more new events. */
export function passOnEvents(account: Account, listeners: Listeners): boolean {
  const isNew = "listeners IS NULL";
  if (!account.get(`SELECT id FROM events WHERE ${isNew} LIMIT 1`)) return false;
  return account.write((tx) => {
    const events = tx.all<Row>(
      `SELECT ${EVENT_COLUMNS} FROM events WHERE ${isNew} ORDER BY rowid LIMIT ${BATCH_SIZE}`,
    );
    const start = performance.now();
    for (const event of events.map(eventOf)) {
      if (performance.now() - start > MAX_BATCH_MS) return true;
      const { id, name, entity_id, causes } = event;
      const isEndless = causes.length >= MAX_CAUSES;
      if (isEndless) console.warn(`[events] ${name} follows from itself, it seems.`);
      const wanted = Object.entries(listeners).filter(
        ([, listener]) =>
          listener.events.includes(name) &&
          (listener.hearsAgain || !causes.includes(HEARD_BEFORE)) &&
          isWanted(listener, event, tx),
      );
      if (isEndless) for (const [, listener] of wanted) listener.cutOff?.(tx, event);
      const kinds = isEndless ? [] : wanted.map(([kind]) => kind);
      for (const kind of kinds) {
        const lane = `${kind} ${entity_id}`;
        schedule(tx, { kind, key: id, dueAt: tx.now, payload: { event: id }, lane });
      }
      if (kinds.length === 0) tx.run("DELETE FROM events WHERE id = ?", id);
      else tx.run("UPDATE events SET listeners = ? WHERE id = ?", kinds.length, id);
    }
    return events.length === BATCH_SIZE;
  });
}

/** If `wants` throws, the listener gets a job, because that can fail without stopping the other listeners. */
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
    Object.entries(listeners).map(([kind, listener]) => [kind, listenerJob(listener)]),
  );
}

function listenerJob({ handle, uncertain }: Listener): JobHandler<{ event: string }> {
  return {
    async run({ payload, ...context }) {
      const event = eventById(context.account, payload.event);
      // A reset of the account has deleted the event.
      if (!event) return;
      const finish = await handle(event, context);
      return (tx) => {
        finish?.(causedBy(tx, causesBy(event)));
        countHandled(tx, event.id);
      };
    },
    uncertain:
      uncertain &&
      ((tx, payload) => {
        const event = eventById(tx, payload.event);
        if (event) uncertain(tx, event);
        countHandled(tx, payload.event);
      }),
  };
}

const EVENT_COLUMNS = "id, name, entity_type, entity_id, payload, causes, created_at";

interface Row {
  payload: string;
  causes: string;
}

function eventById(db: Db, id: string): EventOf<RecordEvent> | undefined {
  const row = db.get<Row>(`SELECT ${EVENT_COLUMNS} FROM events WHERE id = ?`, id);
  return row && eventOf(row);
}

function eventOf(row: Row): EventOf<RecordEvent> {
  const { payload, causes } = row;
  const event: object = { ...row, payload: JSON.parse(payload), causes: JSON.parse(causes) };
  return event as EventOf<RecordEvent>;
}

/** Deletes the event when its last listener has handled it. */
function countHandled(tx: Tx, id: string): void {
  tx.run("UPDATE events SET listeners = listeners - 1 WHERE id = ?", id);
  tx.run("DELETE FROM events WHERE id = ? AND listeners <= 0", id);
}
