/** Workflows call things by their names, as people do, and go on meaning the same one when it has a new name. */
import { type Tx, update } from "../store/account.ts";

export interface Renaming {
  what: "tag" | "status" | "pipeline" | "stage" | "form" | "meeting type" | "campaign";
  id: string;
  before: string;
  after: string;
}

/** What conditions read the names from. */
const FIELDS: Record<Exclude<Renaming["what"], "pipeline">, RegExp> = {
  tag: /(^|\.)(tags|tag_name)$/,
  status: /^((entity|contact)\.)?status$/,
  stage: /(^|\.)((to_|from_)?stage_name|to_stage)$/,
  form: /(^|\.)form_name$/,
  "meeting type": /(^|\.)meeting_type_name$/,
  campaign: /(^|\.)source_campaign_name$/,
};

type Json = "trigger_config" | "condition" | "steps";

/** Where others share the name, only what holds the id is sure to mean this one. */
export function renameInWorkflows(
  tx: Tx,
  { what, id, before, after }: Renaming,
  isShared: boolean,
): void {
  const isIt = (name: unknown) =>
    !isShared && typeof name === "string" && name.trim().toLowerCase() === before.toLowerCase();
  const renamed = (name: unknown) => (isIt(name) ? after : name);

  function carryOver(this: Record<string, unknown>, key: string, value: unknown): unknown {
    const { op, field } = this;
    if (key === "value" && op) {
      const isName =
        (what === "tag" && op === "includes_tag") ||
        (what !== "pipeline" && FIELDS[what].test(`${field}`.trim()));
      return isName ? renamed(value) : value;
    }
    if (what === "tag" && key === "tag_name") return renamed(value);
    // Those that a schedule runs for.
    if (what === "tag" && key === "tags" && Array.isArray(value)) return value.map(renamed);
    // Steps hold the ids of these; the names are there to be read, some behind that of their pipeline.
    if (what === "status" && key === "status_name" && this.status === id) return after;
    if (what === "campaign" && key === "campaign_name" && this.campaign_id === id) return after;
    if (what === "stage" && key === "stage_name" && this.stage_id === id) {
      return `${value}`.endsWith(before) ? `${value}`.slice(0, -before.length) + after : value;
    }
    if (what === "pipeline" && key === "stage_name" && !isShared) {
      return `${value}`.replace(`${before} › `, () => `${after} › `);
    }
    return value;
  }

  const workflows = tx.all<{ id: string } & Record<Json, string | null>>(
    "SELECT id, trigger_config, condition, steps FROM workflows WHERE deleted_at IS NULL",
  );
  for (const { id: workflow, ...stored } of workflows) {
    const changed = Object.entries(stored).flatMap(([column, json]) => {
      const next = json && JSON.stringify(JSON.parse(json, carryOver));
      return next === json ? [] : [[column, next]];
    });
    if (changed.length > 0) update(tx, "workflows", workflow, Object.fromEntries(changed));
  }
}
