/**
 * Finds what workflows use, for when it is renamed or deleted. Conditions and schedules contain names, steps mostly
 * ids.
 */
import { FIELD_ENTITIES } from "../../domain/api/tags.ts";
import type { ActionType, StepConfig, WorkflowCondition } from "../../domain/api/workflows.ts";
import { needsValue } from "../../domain/workflows/conditions.ts";
import type { Mention, Names, Thing } from "../core/records/uses.ts";
import { workflowById } from "./rows.ts";
import { continueHeldRuns } from "./runs.ts";
import { planFiring } from "./schedule.ts";

/** The fields in which conditions compare names. */
const CONDITION_FIELDS: Record<string, RegExp> = {
  tags: /(^|\.)(tags|tag_name)$/,
  contact_statuses: /^((entity|contact)\.)?status$/,
  deal_stages: /(^|\.)((to_|from_)?stage_name|to_stage)$|^(entity\.)?stage$/,
  pipelines: /(^|\.)pipeline_name$/,
  lead_forms: /(^|\.)form_name$/,
  meeting_types: /(^|\.)meeting_type_name$/,
  campaigns: /(^|\.)source_campaign_name$/,
};

interface StepField {
  table: string;
  field: keyof StepConfig;
  as: "needed" | "given";
  by?: "id";
  words?: keyof StepConfig;
}

/** What each type of step names. Null if it names nothing that users can rename or delete. */
const STEP_FIELDS: Record<ActionType, StepField | null> = {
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
  set_custom_field: { table: "choices", field: "value", as: "given" },
  ilvy_call: { table: "contacts", field: "contact_id", as: "needed", by: "id" },
  send_sms: null,
  send_email: null,
  create_task: null,
  create_note: null,
  set_deal_value: null,
  update_field: null,
  fire_webhook: null,
  delay: null,
  branch: null,
};

type Row = Readonly<Record<string, unknown>>;

const findMentions =
  ({ isStart = false } = {}) =>
  (mention: Mention, row: Row) =>
    function (this: Row, key: string, value: unknown): unknown {
      const { thing, asked, offered, given, isThere, also } = mention;
      if ((key === "all" || key === "any") && Array.isArray(value)) {
        const conditions: WorkflowCondition[] = value;
        const hasOtherCondition = conditions.some((condition) => {
          const compared = comparedName(condition, thing, row);
          return compared === undefined || isThere(compared);
        });
        // Only a start condition may ignore a missing entry. In a branch, other records would take the other way.
        const isOneOfSeveral = isStart && key === "any" && hasOtherCondition;
        return conditions.flatMap((condition) => {
          const newName = needsValue(condition.op) && also(comparedName(condition, thing, row));
          // In `any`, one of both names is enough. In `all`, both names must be excluded.
          const isBoth = newName && EXCLUDES.test(condition.op) === (key === "all");
          return [
            inCondition(mention, condition, row, isOneOfSeveral),
            ...(isBoth ? [{ ...condition, value: newName }] : []),
          ];
        });
      }
      if (key === "config" && this.type) {
        return inStep(mention, STEP_FIELDS[this.type as ActionType], value as StepConfig, row);
      }
      // The audience of a schedule.
      if (thing.table === "tags" && key === "tags" && Array.isArray(value)) {
        return value.map((value.some(isThere) ? offered : asked).name);
      }
      // This text is "Pipeline › Stage".
      if (thing.table === "pipelines" && key === "stage_name") {
        const [pipeline, ...stage] = `${value}`.split(" › ");
        return stage.length > 0 ? [given.name(pipeline), ...stage].join(" › ") : value;
      }
      return value;
    };

/** Comparisons that exclude records. Without the missing entry they would let these in, so the workflow has to stop. */
const EXCLUDES = /^(not_|is_empty)/;

