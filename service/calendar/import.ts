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
import { freeSlug, slugOf } from "../ground/settings/slugs.ts";
import { accountZone } from "../ground/settings/zone.ts";
import { insert, type Tx } from "../ground/store/account.ts";
import type { Db } from "../ground/store/sqlite.ts";
import { tellImported, tryOut } from "../import/parts.ts";
import { createTask, updateTask } from "../tasks/tasks.ts";
import { contactOfGuest } from "./guests.ts";
import { columnsOf, type ImportedBooking, readRows } from "./import-rows.ts";
import { entryBroughtIn } from "./joined-events.ts";
import { createMeetingType, meetingTypes } from "./meeting-types.ts";
import { timeInWords } from "./times.ts";
import { titleOf } from "./titles.ts";

const MINUTE = 60_000;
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
  const tx = { ...loud, quiet: true };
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

    const key = [booking.start, foldText(booking.type, booking.email ?? booking.name)].join(" ");
    if (isThere(tx, key)) {
      meetings.already++;
      continue;
    }
    const place = { contact_id: id, meeting_type_id: typeId, key, timezone };
    meetings[storeMeeting(tx, booking, place) ? "link" : "create"]++;
    meetings[booking.end > now ? "future" : "past"]++;
  }
  tellImported(loud, people.create);
  return {
    meeting_types: types.told(),
    contacts: { create: people.create.size, update: people.update.size },
    meetings: { ...meetings, cancelled: all.filter(({ isCancelled }) => isCancelled).length },
    bad_rows_total: bad.length,
    bad_rows: bad.slice(0, MOST_TOLD),
    timezone,
    sample_times: wanted
      .slice(0, 3)
      .map(({ start }) => timeInWords(new Date(start).toISOString(), timezone)),
    columns,
  };
}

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
  const notes = booking.answers.map(({ label, answer }) => `${label}\n${answer}`).join("\n\n");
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

/** Finds event types by name, and makes meeting types of those that aren't there. */
function typeBook(tx: Tx, timezone: string) {
  const known = new Map(meetingTypes(tx).map(({ id, name }) => [foldText(name), id]));
  const slugs = new Set(meetingTypes(tx).map(({ slug }) => slug));
  const list = new Map<string, { name: string; duration_min: number; bookings: number }>();
  let create = 0;
  return {
    idOf({ type, start, end }: ImportedBooking): string {
      const key = foldText(type);
      const duration_min = Math.min(480, Math.max(5, Math.round((end - start) / MINUTE)));
      const told = list.get(key) ?? { name: type, duration_min, bookings: 0 };
      told.bookings++;
      list.set(key, told);
      const there = known.get(key);
      if (there) return there;
      create++;
      const slug = freeSlug(slugOf(type) ? type : "meeting", (slug) => slugs.has(slug));
      slugs.add(slug);
      const { id } = createMeetingType(tx, {
        name: type.slice(0, 200),
        slug,
        duration_min,
        availability: { days: [1, 2, 3, 4, 5], start: "09:00", end: "17:00", timezone },
        is_active: false,
        imported_from: "Calendly",
      });
      known.set(key, id);
      return id;
    },
    told: () => ({ create, existing: list.size - create, list: [...list.values()] }),
  };
}
