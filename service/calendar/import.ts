/**
 * Imports the export of a scheduling program: event types become paused meeting types, bookings become meetings. The
 * same file can be imported again. No guest gets a message.
 */
import { z } from "zod";
import type { BookingsImportReply, BookingsPreview } from "../../domain/api/calendar.ts";
import { foldText } from "../../domain/text.ts";
import type { App } from "../core/area.ts";
import { readBody, text } from "../core/http/read.ts";
import { refuse } from "../core/refusal.ts";
import { accountZone } from "../core/settings/zone.ts";
import { insert, type Tx } from "../core/store/account.ts";
import { withoutEvents } from "../core/store/acting.ts";
import type { Db } from "../core/store/sqlite.ts";
import { dryRun, publishImported } from "../import/shared.ts";
import { deleteTask } from "../tasks/deletion.ts";
import type { TaskRow } from "../tasks/rows.ts";
import { createTask, updateTask } from "../tasks/tasks.ts";
import { contactOfGuest } from "./guests.ts";
import { columnsOf, type ImportedBooking, readRows } from "./import-rows.ts";
import { typeFinder } from "./import-types.ts";
import { findOutsideEntry } from "./imported-events.ts";
import { timeInWords } from "./times.ts";
import { titleOf } from "./titles.ts";

const MAX_ROWS = 50_000;
const MAX_REPORTED = 100;
const LARGE = { limit: 64 * 1024 * 1024 };

const body = z.object({
  rows: z
    .array(z.record(z.string(), text()))
    .max(MAX_ROWS, { error: () => `holds more than ${MAX_ROWS.toLocaleString("en")} rows` }),
  include_past: z.boolean().default(true),
});

export function importRoutes(app: App): void {
  const run = (tx: Tx, { rows, include_past }: z.output<typeof body>) =>
    importBookings(tx, rows, include_past);

  app.post("/import/calendly/preview", async (c) => {
    const given = await readBody(c, body, LARGE);
    return c.json(dryRun(c.var.account, (tx) => run(tx, given)));
  });

  app.post("/import/calendly", async (c) => {
    const given = await readBody(c, body, LARGE);
    const { meeting_types, contacts, meetings } = c.var.account.write((tx) => run(tx, given));
    const done = {
      meeting_types_created: meeting_types.create,
      contacts: { created: contacts.create, updated: contacts.update },
      meetings: { created: meetings.create, linked: meetings.link, already: meetings.already },
    };
    return c.json({ done } satisfies BookingsImportReply);
  });
}

function importBookings(
  withEvents: Tx,
  rows: Record<string, string>[],
  includePast: boolean,
): BookingsPreview {
  const tx = withoutEvents(withEvents);
  const timezone = accountZone(tx);
  const columns = columnsOf(rows);
  if (!columns.event_type || !columns.start) {
    throw refuse(
      "INVALID_BODY",
      "This doesn't look like an export of scheduled events: it has no column for the event type or the start.",
    );
  }
  const read = readRows(rows, columns, timezone);
  const bad = read.flatMap((row) =>
    "reason" in row ? [{ row: row.line, reason: row.reason }] : [],
  );
  const all = read.flatMap((row) => ("reason" in row ? [] : [row]));
  const now = Date.parse(tx.now);
  const wanted = all.filter(({ isCancelled, end }) => !isCancelled && (includePast || end > now));

  const types = typeFinder(tx, timezone);
  const people = { create: new Set<string>(), update: new Set<string>() };
  const meetings = { create: 0, link: 0, future: 0, past: 0, already: 0 };
  for (const booking of wanted) {
    const typeId = types.idOf(booking);
    const { id, isNew } = contactOfGuest(tx, booking, null);
    if (isNew) people.create.add(id);
    else if (!people.create.has(id)) people.update.add(id);

    const key = keyOf(booking);
    if (isImported(tx, key)) {
      meetings.already++;
      continue;
    }
    const place = { contact_id: id, meeting_type_id: typeId, key, timezone };
    meetings[storeMeeting(tx, booking, place) ? "link" : "create"]++;
    meetings[booking.end > now ? "future" : "past"]++;
  }
  const bookedKeys = new Set(all.filter(({ isCancelled }) => !isCancelled).map(keyOf));
  const cancelled = all.filter((booking) => booking.isCancelled && !bookedKeys.has(keyOf(booking)));
  const deletedCount = cancelled.filter((booking) => deleteCancelled(tx, booking)).length;
  publishImported(withEvents, people.create);
  return {
    meeting_types: types.summary(),
    contacts: { create: people.create.size, update: people.update.size },
    meetings: {
      ...meetings,
      cancelled: all.filter(({ isCancelled }) => isCancelled).length - deletedCount,
      gone: deletedCount,
    },
    bad_rows_total: bad.length,
    bad_rows: bad.slice(0, MAX_REPORTED),
    timezone,
    sample_times: wanted
      .slice(0, 3)
      .map(({ start }) => timeInWords(tx, new Date(start).toISOString(), timezone)),
    columns,
  };
}

