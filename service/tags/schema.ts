import { FIELD_ENTITIES, FIELD_TYPES, VIEW_ENTITIES } from "../../domain/api/tags.ts";
import { listOfMissing } from "../core/records/uses.ts";
import { type Migration, recordTable } from "../core/store/migrations.ts";
import { goesWith, type Tables } from "../core/store/tables.ts";
import { listOfTexts, oneOf } from "../core/store/values.ts";
import { viewNames } from "./saved-views.ts";

export const tagMigrations: Migration[] = [
  {
    name: "tags:1",
    writtenAt: "2026-12-31",
    run: `
      ${recordTable(
        "tags",
        "name TEXT NOT NULL, color TEXT, is_pinned INTEGER NOT NULL DEFAULT 0, position INTEGER NOT NULL DEFAULT 0",
      )}
      ${recordTable(
        "saved_views",
        `entity_type TEXT NOT NULL,
         name TEXT NOT NULL,
         color TEXT,
         filter_json TEXT NOT NULL,
         position INTEGER NOT NULL DEFAULT 0`,
      )}
      ${recordTable(
        "custom_fields",
        `entity_type TEXT NOT NULL,
         name TEXT NOT NULL,
         field_key TEXT NOT NULL,
         type TEXT NOT NULL,
         options TEXT,
         position INTEGER NOT NULL DEFAULT 0`,
      )}
      ${recordTable("custom_field_values", "custom_field_id TEXT NOT NULL, entity_id TEXT NOT NULL, value TEXT")}
      CREATE INDEX custom_field_values_entity ON custom_field_values (entity_id, custom_field_id);
      CREATE INDEX custom_field_values_field ON custom_field_values (custom_field_id);
    `,
  },
  {
    name: "tags:2",
    writtenAt: "2026-12-31T19:10",
    run: `
      -- Contains all columns that lists need, so that they are read from the index alone.
      DROP INDEX custom_field_values_entity;
      CREATE INDEX custom_field_values_entity ON custom_field_values
        (entity_id, custom_field_id, deleted_at, value);
    `,
  },
  {
    name: "tags:view-problems",
    writtenAt: "2027-01-01T09:55",
    // A sentence about deleted things that the filter asks for, such as a tag.
    run: "ALTER TABLE saved_views ADD COLUMN problem TEXT",
  },
  {
    name: "tags:missing",
    writtenAt: "2027-01-01T19:30",
    // The same as JSON (records/uses.ts).
    run: "ALTER TABLE saved_views ADD COLUMN missing TEXT",
  },
];

export const tagTables: Tables = {
  tags: {
    clients: {},
    reset: "emptied",
    backup: "replaced",
    purged: true,
    links: {},
    same: ["name"],
  },
  saved_views: {
    clients: {},
    reset: "kept",
    backup: "replaced",
    purged: true,
    links: {},
    same: ["entity_type", "name"],
    values: { entity_type: oneOf(VIEW_ENTITIES), missing: listOfMissing },
    names: viewNames,
  },
  custom_fields: {
    clients: {},
    reset: "kept",
    backup: "replaced",
    purged: true,
    links: {},
    same: ["entity_type", "field_key"],
    values: {
      entity_type: oneOf(FIELD_ENTITIES),
      type: oneOf(FIELD_TYPES),
      options: listOfTexts,
    },
  },
  custom_field_values: {
    clients: {},
    reset: "emptied",
    backup: "replaced",
    purged: true,
    links: {
      custom_field_id: goesWith("custom_fields"),
      entity_id: goesWith(["contacts", "companies", "deals"], { once: ["custom_field_id"] }),
    },
  },
};
