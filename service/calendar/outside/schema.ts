import { type Migration, recordTable } from "../../core/store/migrations.ts";
import { outlives, type Tables } from "../../core/store/tables.ts";

export const outsideMigrations: Migration[] = [
  {
    name: "calendar:outside:1",
    writtenAt: "2026-12-31T13:30",
    run: `
      -- The user's calendars at Google and Microsoft.
      ${recordTable(
        "outside_calendars",
        `provider TEXT NOT NULL UNIQUE,
         email TEXT,
         -- Null once it is disconnected. Its events stay known, so that nothing doubles when it comes back.
         refresh_token BLOB,
         -- From where changes are asked next time, and since when: its window moves on with a new one.
         cursor TEXT,
         cursor_since TEXT,
         last_sync_at TEXT,
         last_sync_error TEXT,
         needs_reconnect INTEGER NOT NULL DEFAULT 0,
         has_teams INTEGER NOT NULL DEFAULT 0`,
      )}
      -- Events in these calendars, as far as they are known here.
      ${recordTable(
        "outside_events",
        `provider TEXT NOT NULL,
         event_id TEXT NOT NULL,
         -- The entry here that it belongs to: a task's id, or the first date's id and the day of a series.
         entry TEXT,
         -- Set on copies that were made from here.
         token TEXT,
         title TEXT NOT NULL,
         start_at TEXT NOT NULL,
         end_at TEXT NOT NULL,
         link TEXT,
         is_busy INTEGER NOT NULL,
         is_organizer INTEGER NOT NULL,
         guests INTEGER NOT NULL,
         -- What both sides held last, as JSON.
         agreed TEXT,
         -- The same of what was written there last, until it is known whether it arrived.
         sent TEXT,
         -- The entry here was deleted: whether the event goes too, or stays.
         fate TEXT`,
      )}
      -- The account with which Zoom meetings are made for bookings.
      ${recordTable(
        "zoom_accounts",
        `zoom_account TEXT NOT NULL,
         client_id TEXT NOT NULL,
         client_secret BLOB NOT NULL,
         zoom_user TEXT NOT NULL,
         zoom_user_name TEXT,
         last_error TEXT`,
      )}
      -- Video meetings that were made for bookings.
      ${recordTable(
        "booking_links",
        `booking_id TEXT NOT NULL UNIQUE,
         kind TEXT NOT NULL,
         meeting_id TEXT NOT NULL,
         start_at TEXT NOT NULL`,
      )}
      CREATE UNIQUE INDEX outside_events_id ON outside_events (provider, event_id);
      CREATE INDEX outside_events_entry ON outside_events (entry);
      CREATE INDEX outside_events_time ON outside_events (end_at, start_at);
    `,
  },
  {
    name: "calendar:outside:over",
    writtenAt: "2027-01-01T10:34",
    run: `
      -- A meeting that comes back may have any of its former links.
      ALTER TABLE booking_links RENAME TO former_links;
      ${recordTable(
        "booking_links",
        `booking_id TEXT NOT NULL,
         kind TEXT NOT NULL,
         meeting_id TEXT NOT NULL,
         url TEXT,
         start_at TEXT NOT NULL,
         -- It was taken down with its meeting.
         is_over INTEGER NOT NULL DEFAULT 0`,
      )}
      INSERT INTO booking_links (id, user_id, booking_id, kind, meeting_id, url, start_at, created_at, updated_at)
        SELECT l.id, l.user_id, booking_id, l.kind, meeting_id, t.location, start_at, l.created_at, l.updated_at
        FROM former_links l LEFT JOIN bookings b ON b.id = l.booking_id LEFT JOIN tasks t ON t.id = b.task_id;
      DROP TABLE former_links;
      CREATE INDEX booking_links_booking ON booking_links (booking_id);
    `,
  },
  {
    name: "calendar:outside:notes",
    writtenAt: "2027-01-01T10:38",
    run: `
      -- Only somebody else can move the event.
      ALTER TABLE outside_events ADD COLUMN is_fixed INTEGER NOT NULL DEFAULT 0;
      -- The notes of a copy as they were written from here. Null once somebody has changed them there.
      ALTER TABLE outside_events ADD COLUMN notes TEXT;
      -- Listing all events again fills both columns.
      UPDATE outside_calendars SET cursor = NULL;
    `,
  },
  {
    name: "calendar:outside:series",
    writtenAt: "2027-01-01T18:33",
    run: `
      -- For a date, the id of the event that stands for its series.
      ALTER TABLE outside_events ADD COLUMN series_id TEXT;
      -- Lists all events again, with complete notes, and dates with the details of their series.
      UPDATE outside_calendars SET cursor = NULL WHERE provider = 'microsoft';
    `,
  },
];

export const outsideTables: Tables = {
  outside_calendars: { clients: "hidden", reset: "kept", backup: "none", purged: false, links: {} },
  zoom_accounts: { clients: "hidden", reset: "kept", backup: "none", purged: false, links: {} },
  booking_links: {
    clients: "hidden",
    reset: "emptied",
    // A restore changes nothing at Zoom, so the meetings there must stay known.
    backup: "stays",
    purged: false,
    links: { booking_id: outlives("bookings") },
  },
  outside_events: { clients: "hidden", reset: "emptied", backup: "none", purged: false, links: {} },
};
