/**
 * Whoever gives something a new name calls this, since saved views, workflows, forms, inbound webhooks and campaigns call
 * it by its name: they would stop without a word, write to the wrong people, or make a tag of the old name anew.
 */

import { namesInViews } from "../../tags/saved-views.ts";
import { namesInWorkflows, type Renaming } from "../../workflows/renaming.ts";
import { type Tx, update } from "../store/account.ts";

const TABLES: Record<Renaming["what"], string> = {
  tag: "tags",
  status: "contact_statuses",
  pipeline: "pipelines",
  stage: "deal_stages",
  form: "lead_forms",
  "meeting type": "meeting_types",
  campaign: "campaigns",
};
const IN_VIEWS = { tag: "tags", status: "status_name", stage: "stage_name" } as const;

export function carryName(tx: Tx, renaming: Renaming): void {
  const { what, id, before, after } = renaming;
  if (before === after) return;
  // Another pipeline, for one, may have a stage of the same name.
  const namesake = `SELECT id FROM ${TABLES[what]} WHERE name = ? AND id <> ? AND deleted_at IS NULL`;
  const isShared = tx.get(namesake, before, id) !== undefined;
  const isIt = (name: unknown) =>
    !isShared && typeof name === "string" && name.trim().toLowerCase() === before.toLowerCase();
  const renamed = (name: unknown) => (isIt(name) ? after : name);

  // Only workflows hold ids beside the names.
  const inWorkflows = namesInWorkflows(renaming, renamed);
  for (const column of ["trigger_config", "condition", "steps"]) {
    rewrite(tx, "workflows", column, inWorkflows);
  }
  if (isShared) return;
  if (what in IN_VIEWS) {
    const field = IN_VIEWS[what as keyof typeof IN_VIEWS];
    rewrite(tx, "saved_views", "filter_json", namesInViews(field, renamed));
  }
  if (what !== "tag") return;
  rewrite(tx, "campaigns", "audience_filter", function (key, value) {
    return this.type === "tag" && key === "value" ? renamed(value) : value;
  });
  // Forms and inbound webhooks put tags on who comes in by them.
  rewrite(tx, "lead_forms", "tags", (_, value) => renamed(value));
  rewrite(tx, "inbound_webhooks", "mapping_json", (key, value) => {
    if (key !== "static") return value;
    const given = value as Record<string, unknown>;
    const names = typeof given.tags === "string" ? given.tags.split(",") : given.tags;
    const tags = Array.isArray(names) && names.some(isIt) ? names.map(renamed) : given.tags;
    return Object.assign(given, { tags, tag_name: renamed(given.tag_name) });
  });
}

/** Gives each value in the JSON of a column to `next`, the inner ones first, as `JSON.parse` does. */
function rewrite(
  tx: Tx,
  table: string,
  column: string,
  next: (this: Record<string, unknown>, key: string, value: unknown) => unknown,
): void {
  const rows = tx.all<{ id: string; json: string }>(
    `SELECT id, ${column} AS json FROM ${table} WHERE deleted_at IS NULL AND ${column} IS NOT NULL`,
  );
  for (const { id, json } of rows) {
    const changed = JSON.stringify(JSON.parse(json, next));
    if (changed !== json) update(tx, table, id, { [column]: changed });
  }
}
