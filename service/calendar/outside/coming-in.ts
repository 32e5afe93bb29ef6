/** What changed in a calendar elsewhere, written here. */
import { setImmediate } from "node:timers/promises";
import { zonedTimeToInstant } from "../../../domain/zones.ts";
import type { Entry, OutsideEvent } from "../../providers/calendars.ts";
import { type Account, insert, type Tx, update } from "../../store/account.ts";
import { accountZone } from "../../tasks/dates.ts";
import { deleteTask } from "../../tasks/deletion.ts";
import { taskById } from "../../tasks/rows.ts";
import { createTask, updateTask } from "../../tasks/tasks.ts";
import { importedMeeting } from "../joined-events.ts";
import { assertConnected, type Connection, type Provider } from "./connections.ts";
import { entryName, entryOf, fieldsFrom, taskNamed, timesFrom } from "./entries.ts";

export interface Counts {
  /** New entries that came in. */
  inserted: number;
  updated: number;
  deleted: number;
  /** What only shows in the calendar. */
  ignored: number;
}

/** Null for what both sides hold already. */
type Outcome = keyof Counts | null;

export interface KnownEvent {
  id: string;
  event_id: string;
  entry: string | null;
  token: string | null;
  agreed: string | null;
  fate: "goes" | "stays" | null;
  is_organizer: 0 | 1;
  guests: number;
  start_at: string;
}

export const agreedText = ({ title, start, end, isAllDay, place }: Entry): string =>
  JSON.stringify([title, start, end, isAllDay, place]);

/** In one transaction, since nobody else can save meanwhile. */
const AT_ONCE = 50;

/**
 * `isWhole` when the events are all there are: what is missing among them is no longer known. Taken in again, after an
 * end in between, they change nothing.
 */
export async function takeIn(
  account: Account,
  connection: Connection,
  events: readonly OutsideEvent[],
  isWhole: boolean,
): Promise<Counts> {
  const { provider } = connection;
  const counts: Counts = { inserted: 0, updated: 0, deleted: 0, ignored: 0 };
  for (let at = 0; at < events.length; at += AT_ONCE) {
    account.write((tx) => {
      assertConnected(tx, connection);
      const zone = accountZone(tx);
      for (const event of events.slice(at, at + AT_ONCE)) {
        const known = tx.get<KnownEvent>(
          "SELECT * FROM outside_events WHERE provider = ? AND event_id = ?",
          provider,
          event.id,
        );
        const outcome = takeEvent(tx, provider, event, known, zone);
        if (outcome) counts[outcome]++;
      }
    });
    await setImmediate();
  }
  if (isWhole) account.write((tx) => forgetOthers(tx, provider, events));
  return counts;
}

function takeEvent(
  tx: Tx,
  provider: Provider,
  event: OutsideEvent,
  known: KnownEvent | undefined,
  zone: string,
): Outcome {
  if (event.isGone) {
    if (!known) return "ignored";
    tx.run("DELETE FROM outside_events WHERE id = ?", known.id);
    const task = known.entry && !known.fate ? taskNamed(tx, known.entry) : null;
    if (!task) return "ignored";
    deleteTask(tx, task.id);
    return "deleted";
  }
  if (!event.start || !event.end || event.end < event.start) return "ignored";
  // A copy stays one, also where it is told without its token.
  const token = event.token ?? known?.token ?? null;
  const { times, columns } = columnsOf(event, zone);
  const shown = { ...columns, token };
  const id = known?.id ?? insert(tx, "outside_events", { provider, event_id: event.id, ...shown });
  if (known) update(tx, "outside_events", id, shown);

  if (known?.fate) return "ignored";
  if (known?.entry) return follow(tx, known, event, zone);
  // A copy from an earlier connection finds its entry when copies are next compared.
  if (token || !event.isOwn || times.end <= tx.now) return "ignored";
  const imported = importedMeeting(tx, times.start);
  if (imported) {
    const agreed = agreedText(entryOf(taskById(tx, imported), zone));
    update(tx, "outside_events", id, { entry: imported, agreed });
    return "ignored";
  }
  const task = createTask(
    tx,
    {
      kind: "event",
      title: event.title,
      location: event.place,
      notes: event.notes,
      ...timesFrom(event, zone),
    },
    false,
  );
  update(tx, "outside_events", id, { entry: entryName(task), agreed: agreedText(event) });
  return "inserted";
}

/** The entry here follows the event, unless it was changed here later. */
function follow(tx: Tx, known: KnownEvent, event: OutsideEvent, zone: string): Outcome {
  const theirs = agreedText(event);
  if (theirs === known.agreed || !known.entry) return null;
  const task = taskNamed(tx, known.entry);
  if (!task) return null;
  const isChangedHere = agreedText(entryOf(task, zone)) !== known.agreed;
  const { updated_at } = tx.get<{ updated_at: string }>(
    "SELECT updated_at FROM tasks WHERE id = ?",
    task.id,
  ) as { updated_at: string };
  if (isChangedHere && updated_at > event.changedAt) return null;
  const changed = updateTask(tx, task.id, fieldsFrom(event, task, zone));
  // What a task can't hold, such as an hour in place of a day, goes back there.
  update(tx, "outside_events", known.id, { agreed: theirs, entry: entryName(changed) });
  return "updated";
}

function columnsOf(event: OutsideEvent, zone: string) {
  const at = (value: string) =>
    event.isAllDay ? new Date(zonedTimeToInstant(value, "00:00", zone)).toISOString() : value;
  const times = { start: at(event.start), end: at(event.end) };
  return {
    times,
    columns: {
      title: event.title,
      start_at: times.start,
      end_at: times.end,
      link: event.link,
      is_busy: event.isBusy ? 1 : 0,
      is_organizer: event.isOrganizer ? 1 : 0,
      guests: event.guests,
    },
  };
}

/**
 * A calendar that was emptied, or made anew, doesn't empty this one: only an event that is told as deleted takes its
 * entry along.
 */
function forgetOthers(tx: Tx, provider: Provider, events: readonly OutsideEvent[]): void {
  tx.run(
    `DELETE FROM outside_events WHERE provider = ?
       AND event_id NOT IN (SELECT value FROM json_each(?))`,
    provider,
    JSON.stringify(events.map(({ id }) => id)),
  );
}
