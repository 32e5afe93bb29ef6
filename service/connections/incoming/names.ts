/** What a mapping gives to who comes in by it: tags by their names, a stage or a pipeline by its id. */
import type { Names } from "../../ground/records/naming.ts";

export const mappingNames: Names = {
  columns: {
    mapping_json:
      ({ thing: { table }, given }) =>
      (key, value) => {
        if (key !== "static") return value;
        const fixed = { ...(value as Record<string, unknown>) };
        if (table === "deal_stages") return changed(fixed, "stage_id", given.id);
        if (table === "pipelines") return changed(fixed, "pipeline_id", given.id);
        if (table !== "tags") return value;
        const names = typeof fixed.tags === "string" ? fixed.tags.split(",") : fixed.tags;
        const next = Array.isArray(names) ? names.map(given.name) : [];
        // A name may hold a comma, which a text of several can't.
        const isNew = next.some((name, at) => name !== (names as unknown[])[at]);
        return changed(isNew ? { ...fixed, tags: next } : fixed, "tag_name", given.name);
      },
  },
};

const changed = (
  fixed: Record<string, unknown>,
  key: string,
  next: (read: unknown) => unknown,
): Record<string, unknown> => (key in fixed ? { ...fixed, [key]: next(fixed[key]) } : fixed);