const keyOf = ({ start, type, email, name }: ImportedBooking): string =>
  [start, foldText(type, email ?? name)].join(" ");

const isImported = (db: Db, key: string): boolean =>
  db.get("SELECT id FROM bookings WHERE import_key = ? AND deleted_at IS NULL", key) !== undefined;

interface BookingLinks {
  contact_id: string;
  meeting_type_id: string;
  key: string;
  timezone: string;
}

/** Returns whether the booking was added to an existing entry. */
function storeMeeting(tx: Tx, booking: ImportedBooking, place: BookingLinks): boolean {
  const { contact_id, meeting_type_id, key, timezone } = place;
  const [due_at = "", end_at = ""] = [booking.start, booking.end].map((time) =>
    new Date(time).toISOString(),
  );
  const notes = notesOf(booking);
  const existing = findOutsideEntry(tx, due_at);
  const meeting = {
    title: titleOf(booking.type, booking.name),
    due_at,
    end_at,
    // A past meeting is done, not overdue.
    ...(end_at <= tx.now && { completed_at: end_at }),
    location: booking.location,
  };
  const about = { kind: "meeting", contact_id, ...(notes && { notes }) } as const;
  const { id } = existing
    ? updateTask(tx, existing, about)
    : createTask(tx, { ...meeting, ...about });
  insert(tx, "bookings", {
    task_id: id,
    meeting_type_id,
    name: booking.name,
    // The other program writes to the guest.
    email: null,
    timezone,
    reminder_hours: "[]",
    import_key: key,
  });
  return existing !== undefined;
}

const notesOf = ({ answers }: ImportedBooking): string =>
  answers.map(({ label, answer }) => `${label}\n${answer}`).join("\n\n");

/** Deletes a meeting that was cancelled or moved in the other program, unless somebody has changed it in Halvery. */
function deleteCancelled(tx: Tx, booking: ImportedBooking): boolean {
  const task = tx.get<
    Pick<TaskRow, "id" | "title" | "due_at" | "end_at" | "description" | "location"> & {
      type: string | null;
    }
  >(
    `SELECT t.*, m.name AS type FROM bookings b JOIN tasks t ON t.id = b.task_id
     LEFT JOIN meeting_types m ON m.id = b.meeting_type_id
     WHERE b.import_key = ? AND b.deleted_at IS NULL AND t.deleted_at IS NULL`,
    keyOf(booking),
  );
  if (!task) return false;
  // The meeting may have the present name of its type.
  const names = [booking.type, task.type ?? booking.type];
  const isUnchanged =
    names.some((name) => task.title === titleOf(name, booking.name)) &&
    Date.parse(task.due_at ?? "") === booking.start &&
    Date.parse(task.end_at ?? "") === booking.end &&
    (task.description ?? "") === notesOf(booking) &&
    task.location === booking.location;
  if (isUnchanged) deleteTask(tx, task.id);
  return isUnchanged;
}
