import { countWarning } from "../core/records/deletion-warnings.ts";
import { type Migration, recordTable } from "../core/store/migrations.ts";
import { goesWith, type Link, outlives, type Tables } from "../core/store/tables.ts";
import { onZoneChange } from "./days.ts";
import { endAfterLastDays } from "./last-days.ts";
import { onTaskRestored } from "./tasks.ts";
import { seriesValues, taskValues } from "./values.ts";

export const taskMigrations: Migration[] = [
  {
    name: "tasks:1",
    writtenAt: "2026-12-31",
    run: `
      ${recordTable(
        "tasks",
        `title TEXT NOT NULL,
         description TEXT,
         due_at TEXT,
         end_at TEXT,
         location TEXT,
         completed_at TEXT,
         priority INTEGER NOT NULL DEFAULT 0,
         contact_id TEXT,
         company_id TEXT,
         deal_id TEXT,
         kind TEXT NOT NULL DEFAULT 'task',
         recurrence TEXT,
         recurrence_root TEXT,
         recurrence_end_date TEXT,
         recurrence_exceptions TEXT,
         notified_at TEXT,
         color_id TEXT,
         rsvp_status TEXT,
         rsvp_at TEXT,
         reminder_sms_hours TEXT,
         -- The day of its series that a row stands for, wherever it was moved to since.
         series_date TEXT,
         searchable_text TEXT NOT NULL DEFAULT ''`,
      )}
      CREATE INDEX tasks_time ON tasks (due_at, completed_at) WHERE deleted_at IS NULL;
      -- The order in which tasks are listed.
      CREATE INDEX tasks_listed ON tasks
        (completed_at IS NOT NULL, due_at IS NULL, due_at, created_at DESC) WHERE deleted_at IS NULL;
      CREATE INDEX tasks_series ON tasks (series_date, recurrence_root);
      CREATE INDEX tasks_root ON tasks (recurrence_root, due_at);
      CREATE INDEX tasks_contact ON tasks (contact_id);
      CREATE INDEX tasks_company ON tasks (company_id);
      CREATE INDEX tasks_deal ON tasks (deal_id);

      -- The last stretch of a series has the series' id.
      ${recordTable(
        "task_series",
        `root_id TEXT NOT NULL,
         recurrence TEXT NOT NULL,
         rule TEXT NOT NULL,
         zone TEXT NOT NULL,
         start_date TEXT NOT NULL,
         until_date TEXT,
         start_time TEXT NOT NULL,
         seconds INTEGER,
         skipped TEXT NOT NULL,
         title TEXT NOT NULL,
         description TEXT,
         kind TEXT NOT NULL,
         location TEXT,
         priority INTEGER NOT NULL,
         color_id TEXT,
         contact_id TEXT,
         company_id TEXT,
         deal_id TEXT,
         reminder_sms_hours TEXT`,
      )}
      CREATE INDEX task_series_root ON task_series (root_id, start_date);
      CREATE INDEX task_series_contact ON task_series (contact_id);
      CREATE INDEX task_series_deal ON task_series (deal_id);

      ${recordTable("notes", "contact_id TEXT, company_id TEXT, deal_id TEXT, body TEXT NOT NULL")}
      CREATE INDEX notes_contact ON notes (contact_id, created_at);
      CREATE INDEX notes_company ON notes (company_id, created_at);
      CREATE INDEX notes_deal ON notes (deal_id, created_at);
    `,
  },
  {
    name: "tasks:2",
    writtenAt: "2026-12-31T12:18",
    // Skips deleted dates in their series. Otherwise a date that was deleted with its contact or deal would come back
    // once its row is purged, or from a backup, which holds no deleted rows.
    run: `
      UPDATE task_series SET skipped = (
        SELECT json_group_array(date) FROM (
          SELECT value AS date FROM json_each(task_series.skipped) UNION
          SELECT series_date FROM tasks WHERE recurrence_root = task_series.root_id
            AND series_date IS NOT NULL AND deleted_at IS NOT NULL));

      CREATE TRIGGER tasks_date_deleted AFTER UPDATE OF deleted_at ON tasks
      WHEN NEW.series_date IS NOT NULL AND OLD.deleted_at IS NULL AND NEW.deleted_at IS NOT NULL
      BEGIN
        UPDATE task_series SET skipped = (
          SELECT json_group_array(date) FROM (
            SELECT value AS date FROM json_each(task_series.skipped) UNION SELECT NEW.series_date))
        WHERE root_id = NEW.recurrence_root;
      END;

      CREATE TRIGGER tasks_date_restored AFTER UPDATE OF deleted_at ON tasks
      WHEN NEW.series_date IS NOT NULL AND OLD.deleted_at IS NOT NULL AND NEW.deleted_at IS NULL
      BEGIN
        UPDATE task_series SET skipped = (
          SELECT json_group_array(value) FROM json_each(task_series.skipped)
          WHERE value <> NEW.series_date)
        WHERE root_id = NEW.recurrence_root;
      END;
    `,
  },
  { name: "tasks:3", writtenAt: "2026-12-31T22:50", run: endAfterLastDays },
];

/** Coming appointments whose guest knows of them stay when the contact or deal is deleted, because the guest will come. */
const hasGuest = (root: string) => `EXISTS (
  SELECT 1 FROM bookings b
  WHERE b.task_id = ${root} AND b.told IS NOT 'cancelled' AND b.deleted_at IS NULL)`;

/** `series` is what the statement calls the table of series. */
const goesOn = (series: string, now: string) =>
  `coalesce(${series}.until_date, ${now}) >= substr(${now}, 1, 10)`;

const taskHasGuest = (now: string) => `
  iif(tasks.recurrence_root IS NULL, tasks.due_at > ${now}, EXISTS (
    SELECT 1 FROM task_series s WHERE s.root_id = tasks.recurrence_root AND ${goesOn("s", now)}))
  AND ${hasGuest("coalesce(tasks.recurrence_root, tasks.id)")}`;

const seriesHasGuest = (now: string) =>
  `${goesOn("task_series", now)} AND ${hasGuest("task_series.root_id")}`;

/** Like contacts and deals, tasks stay when their company is deleted. */
const linksUnless = (spared: Link["spared"]) => ({
  contact_id: goesWith("contacts", { spared }),
  company_id: outlives("companies"),
  deal_id: goesWith("deals", { spared }),
});

export const taskTables: Tables = {
  tasks: {
    clients: { update: ["notified_at"] },
    reset: "emptied",
    backup: "replaced",
    purged: true,
    links: linksUnless(taskHasGuest),
    values: taskValues,
    deletionWarning: countWarning(
      ["contacts", "deals"],
      // Counts a series once, because most of its dates aren't stored.
      (ofThese, now) => `SELECT count(DISTINCT coalesce(recurrence_root, id)) AS n FROM tasks
        WHERE ${ofThese} AND deleted_at IS NULL AND ${taskHasGuest(`'${now}'`)}`,
      [
        "1 coming appointment stays in the calendar, since its guest knows of it.",
        "# coming appointments stay in the calendar, since their guests know of them.",
      ],
    ),
    zoneMoved: onZoneChange,
    undone: onTaskRestored,
  },
  task_series: {
    clients: {},
    reset: "emptied",
    backup: "replaced",
    purged: true,
    links: linksUnless(seriesHasGuest),
    values: seriesValues,
  },
  notes: {
    clients: {},
    reset: "emptied",
    backup: "replaced",
    purged: true,
    links: {
      contact_id: goesWith("contacts"),
      company_id: goesWith("companies"),
      deal_id: goesWith("deals"),
    },
  },
};
