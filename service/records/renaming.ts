/**
 * Whoever gives something a new name calls this, since saved views, workflows, forms, inbound webhooks and campaigns call
 * it by its name: they would stop without a word, write to the wrong people, or make a tag of the old name anew.
 */
import type { InboundMapping, Json } from "../../domain/api/connections.ts";
import { type Tx, update } from "../store/account.ts";
import { renameInViews } from "../tags/saved-views.ts";
import { type Renaming, renameInWorkflows } from "../workflows/renaming.ts";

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
  renameInWorkflows(tx, renaming, isShared);
  if (isShared) return;
  if (what in IN_VIEWS) renameInViews(tx, IN_VIEWS[what as keyof typeof IN_VIEWS], before, after);
  if (what === "tag") renameTag(tx, before, after);
}

/** Forms and inbound webhooks put tags on who comes in by them, and campaigns go to who carries some. */
function renameTag(tx: Tx, before: string, after: string): void {
  const isIt = (name: Json) => String(name).trim().toLowerCase() === before.toLowerCase();
  const renamed = (name: Json) => (isIt(name) ? after : name);
  const change = (table: string, column: string, next: (json: string) => unknown) => {
    const rows = tx.all<{ id: string; json: string }>(
      `SELECT id, ${column} AS json FROM ${table} WHERE deleted_at IS NULL AND ${column} IS NOT NULL`,
    );
    for (const { id, json } of rows) {
      const changed = JSON.stringify(next(json));
      if (changed !== json) update(tx, table, id, { [column]: changed });
    }
  };
  change("campaigns", "audience_filter", (json) =>
    JSON.parse(json, function (this: { type?: string }, key, value) {
      return this.type === "tag" && key === "value" ? renamed(value) : value;
    }),
  );
  change("lead_forms", "tags", (json) => JSON.parse(json).map(renamed));
  change("inbound_webhooks", "mapping_json", (json) => {
    const { actions }: InboundMapping = JSON.parse(json);
    for (const { static: given } of actions) {
      const { tags, tag_name } = given;
      const names = typeof tags === "string" ? tags.split(",") : tags;
      if (Array.isArray(names) && names.some(isIt)) given.tags = names.map(renamed);
      if (tag_name !== undefined) given.tag_name = renamed(tag_name);
    }
    return { actions };
  });
}
