/** Finds tags, choices and other records in a mapping: tags and choices by name, all others by id. */
import type { Names } from "../../core/records/uses.ts";

export const mappingNames: Names = {
  columns: {
    mapping_json: ({ thing, given }) =>
      function (key, value) {
        if (key !== "static") return value;
        const fixed = mapped(value as Fixed, given.id);
        if (thing.field && `${this.event}`.startsWith(`${thing.entity}.`)) {
          const customFields = Object(fixed.custom_fields) as Fixed;
          return changed(fixed, "custom_fields", () =>
            changed(customFields, thing.field, given.name),
          );
        }
        if (thing.table !== "tags") return fixed;
        const names = typeof fixed.tags === "string" ? fixed.tags.split(",") : fixed.tags;
        const next = Array.isArray(names) ? names.map(given.name) : [];
        // A name may contain a comma, so a text with several names becomes a list.
        const isNew = next.some((name, index) => name !== (names as unknown[])[index]);
        return changed(isNew ? { ...fixed, tags: next } : fixed, "tag_name", given.name);
      },
  },
};

type Fixed = Record<string, unknown>;

const mapped = (fixed: Fixed, next: (read: unknown) => unknown): Fixed =>
  Object.fromEntries(Object.entries(fixed).map(([key, read]) => [key, next(read)]));

const changed = (fixed: Fixed, key = "", next: (read: unknown) => unknown): Fixed =>
  key in fixed ? { ...fixed, [key]: next(fixed[key]) } : fixed;
