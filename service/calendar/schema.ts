import { z } from "zod";
import { isZone } from "../../domain/zones.ts";
import { countWarning } from "../core/records/deletion-warnings.ts";
import { type Migration, recordTable } from "../core/store/migrations.ts";
import { goesWith, outlives, type Tables } from "../core/store/tables.ts";
import { instant, jsonOf, listOfTexts } from "../core/store/values.ts";
import { bookingMessages } from "./expected-guests.ts";
import {
  availability,
  buffer_min,
  duration_min,
  max_advance_days,
  min_notice_hours,
  questions,
  reminderHours,
} from "./fields.ts";
import { untoldWarning } from "./untold-guests.ts";

export const calendarMigrations: Migration[] = [
  {
    name: "calendar:1",
    writtenAt: "2026-12-31T12:48",
    run: `
      ${recordTable(
        "meeting_types",
        `name TEXT NOT NULL,
         slug TEXT NOT NULL,
         description TEXT,
         duration_min INTEGER NOT NULL,
         buffer_min INTEGER NOT NULL,
         min_notice_hours INTEGER NOT NULL,
         max_advance_days INTEGER NOT NULL,
         availability TEXT NOT NULL,
         location_type TEXT,
         location TEXT,
         reminder_sms_hours TEXT NOT NULL,
         status_id TEXT,
         intake_questions TEXT NOT NULL,
         is_active INTEGER NOT NULL DEFAULT 1,
         imported_from TEXT`,
      )}
      CREATE UNIQUE INDEX meeting_types_slug ON meeting_types (slug) WHERE deleted_at IS NULL;

      -- The guest of a meeting, and what the guest was last told. Only the task says when it takes place.
      ${recordTable(
        "bookings",
        `task_id TEXT NOT NULL,
         meeting_type_id TEXT,
         name TEXT NOT NULL,
         email TEXT,
         phone TEXT,
         timezone TEXT NOT NULL,
         reminder_hours TEXT NOT NULL,
         -- The start as the last mail had it, or "cancelled".
         told TEXT,
         -- What tells an imported booking from all others of its file.
         import_key TEXT`,
      )}
      CREATE INDEX bookings_task ON bookings (task_id);
      CREATE INDEX bookings_import ON bookings (import_key) WHERE import_key IS NOT NULL;

      -- For entries that overlap a booking.
      CREATE INDEX tasks_busy ON tasks (end_at, due_at) WHERE deleted_at IS NULL AND kind <> 'task';

      -- The last message to a guest on each topic.
      ${recordTable(
        "booking_messages",
        `booking_id TEXT NOT NULL,
         topic TEXT NOT NULL,
         start_at TEXT NOT NULL,
         text_id TEXT,
         email_id TEXT`,
      )}
      CREATE UNIQUE INDEX booking_messages_topic ON booking_messages (booking_id, topic);
    `,
  },
  {
    name: "calendar:2",
    writtenAt: "2026-12-31T22:55",
    run: `
      -- A meeting that was given to another contact is no longer that of its former guest.
      ALTER TABLE bookings ADD COLUMN contact_id TEXT;
      ALTER TABLE bookings ADD COLUMN follows_contact INTEGER NOT NULL DEFAULT 0;
      ALTER TABLE bookings ADD COLUMN told_dates TEXT;
      CREATE INDEX bookings_contact ON bookings (contact_id);
      UPDATE bookings SET contact_id = (SELECT contact_id FROM tasks WHERE id = task_id),
        follows_contact = meeting_type_id IS NULL AND import_key IS NULL;
      -- Two reminders may be due at the same time, each for another date.
      UPDATE jobs SET key = key || ' ' || json_extract(payload, '$.hours') WHERE kind = 'calendar.remind';
    `,
  },
  {
    name: "calendar:3",
    writtenAt: "2026-12-31T23:32",
    // The job that sends emails now turns to the service by itself.
    run: "DELETE FROM jobs WHERE kind = 'calendar.instead'",
  },
  {
    name: "calendar:former-slugs",
    writtenAt: "2027-01-01T10:07",
    // A list as JSON. Former addresses stay valid, because websites link to them.
    run: "ALTER TABLE meeting_types ADD COLUMN former_slugs TEXT NOT NULL DEFAULT '[]'",
  },
  {
    name: "calendar:told-places",
    writtenAt: "2027-01-01T10:33",
    run: `
      -- Only the first date of a series had the link to its video meeting.
      UPDATE tasks SET location = (SELECT r.location FROM tasks r WHERE r.id = tasks.recurrence_root)
      WHERE location IN ('Zoom', 'Google Meet', 'Microsoft Teams') AND recurrence_root IN (
        SELECT b.task_id FROM bookings b JOIN booking_links l ON l.booking_id = b.id);
      UPDATE task_series SET location = (SELECT r.location FROM tasks r WHERE r.id = task_series.root_id)
      WHERE location IN ('Zoom', 'Google Meet', 'Microsoft Teams') AND root_id IN (
        SELECT b.task_id FROM bookings b JOIN booking_links l ON l.booking_id = b.id);

      -- The present locations count as told, so that the update sends no messages.
      ALTER TABLE bookings ADD COLUMN told_places TEXT;
      UPDATE bookings SET told_places = iif(
        told_dates IS NULL,
        json_object(told, (SELECT location FROM tasks WHERE id = task_id)),
        (SELECT json_group_object(d.value, iif(
            EXISTS (SELECT 1 FROM tasks t WHERE t.recurrence_root = task_id AND t.series_date = d.key),
            (SELECT location FROM tasks t WHERE t.recurrence_root = task_id AND t.series_date = d.key),
            (SELECT location FROM task_series s WHERE s.root_id = task_id AND s.start_date <= d.key
             ORDER BY s.start_date DESC LIMIT 1)))
          FROM json_each(told_dates) d))
      WHERE told IS NOT NULL AND told <> 'cancelled';
    `,
  },
  {
    name: "calendar:booked-as",
    writtenAt: "2027-01-01T10:44",
    run: `
      -- The name of a deleted type. Once that is purged, it tells a booking from an invitation.
      ALTER TABLE bookings ADD COLUMN booked_as TEXT;
      UPDATE bookings SET booked_as = (
        SELECT name FROM meeting_types m WHERE m.id = meeting_type_id AND m.deleted_at IS NOT NULL);
      UPDATE bookings SET booked_as = (
        SELECT replace(title, ' — with ' || bookings.name, '') FROM tasks t WHERE t.id = task_id)
      WHERE meeting_type_id IS NULL AND import_key IS NULL AND follows_contact = 0;
    `,
  },
  {
    name: "calendar:told-repeat",
    writtenAt: "2027-01-02T00:30",
    run: `
      -- How often a series repeats, as its guest was last told. The present rule counts as told, so that the update sends
      -- no messages. The last stretch of a series has the series' id.
      ALTER TABLE bookings ADD COLUMN told_repeat TEXT;
      UPDATE bookings SET told_repeat = (
        SELECT json_object('rule', rule || ' ' || CASE rule
            WHEN 'FREQ=WEEKLY' THEN (strftime('%w', start_date) + 6) % 7 + 1
            WHEN 'FREQ=MONTHLY' THEN CAST(strftime('%d', start_date) AS INTEGER)
            WHEN 'FREQ=YEARLY' THEN CAST(strftime('%m', start_date) AS INTEGER) || '-'
              || CAST(strftime('%d', start_date) AS INTEGER)
            ELSE '' END || ' ' || start_time)
        FROM task_series WHERE id = task_id)
      WHERE told IS NOT NULL AND told <> 'cancelled';
    `,
  },
  {
    name: "calendar:removed-addresses",
    writtenAt: "2027-01-02T06:05",
    // Coming bookings kept the address and number after these were removed from the contact.
    run: `UPDATE bookings SET email = NULL, phone = (
        SELECT iif(concat(c.phone, c.phone_secondary) = '', NULL, bookings.phone) FROM contacts c WHERE c.id = contact_id)
      WHERE follows_contact = 0 AND import_key IS NULL AND EXISTS (
        SELECT 1 FROM removed_addresses x JOIN contacts c ON c.id = x.contact_id
        WHERE c.id = bookings.contact_id AND coalesce(c.email, '') = '' AND lower(x.email) = lower(bookings.email))
      AND EXISTS (
        SELECT 1 FROM tasks t WHERE t.id = task_id
          AND (t.due_at > strftime('%Y-%m-%dT%H:%M:%fZ') OR t.recurrence_root IS NOT NULL))`,
  },
];

