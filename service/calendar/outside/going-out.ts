/** Sends changes of entries to an outside calendar. */

import { DAY_MS } from "../../../domain/durations.ts";
import {
  type Change,
  type OutsideCalendar,
  tokenFor,
  type Window,
} from "../../core/providers/calendars.ts";
import { Refusal, refuse } from "../../core/refusal.ts";
import { accountZone } from "../../core/settings/zone.ts";
import { type Account, insert, update } from "../../core/store/account.ts";
import { timeAfter } from "../../core/store/times.ts";
import { updateTask } from "../../tasks/tasks.ts";
import { UNDO_MS } from "../busy.ts";
import { type KnownEvent, temporaryId } from "./coming-in.ts";
import type { Provider } from "./connections.ts";
import { type OwnEntry, ownEntries, storedEntry, taskNamed, toTaskFields } from "./entries.ts";
import { foreignMeetingText } from "./foreign-meetings.ts";
import { agreedText, readAgreed } from "./merge.ts";

/** Stores each change before it is sent, so that a lost reply or a crash neither repeats nor undoes it. */
export async function sendChanges(
  account: Account,
  provider: Provider,
  calendar: OutsideCalendar,
  { to }: Window,
): Promise<void> {
  // Past events stay as they are.
  const dayAgo = new Date(account.now().getTime() - DAY_MS).toISOString();
  const entries = new Map(
    ownEntries(account, { from: dayAgo, to }).map((entry) => [entry.name, entry]),
  );
  const events = knownEvents(account, provider, dayAgo, [...entries.keys()]);
  let refusal: Refusal | undefined;
  /** One event that is refused doesn't stop the others. */
  const send = (entry: OwnEntry, event: KnownEvent) =>
    sendEntry(account, calendar, entry, event).catch((failure: unknown) => {
      if (!(failure instanceof Refusal) || !Object(failure.details).final) throw failure;
      const what = `“${entry.title.slice(0, 100)}” isn't taken there. All else is up to date.`;
      refusal ??= refuse(failure.code, what);
    });

  for (const event of events) {
    if (!event.entry) continue;
    const entry =
      entries.get(event.entry) ??
      (event.start_at < dayAgo ? undefined : storedEntry(account, event.entry));
    if (!entry) {
      await removeEvent(account, calendar, event, dayAgo);
      continue;
    }
    entries.delete(entry.name);
    // An entry that has begun to repeat has another name.
    if (event.fate || entry.name !== event.entry || !isAgreed(entry, event)) {
      await send(entry, event);
    }
  }
  for (const entry of entries.values()) {
    const token = tokenFor(account.id, entry.name);
    const former = events.find((event) => event.token === token);
    // A date that moved has taken along its copy, which has the token that this entry would get.
    const isTaken = former?.entry;
    const unusedToken = isTaken ? tokenFor(account.id, `${entry.name} ${former.id}`) : token;
    await send(entry, (!isTaken && former) || newCopy(account, provider, entry, unusedToken));
  }
  if (refusal) throw refusal;
}

/** Leaves out events of past years, which can't change any more. */
function knownEvents(
  account: Account,
  provider: Provider,
  dayAgo: string,
  names: string[],
): KnownEvent[] {
  const tokens = names.map((name) => tokenFor(account.id, name));
  return account.all(
    `SELECT *, event_id IN (SELECT meeting_id FROM booking_links WHERE kind = 'teams') AS has_teams
     FROM outside_events
     WHERE +provider = ? AND (entry IS NOT NULL OR token IS NOT NULL) AND (
       end_at >= ? OR fate IS NOT NULL OR entry IN (SELECT value FROM json_each(?))
       OR token IN (SELECT value FROM json_each(?)))`,
    provider,
    dayAgo,
    JSON.stringify(names),
    JSON.stringify(tokens),
  );
}

/** The user may have given somebody else's meeting another title. */
function isAgreed(entry: OwnEntry, event: KnownEvent): boolean {
  const { agreed, notes, is_fixed } = event;
  if (!agreed) return false;
  const { title } = is_fixed ? readAgreed(agreed) : entry;
  const areNotesThere = !areNotesOurs(event) || notes === (entry.notes ?? "");
  return agreedText({ ...entry, title }) === agreed && areNotesThere;
}

/**
 * Whether the notes of a copy may be replaced by those of the entry. They may not if somebody has changed them in the
 * outside calendar, or if guests could read them. Notes without the link to a Teams meeting would turn that meeting off.
 */
const areNotesOurs = ({ token, notes, guests, has_teams }: KnownEvent): boolean =>
  token !== null && notes !== null && guests === 0 && !has_teams;

