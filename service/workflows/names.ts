/** How workflows call things: conditions and schedules by their names, steps mostly by their ids. */
import type { ActionType, StepConfig, WorkflowCondition } from "../../domain/api/workflows.ts";
import type { Mention, Mentions, Names } from "../ground/records/naming.ts";
import { update } from "../ground/store/account.ts";
import type { Workflow } from "./rows.ts";
import { goOnWithHeld } from "./runs.ts";

/** What conditions read the names from. */
const FIELDS: Record<string, RegExp> = {
  tags: /(^|\.)(tags|tag_name)$/,
  contact_statuses: /^((entity|contact)\.)?status$/,
  deal_stages: /(^|\.)((to_|from_)?stage_name|to_stage)$/,
  lead_forms: /(^|\.)form_name$/,
  meeting_types: /(^|\.)meeting_type_name$/,
  campaigns: /(^|\.)source_campaign_name$/,
};

interface Named {
  table: string;
  field: keyof StepConfig;
  as: "needed" | "given";
  by?: "id";
  words?: keyof StepConfig;
}

const STEPS: Partial<Record<ActionType, Named>> = {
  apply_tag: { table: "tags", field: "tag_name", as: "given" },
  remove_tag: { table: "tags", field: "tag_name", as: "given" },
  set_status: {
    table: "contact_statuses",
    field: "status",
    as: "given",
    by: "id",
    words: "status_name",
  },
  move_deal_stage: {
    table: "deal_stages",
    field: "stage_id",
    as: "needed",
    by: "id",
    words: "stage_name",
  },
  create_deal: {
    table: "deal_stages",
    field: "stage_id",
    as: "given",
    by: "id",
    words: "stage_name",
  },
  add_to_campaign: {
    table: "campaigns",
    field: "campaign_id",
    as: "needed",
    by: "id",
    words: "campaign_name",
  },
  ilvy_call: { table: "contacts", field: "contact_id", as: "needed", by: "id" },
};

const calledIn =
  ({ isStart = false } = {}): Mentions =>
  (mention) =>
    function (key, value) {
      const { thing, asked, offered, given } = mention;
      if ((key === "all" || key === "any") && Array.isArray(value)) {
        // Whom a branch doesn't find goes the other way.
        const isOneOfSeveral = isStart && key === "any" && value.length > 1;
        return value.map((one: WorkflowCondition) => inCondition(mention, one, isOneOfSeveral));
      }
      if (key === "config" && this.type) {
        return inStep(mention, STEPS[this.type as ActionType], value as StepConfig);
      }
      // Those that a schedule runs for.
      if (thing.table === "tags" && key === "tags" && Array.isArray(value)) {
        return value.map(value.length > 1 ? offered.name : asked.name);
      }
      // Stages stand behind the name of their pipeline.
      if (thing.table === "pipelines" && key === "stage_name") {
        const [pipeline, ...stage] = `${value}`.split(" › ");
        return stage.length > 0 ? [given.name(pipeline), ...stage].join(" › ") : value;
      }
      return value;
    };

/** What keeps out would let in without it, however many others there are. */
const KEEPS_OUT = /^(not_|is_empty)/;

function inCondition(
  { thing, asked, offered }: Mention,
  condition: WorkflowCondition,
  isOneOfSeveral: boolean,
): WorkflowCondition {
  const { table, name, entity } = thing;
  const { op, field, value } = condition;
  const calls = isOneOfSeveral && !KEEPS_OUT.test(op) ? offered : asked;
  if (table === "custom_fields") {
    const [, root = "entity", named] = /^(?:(\w+)\.)?cf\.(\w+)$/.exec(field.trim()) ?? [];
    if (named === name && (root === "entity" || root === entity)) calls.name(name);
    return condition;
  }
  const isName = op === "includes_tag" && table === "tags";
  if (!isName && !FIELDS[table]?.test(field.trim())) return condition;
  return { ...condition, value: calls.name(value) as WorkflowCondition["value"] };
}

function inStep(mention: Mention, named: Named | undefined, config: StepConfig): StepConfig {
  if (named?.table !== mention.thing.table) return config;
  const { field, as, by = "name", words } = named;
  const next = { ...config, [field]: mention[as][by](config[field]) };
  return words && config[words]
    ? { ...next, [words]: mention.words(next[field], config[words]) }
    : next;
}

export const workflowNames: Names = {
  columns: {
    trigger_config: calledIn(),
    condition: calledIn({ isStart: true }),
    steps: calledIn(),
  },
  beside: ["is_active"],
  without: {
    told: ({ name, is_active }) => (is_active ? `The workflow “${name}” pauses.` : undefined),
    // Whoever resumes one that was paused before has to know, too.
    lose: (tx, id, problem) =>
      void tx.run(
        `UPDATE workflows SET problem = ?, updated_at = ?,
           last_status = iif(is_active, 'auto_paused', last_status), is_active = 0 WHERE id = ?`,
        problem,
        tx.now,
        id,
      ),
    find(tx, problem) {
      const found =
        "SELECT id, last_status FROM workflows WHERE problem = ? AND deleted_at IS NULL";
      for (const { id, last_status } of tx.all<Workflow>(found, problem)) {
        update(tx, "workflows", id, { problem: null });
        if (last_status !== "auto_paused") continue;
        update(tx, "workflows", id, { is_active: 1, last_status: null });
        goOnWithHeld(tx, id);
      }
    },
  },
};
