/**
 * Bookings from the export of a scheduling program: its event types become meeting types, paused, and each booking a
 * meeting with its invitee. The file may come again: what is there already stays as it is. Nobody is told anything.
 */
import { z } from "zod";
import type { BookingsImportReply, BookingsPreview } from "../../domain/api/calendar.ts";
import { foldText } from "../../domain/text.ts";
import type { App } from "../ground/area.ts";
import { readBody, text } from "../ground/http/read.ts";
import { refuse } from "../ground/refusal.ts";
import { accountZone } from "../ground/settings/zone.ts";
import { insert, type Tx } from "../ground/store/account.ts";
import { withoutEvents } from "../ground/store/acting.ts";
import type { Db } from "../ground/store/sqlite.ts";
import { tellImported, tryOut } from "../import/parts.ts";
import { deleteTask } from "../tasks/deletion.ts";
import type { TaskRow } from "../tasks/rows.ts";
import { createTask, updateTask } from "../tasks/tasks.ts";
import { contactOfGuest } from "./guests.ts";
import { columnsOf, type ImportedBooking, readRows } from "./import-rows.ts";
import { typeBook } from "./import-types.ts";
import { entryBroughtIn } from "./joined-events.ts";
import { timeInWords } from "./times.ts";
import { titleOf } from "./titles.ts";

const MOST_ROWS = 50_000;
const MOST_TOLD = 100;
const LARGE = { limit: 64 * 1024 * 1024 };

const body = z.object({
  rows: z
    .array(z.record(z.string(), text()))
    .max(MOST_ROWS, { error: () => `holds more than ${MOST_ROWS.toLocaleString("en")} rows` }),
  include_past: z.boolean().default(true),
});

export function importRoutes(app: App): void {
  const run = (tx: Tx, { rows, include_past }: z.output<typeof body>) =>
    importBookings(tx, rows, include_past);

  app.post("/import/calendly/preview", async (c) => {
    const given = await readBody(c, body, LARGE);
    return c.json(tryOut(c.var.account, (tx) => run(tx, given)));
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
  loud: Tx,
  rows: Record<string, string>[],
  includePast: boolean,
): BookingsPreview {
  const tx = withoutEvents(loud);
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

  const types = typeBook(tx, timezone);
  const people = { create: new Set<string>(), update: new Set<string>() };
  const meetings = { create: 0, link: 0, future: 0, past: 0, already: 0 };
  for (const booking of wanted) {
    const typeId = types.idOf(booking);
    const { id, isNew } = contactOfGuest(tx, booking, null);
    if (isNew) people.create.add(id);
    else if (!people.create.has(id)) people.update.add(id);

    const key = keyOf(booking);
    if (isThere(tx, key)) {
      meetings.already++;
      continue;
    }
    const place = { contact_id: id, meeting_type_id: typeId, key, timezone };
    meetings[storeMeeting(tx, booking, place) ? "link" : "create"]++;
    meetings[booking.end > now ? "future" : "past"]++;
  }
  const still = new Set(all.filter(({ isCancelled }) => !isCancelled).map(keyOf));
  const cancelled = all.filter((booking) => booking.isCancelled && !still.has(keyOf(booking)));
  const gone = cancelled.filter((booking) => takeOut(tx, booking)).length;
  tellImported(loud, people.create);
  return {
    meeting_types: types.told(),
    contacts: { create: people.create.size, update: people.update.size },
    meetings: {
      ...meetings,
      cancelled: all.filter(({ isCancelled }) => isCancelled).length - gone,
      gone,
    },
    bad_rows_total: bad.length,
    bad_rows: bad.slice(0, MOST_TOLD),
    timezone,
    sample_times: wanted
      .slice(0, 3)
      .map(({ start }) => timeInWords(new Date(start).toISOString(), timezone)),
    columns,
  };
}

const keyOf = ({ start, type, email, name }: ImportedBooking): string =>
  [start, foldText(type, email ?? name)].join(" ");

const isThere = (db: Db, key: string): boolean =>
  db.get("SELECT id FROM bookings WHERE import_key = ? AND deleted_at IS NULL", key) !== undefined;

interface Place {
  contact_id: string;
  meeting_type_id: string;
  key: string;
  timezone: string;
}

/** Answers whether it joined an entry that was there. */
function storeMeeting(tx: Tx, booking: ImportedBooking, place: Place): boolean {
  const { contact_id, meeting_type_id, key, timezone } = place;
  const [due_at = "", end_at = ""] = [booking.start, booking.end].map((time) =>
    new Date(time).toISOString(),
  );
  const notes = notesOf(booking);
  const there = entryBroughtIn(tx, due_at);
  const meeting = {
    title: titleOf(booking.type, booking.name),
    due_at,
    end_at,
    // History, not something left undone.
    ...(end_at <= tx.now && { completed_at: end_at }),
    location: booking.location,
  };
  const about = { kind: "meeting", contact_id, ...(notes && { notes }) } as const;
  const { id } = there ? updateTask(tx, there, about) : createTask(tx, { ...meeting, ...about });
  insert(tx, "bookings", {
    task_id: id,
    meeting_type_id,
    name: booking.name,
    // Whoever took the booking tells its guest.
    email: null,
    timezone,
    reminder_hours: "[]",
    import_key: key,
  });
  return there !== undefined;
}

const notesOf = ({ answers }: ImportedBooking): string =>
  answers.map(({ label, answer }) => `${label}\n${answer}`).join("\n\n");

/** What was cancelled or moved there after it was brought in goes, unless somebody has changed it here. */
function takeOut(tx: Tx, booking: ImportedBooking): boolean {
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
  // Coming meetings are called as their type is by now.
  const names = [booking.type, task.type ?? booking.type];
  const isAsBrought =
    names.some((name) => task.title === titleOf(name, booking.name)) &&
    Date.parse(task.due_at ?? "") === booking.start &&
    Date.parse(task.end_at ?? "") === booking.end &&
    (task.description ?? "") === notesOf(booking) &&
    task.location === booking.location;
  if (isAsBrought) deleteTask(tx, task.id);
  return isAsBrought;
}
