/** Declares the tables for files of records and for photos of contacts. `store/tables.ts` explains the words used here. */
import { type Migration, recordTable } from "../store/migrations.ts";
import { goesWith, type Tables } from "../store/tables.ts";

export const fileMigrations: Migration[] = [
  {
    name: "files:1",
    writtenAt: "2026-12-31T12:20",
    run: `
      ${recordTable(
        "record_files",
        `entity_type TEXT NOT NULL,
         entity_id TEXT NOT NULL,
         name TEXT NOT NULL,
         content_type TEXT NOT NULL,
         size_bytes INTEGER NOT NULL,
         file TEXT NOT NULL,
         thumb TEXT`,
      )}
      CREATE INDEX record_files_entity ON record_files (entity_id);

      -- Shown like a record's file, under its own id, but not listed among them.
      ${recordTable(
        "contact_photos",
        `contact_id TEXT NOT NULL,
         content_type TEXT NOT NULL,
         size_bytes INTEGER NOT NULL,
         file TEXT NOT NULL`,
      )}
      CREATE INDEX contact_photos_contact ON contact_photos (contact_id);

      -- Whether a file is still named is asked whenever a row goes.
      CREATE INDEX record_files_file ON record_files (file);
      CREATE INDEX record_files_thumb ON record_files (thumb) WHERE thumb IS NOT NULL;
      CREATE INDEX contact_photos_file ON contact_photos (file);
    `,
  },
];

export const fileTables: Tables = {
  record_files: {
    clients: {},
    reset: "emptied",
    backup: "replaced",
    purged: true,
    links: { entity_id: goesWith(["contacts", "companies", "deals"], { kind: "entity_type" }) },
    files: { file: "counted", thumb: "free" },
  },
  contact_photos: {
    clients: {},
    reset: "emptied",
    backup: "replaced",
    purged: true,
    links: { contact_id: goesWith("contacts", { once: [] }) },
    files: { file: "counted" },
  },
};