function newCopy(account: Account, provider: Provider, entry: OwnEntry, token: string): KnownEvent {
  return account.write((tx) => {
    const id = insert(tx, "outside_events", {
      provider,
      event_id: temporaryId(token),
      entry: entry.name,
      token,
      title: entry.title,
      start_at: entry.start,
      end_at: entry.end,
      is_busy: Number(entry.isBusy),
      is_organizer: 1,
      guests: 0,
      notes: entry.notes ?? "",
    });
    return tx.get<KnownEvent>("SELECT * FROM outside_events WHERE id = ?", id) as KnownEvent;
  });
}

async function sendEntry(
  account: Account,
  calendar: OutsideCalendar,
  entry: OwnEntry,
  event: KnownEvent,
): Promise<void> {
  const { name, title, notes } = entry;
  const agreed = agreedText(entry);
  const storeFields = (fields: Partial<KnownEvent & Pick<Change, "title">>) =>
    void account.write((tx) => update(tx, "outside_events", event.id, { ...fields }));
  // If the entry is deleted while this runs, its `fate` must not be overwritten.
  storeFields({ entry: name, sent: agreed, ...(event.fate && { fate: null }) });
  if (event.token && event.event_id === temporaryId(event.token)) {
    const event_id = await calendar.create(event.token, entry);
    return storeFields({ event_id, agreed, sent: null, notes: notes ?? "" });
  }
  if (isAgreed(entry, event)) return storeFields({ sent: null });
  const change = changeOf(entry, event);
  const isTaken = !event.is_fixed && (await calendar.change(event.event_id, change));
  if (!isTaken) return moveBack(account, calendar, entry, event);
  const more = {
    ...(change.notes !== undefined && { notes: notes ?? "" }),
    ...(change.isBusy && { is_busy: 1 as const }),
  };
  storeFields({ agreed, sent: null, title, ...more });
}

function changeOf(entry: OwnEntry, event: KnownEvent): Change {
  const { title, start, end, isAllDay, place, notes, isBusy } = entry;
  const former = event.agreed ? readAgreed(event.agreed) : entry;
  const isElsewhere = former.place !== place || former.start !== start || former.end !== end;
  return {
    ...{ title, start, end, isAllDay, place },
    isNews: isElsewhere,
    ...(areNotesOurs(event) && { notes }),
    // Whole days are usually free there. An entry that now has a time of day is busy.
    ...(isBusy && former.isAllDay && !isAllDay && { isBusy }),
  };
}

/** Moves the entry back, because the event is somebody else's, and adds a note that says so. */
async function moveBack(
  account: Account,
  calendar: OutsideCalendar,
  entry: OwnEntry,
  { id, event_id, provider }: KnownEvent,
): Promise<void> {
  const found = await calendar.find(event_id);
  account.write((tx) => {
    const task = taskNamed(tx, entry.name);
    // If the event was deleted, the next sync deletes the entry.
    if (!found || found === "deleted" || found.isOrganizer || !task) {
      return void update(tx, "outside_events", id, { agreed: agreedText(entry), sent: null });
    }
    update(tx, "outside_events", id, { agreed: agreedText(found), sent: null, is_fixed: 1 });
    const fields = toTaskFields({ ...found, title: entry.title }, task, accountZone(tx));
    const notes = [foreignMeetingText(provider), task.description].filter(Boolean).join("\n\n");
    const isNoted = task.description?.includes(foreignMeetingText(provider));
    updateTask(tx, task.id, { ...fields, ...(!isNoted && { notes }) });
  });
}

/** The entry is gone, or has no date any more. If the event stays, they belong together again when the entry comes back. */
async function removeEvent(
  account: Account,
  calendar: OutsideCalendar,
  event: KnownEvent,
  dayAgo: string,
): Promise<void> {
  const isPast = event.start_at < dayAgo;
  if (event.fate === "stays" || (isPast && !event.fate)) return;
  if (event.guests > 0 && !event.fate && mayComeBack(account, event)) return;
  const isCopy = event.token !== null;
  const isUnseen = isCopy && event.event_id === temporaryId(event.token as string);
  const goes = event.fate === "goes" || isCopy;
  if (goes && !isUnseen) await calendar.remove(event.event_id);
  account.write((tx) => {
    if (goes) tx.run("DELETE FROM outside_events WHERE id = ?", event.id);
    else update(tx, "outside_events", event.id, { fate: "stays" });
  });
}

/** The deletion of a contact can be undone for a moment, so nobody is told yet that it is cancelled. */
const mayComeBack = (account: Account, { entry }: KnownEvent): boolean =>
  account.get(
    "SELECT 1 FROM tasks WHERE id = ? AND deleted_at > ?",
    entry,
    timeAfter(account.now().toISOString(), -UNDO_MS),
  ) !== undefined;