export const calendarTables: Tables = {
  meeting_types: {
    clients: {},
    reset: "emptied",
    backup: "replaced",
    purged: true,
    links: { status_id: outlives("contact_statuses") },
    same: ["slug"],
    values: {
      duration_min,
      buffer_min,
      min_notice_hours,
      max_advance_days,
      availability: jsonOf(availability, "readable"),
      reminder_sms_hours: jsonOf(reminderHours, "a list of hours"),
      intake_questions: jsonOf(questions, "a list of questions"),
      former_slugs: listOfTexts,
    },
  },
  bookings: {
    messages: bookingMessages,
    clients: "hidden",
    reset: "emptied",
    backup: "replaced",
    purged: true,
    links: {
      task_id: goesWith("tasks"),
      meeting_type_id: outlives("meeting_types"),
      // Guests who are still expected get reminders, and can move or cancel.
      contact_id: outlives("contacts", {
        forgotten: true,
        spared: (now) =>
          `(SELECT due_at > ${now} OR recurrence_root IS NOT NULL FROM tasks WHERE id = task_id)`,
      }),
    },
    deletionWarning: [
      countWarning(
        ["tasks"],
        (ofThese, now) => `SELECT count(DISTINCT b.id) AS n FROM tasks t
          JOIN bookings b ON b.task_id = coalesce(t.recurrence_root, t.id) AND b.deleted_at IS NULL
          LEFT JOIN contacts c ON c.id = b.contact_id AND b.follows_contact = 1 AND c.deleted_at IS NULL
          WHERE t.${ofThese} AND t.deleted_at IS NULL AND (t.due_at > '${now}' OR t.id = t.recurrence_root)
            AND b.told <> 'cancelled' AND b.import_key IS NULL
            AND iif(c.id IS NULL, concat(b.email, b.phone), concat(c.email, c.phone, c.phone_secondary)) <> ''`,
        [
          "The guest is told that it is cancelled.",
          "# guests are told that their meetings are cancelled.",
        ],
      ),
      untoldWarning,
    ],
    values: {
      timezone: z.string().refine(isZone, "is no time zone"),
      reminder_hours: jsonOf(reminderHours, "a list of hours"),
      told: instant.or(z.literal("cancelled")),
      told_dates: jsonOf(z.record(z.iso.date(), instant), "a list of dates"),
      told_places: jsonOf(z.record(instant, z.string().nullable()), "a list of places"),
      told_repeat: jsonOf(
        z.object({
          rule: z.string(),
          from: z.iso.date().optional(),
          until: z.iso.date().nullish(),
        }),
        "a rule to repeat by",
      ),
    },
  },
  booking_messages: {
    clients: "hidden",
    reset: "emptied",
    backup: "none",
    purged: true,
    links: {
      booking_id: goesWith("bookings"),
      text_id: outlives("sms_messages"),
      email_id: outlives("email_messages"),
    },
  },
};