function inCondition(
  { thing, asked, offered, given }: Mention,
  condition: WorkflowCondition,
  row: Row,
  isOneOfSeveral: boolean,
): WorkflowCondition {
  const compared = comparedName(condition, thing, row);
  if (compared === undefined) return condition;
  const calls = isOneOfSeveral && !EXCLUDES.test(condition.op) ? offered : asked;
  if (thing.table === "custom_fields") {
    calls.name(compared);
    return condition;
  }
  // The editor keeps the value even for comparisons that don't use it.
  const { name, id } = needsValue(condition.op) ? calls : given;
  return { ...condition, value: id(name(compared)) as WorkflowCondition["value"] };
}

/** These records have a status of their own, not that of a contact. */
const PAPER_EVENTS = /^(invoice|payment|quote|document)\./;

function comparedName({ op, field, value }: WorkflowCondition, thing: Thing, row: Row): unknown {
  const { table, id, entity } = thing;
  const path = field.trim();
  if (entity) {
    const [, root, key] = /^(?:(entity|contact)\.)?cf\.(\w+)$/.exec(path) ?? [];
    // In workflows about deals, `cf` without a prefix also reads the contact's fields.
    const isOfContact = root === "contact" || (!root && entity === "contact");
    if (!key || !(isOfContact ? entity === "contact" : isAbout(entity, row))) return undefined;
    return table === "custom_fields" ? key : key === thing.field ? value : undefined;
  }
  if (value === id) return value;
  if (table === "contact_statuses" && !path.startsWith("contact.") && isAboutPaper(row))
    return undefined;
  const isNamed =
    CONDITION_FIELDS[table]?.test(path) || (op === "includes_tag" && table === "tags");
  return isNamed ? value : undefined;
}

const isAboutPaper = ({ trigger_event }: Row) => PAPER_EVENTS.test(`${trigger_event}`);

/** Messages are about contacts. Contacts, companies and deals can have tags. */
function isAbout(entity: string, { trigger_event }: Row): boolean {
  const [kind = ""] = `${trigger_event}`.split(".");
  const otherKinds: string[] = FIELD_ENTITIES.filter((kind) => kind !== "contact");
  return kind === "tag" || entity === (otherKinds.includes(kind) ? kind : "contact");
}

function inStep(
  mention: Mention,
  stepField: StepField | null | undefined,
  config: StepConfig,
  row: Row,
): StepConfig {
  const { thing } = mention;
  if (stepField?.table !== thing.table) return config;
  if (thing.field && !setsField(config, thing, row)) return config;
  const { field, as, by = "name", words } = stepField;
  const next = { ...config, [field]: mention[as][by](config[field]) };
  return words && config[words]
    ? { ...next, [words]: mention.words(next[field], config[words]) }
    : next;
}

const setsField = (
  { entity_type, field_key }: StepConfig,
  { entity = "", field }: Thing,
  row: Row,
): boolean =>
  field_key?.trim().replace(/^cf\./, "") === field &&
  (entity_type ? entity_type === entity : isAbout(entity, row));

export const workflowNames: Names = {
  columns: {
    trigger_config: findMentions(),
    condition: findMentions({ isStart: true }),
    steps: findMentions(),
  },
  beside: ["is_active", "trigger_event"],
  without: {
    warning: ({ name, is_active }) => (is_active ? `The workflow “${name}” pauses.` : undefined),
    // Workflows that were paused before get the entry in `missing`, too, so that users see it when they resume them.
    stop: (tx, id, isStopped) =>
      void tx.run(
        `UPDATE workflows SET resumes = is_active OR (? AND resumes),
           last_status = iif(is_active, 'auto_paused', last_status), is_active = 0 WHERE id = ?`,
        isStopped ? 1n : 0n,
        id,
      ),
    resume(tx, id) {
      const resumed = tx.run(
        "UPDATE workflows SET is_active = 1, resumes = 0, last_status = NULL WHERE id = ? AND resumes",
        id,
      );
      if (!resumed) return;
      continueHeldRuns(tx, id);
      planFiring(tx, workflowById(tx, id));
    },
  },
};
