/** Workflows call things by their names, as people do, and go on meaning the same one when it has a new name. */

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

type Renamed = (name: unknown) => unknown;

/** For `JSON.parse`. Where others share the name, `renamed` leaves it: only what holds the id is sure to mean this one. */
export function namesInWorkflows({ what, id, before, after }: Renaming, renamed: Renamed) {
  return function (this: Record<string, unknown>, key: string, value: unknown): unknown {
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
    if (what === "pipeline" && key === "stage_name") {
      return `${value}`.replace(`${before} › `, () => `${renamed(before)} › `);
    }
    return value;
  };
}
