import type { TableAccess } from "../store/guard.ts";
import { recordTable, type Step } from "../store/steps.ts";

export const tagSteps: Step[] = [
  {
    name: "tags:1",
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
];

export const tagAccess: TableAccess = {
  tags: {},
  saved_views: {},
  custom_fields: {},
  custom_field_values: {},
};
