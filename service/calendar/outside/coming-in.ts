/** Imports the changes of an outside calendar. */
import { TASK_FIELDS } from "../../../domain/fields/tasks.ts";
import { zonedTimeToInstant } from "../../../domain/zones.ts";
import { type OutsideEvent, tokenIn } from "../../core/providers/calendars.ts";
import { accountZone } from "../../core/settings/zone.ts";
import { type Account, insert, type Tx, update } from "../../core/store/account.ts";
import { withoutEvents } from "../../core/store/acting.ts";
import { writeInChunks } from "../../core/store/chunks.ts";
import type { Db } from "../../core/store/sqlite.ts";
import { deleteTask } from "../../tasks/deletion.ts";
import { taskById } from "../../tasks/rows.ts";
import { createTask, updateTask } from "../../tasks/tasks.ts";
import { findImportedMeeting } from "../imported-events.ts";
import { equalEntry } from "./after-restore.ts";
import { assertConnected, type Connection, type Provider } from "./connections.ts";
import { entryName, notesOf, taskNamed, toEntry, toTaskFields, toTaskTimes } from "./entries.ts";
import { agreedText, areSameNotes, merge } from "./merge.ts";
import type { ListedEvents } from "./missing.ts";

export interface Counts {
  /** Entries that were created from events. */
  inserted: number;
  updated: number;
  deleted: number;
  /** Events without an entry, which only the calendar page shows. */
  ignored: number;
}

/** Null if nothing had to change. */
type Outcome = keyof Counts | null;

export interface KnownEvent {
  id: string;
  provider: Provider;
  event_id: string;
  entry: string | null;
  token: string | null;
  agreed: string | null;
  sent: string | null;
  fate: "goes" | "stays" | null;
  is_busy: 0 | 1;
  is_organizer: 0 | 1;
  /** Only somebody else can move the event. */
  is_fixed: 0 | 1;
  guests: number;
  start_at: string;
  /** The notes that Halvery has written to a copy. Null once somebody has changed them in the outside calendar. */
  notes: string | null;
  /** Microsoft has added its link to a Teams meeting to the notes. Only read when changes are sent. */
  has_teams?: 0 | 1;
}

/** The id of a new copy, until the outside calendar has returned the real one. */
export const temporaryId = (token: string): string => `?${token}`;

/** After a crash this runs again, and changes nothing twice. */
export async function importEvents(
  account: Account,
  connection: Connection,
  news: ListedEvents,
): Promise<Counts> {
  const { provider } = connection;
  const counts: Counts = { inserted: 0, updated: 0, deleted: 0, ignored: 0 };
  await writeInChunks(account, [...news.gone, ...news.events], (tx, chunk) => {
    assertConnected(tx, connection);
    const zone = accountZone(tx);
    for (const item of chunk) {
      const { id, token } = typeof item === "string" ? { id: item, token: tokenIn(item) } : item;
      const known = tx.get<KnownEvent>(
        "SELECT * FROM outside_events WHERE provider = ? AND event_id IN (?, ?)",
        provider,
        id,
        temporaryId(token ?? ""),
      );
      const outcome =
        typeof item === "string"
          ? deleteEvent(tx, known)
          : importEvent(tx, connection, item, known, zone);
      if (outcome) counts[outcome]++;
    }
  });
  if (news.isWhole) account.write((tx) => deleteUnlisted(tx, provider, news));
  return counts;
}

/** Also deletes the entry, and its copy in the user's other calendar, unless that has guests who would be notified. */
function deleteEvent(tx: Tx, known: KnownEvent | undefined): Outcome {
  if (!known) return "ignored";
  tx.run("DELETE FROM outside_events WHERE id = ?", known.id);
  const task = known.entry && !known.fate ? taskNamed(tx, known.entry) : null;
  if (!task) return "ignored";
  tx.run(
    "UPDATE outside_events SET fate = 'goes' WHERE entry = ? AND is_organizer = 1 AND guests = 0",
    known.entry,
  );
  deleteTask(tx, task.id);
  return "deleted";
}

function importEvent(
  tx: Tx,
  { provider, cursor_since }: Connection,
  event: OutsideEvent,
  known: KnownEvent | undefined,
  zone: string,
): Outcome {
  if (!event.start || !event.end || event.end < event.start) return "ignored";
  // The dates of a series are listed, too. An event that begins to repeat keeps its entry.
  if (event.isSeries && !known?.entry) return deleteEvent(tx, known);
  // Some lists leave out the token of a copy.
  const token = event.token ?? known?.token ?? null;
  const { times, columns } = columnsOf(event, zone);
  const row = {
    ...columns,
    event_id: event.id,
    token,
    // The copy still has no entry.
    ...(token && !known?.entry && { agreed: agreedText(event) }),
    ...(token && known?.entry && { notes: unchangedNotes(tx, known, event) }),
  };
  const id = known?.id ?? insert(tx, "outside_events", { provider, ...row });
  if (known) update(tx, "outside_events", id, row);

  if (known?.fate) return "ignored";
  if (known?.entry && event.isDeclined && !token) return dropEntry(tx, known);
  if (known?.entry) return updateEntry(tx, known, event, zone);
  const equal = known ? undefined : equalEntry(tx, provider, event, times.start);
  if (equal) {
    update(tx, "outside_events", id, { entry: equal.name, agreed: agreedText(event) });
    return "ignored";
  }
  // A copy from an earlier connection gets its entry when changes are sent.
  if (token || !event.isOwn || times.end <= tx.now) return "ignored";
  const imported = findImportedMeeting(tx, times.start);
  if (imported) {
    const agreed = agreedText(toEntry(taskById(tx, imported), zone));
    update(tx, "outside_events", id, { entry: imported, agreed });
    return "ignored";
  }
  const task = createTask(
    // Events from before the calendar was connected start no workflows, as with imports.
    cursor_since ? tx : withoutEvents(tx),
    {
      kind: "event",
      title: event.title,
      location: event.place,
      notes: event.notes?.slice(0, TASK_FIELDS.notes.maxLength),
      ...toTaskTimes(event, zone),
    },
    false,
  );
  update(tx, "outside_events", id, { entry: entryName(task), agreed: agreedText(event) });
  return "inserted";
}

/** The user has declined, so the event only shows in the calendar from now on. */
function dropEntry(tx: Tx, { id, entry }: KnownEvent): Outcome {
  update(tx, "outside_events", id, { entry: null, agreed: null, sent: null });
  const task = entry && taskNamed(tx, entry);
  if (!task) return "ignored";
  deleteTask(tx, task.id);
  return "deleted";
}

/** Returns the notes that Halvery has written, if the event still has them. */
function unchangedNotes(db: Db, { entry, notes }: KnownEvent, event: OutsideEvent): string | null {
  const ours = notesOf(db, entry as string) ?? "";
  if (areSameNotes(event.notes, ours)) return ours;
  return notes !== null && areSameNotes(event.notes, notes) ? notes : null;
}

/** Changes the entry like the event. If both sides have changed the same, the later change counts. */
function updateEntry(tx: Tx, known: KnownEvent, event: OutsideEvent, zone: string): Outcome {
  const theirs = agreedText(event);
  if (theirs === known.agreed || !known.entry) return null;
  if (theirs === known.sent) {
    update(tx, "outside_events", known.id, { agreed: theirs, sent: null });
    return null;
  }
  const task = taskNamed(tx, known.entry);
  if (!task) return null;
  const { updated_at } = tx.get<{ updated_at: string }>(
    "SELECT updated_at FROM tasks WHERE id = ?",
    task.id,
  ) as { updated_at: string };
  const ours = toEntry(task, zone);
  const merged = merge(known, ours, event, updated_at > event.changedAt);
  const changed = updateTask(tx, task.id, toTaskFields(merged, task, zone));
  // A task can't hold all, such as an hour in place of a day. The next sync writes its version back.
  update(tx, "outside_events", known.id, { agreed: theirs, sent: null, entry: entryName(changed) });
  return agreedText(merged) === agreedText(ours) ? null : "updated";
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
      is_fixed: event.isFixed ? 1 : 0,
      guests: event.guests,
      series_id: event.series,
    },
  };
}

/** Keeps events whose entry is outside the window now, so that they aren't imported again when the window reaches them. */
function deleteUnlisted(tx: Tx, provider: Provider, { events, window }: ListedEvents): void {
  tx.run(
    `DELETE FROM outside_events WHERE provider = ?
       AND event_id NOT IN (SELECT value FROM json_each(?))
       AND (entry IS NULL OR (end_at > ? AND start_at < ?))`,
    provider,
    JSON.stringify(events.map(({ id }) => id)),
    window.from,
    window.to,
  );
}
