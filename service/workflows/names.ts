/** How workflows call things: conditions and schedules by their names, steps mostly by their ids. */
import { FIELD_ENTITIES } from "../../domain/api/tags.ts";
import type { ActionType, StepConfig, WorkflowCondition } from "../../domain/api/workflows.ts";
import { needsValue } from "../../domain/workflows/conditions.ts";
import type { Mention, Names, Thing } from "../ground/records/naming.ts";
import { workflowById } from "./rows.ts";
import { goOnWithHeld } from "./runs.ts";
import { planFiring } from "./schedule.ts";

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
  set_custom_field: { table: "choices", field: "value", as: "given" },
  ilvy_call: { table: "contacts", field: "contact_id", as: "needed", by: "id" },
};

/** The workflow that holds the text. */
type Row = Readonly<Record<string, unknown>>;

const calledIn =
  ({ isStart = false } = {}) =>
  (mention: Mention, row: Row) =>
    function (this: Row, key: string, value: unknown): unknown {
      const { thing, asked, offered, given, isThere, also } = mention;
      if ((key === "all" || key === "any") && Array.isArray(value)) {
        const conditions: WorkflowCondition[] = value;
        const goesOn = conditions.some((one) => {
          const called = calledBy(one, thing, row);
          return called === undefined || isThere(called);
        });
        // Whom a branch doesn't find goes the other way.
        const isOneOfSeveral = isStart && key === "any" && goesOn;
        return conditions.flatMap((one) => {
          const other = needsValue(one.op) && also(calledBy(one, thing, row));
          // Either will do among `any`, and neither is let in among `all`.
          const isBoth = other && KEEPS_OUT.test(one.op) === (key === "all");
          return [
            inCondition(mention, one, row, isOneOfSeveral),
            ...(isBoth ? [{ ...one, value: other }] : []),
          ];
        });
      }
      if (key === "config" && this.type) {
        return inStep(mention, STEPS[this.type as ActionType], value as StepConfig, row);
      }
      // Those that a schedule runs for.
      if (thing.table === "tags" && key === "tags" && Array.isArray(value)) {
        return value.map((value.some(isThere) ? offered : asked).name);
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
  { thing, asked, offered, given }: Mention,
  condition: WorkflowCondition,
  row: Row,
  isOneOfSeveral: boolean,
): WorkflowCondition {
  const called = calledBy(condition, thing, row);
  if (called === undefined) return condition;
  const calls = isOneOfSeveral && !KEEPS_OUT.test(condition.op) ? offered : asked;
  if (thing.table === "custom_fields") {
    calls.name(called);
    return condition;
  }
  // The editor keeps a value also while nothing is compared with it.
  const { name, id } = needsValue(condition.op) ? calls : given;
  return { ...condition, value: id(name(called)) as WorkflowCondition["value"] };
}

/** The records of these events have a status of their own. */
const PAPER = /^(invoice|payment|quote|document)\./;

/** Returns the name or id by which a condition asks for such a thing; undefined if it asks for something else. */
function calledBy({ op, field, value }: WorkflowCondition, thing: Thing, row: Row): unknown {
  const { table, id, entity } = thing;
  const path = field.trim();
  if (entity) {
    const [, root, key] = /^(?:(entity|contact)\.)?cf\.(\w+)$/.exec(path) ?? [];
    // On a deal, `cf` alone reads the fields of its contact, too.
    const isOfContact = root === "contact" || (!root && entity === "contact");
    if (!key || !(isOfContact ? entity === "contact" : isAbout(entity, row))) return undefined;
    return table === "custom_fields" ? key : key === thing.field ? value : undefined;
  }
  // An id is the same wherever it stands.
  if (value === id) return value;
  if (table === "contact_statuses" && !path.startsWith("contact.") && isPaper(row))
    return undefined;
  const isNamed = FIELDS[table]?.test(path) || (op === "includes_tag" && table === "tags");
  return isNamed ? value : undefined;
}

const isPaper = ({ trigger_event }: Row) => PAPER.test(`${trigger_event}`);

/** Returns whether the workflow may run for such records. Messages are about contacts, and tags are on all three kinds. */
function isAbout(entity: string, { trigger_event }: Row): boolean {
  const [kind = ""] = `${trigger_event}`.split(".");
  const others: string[] = FIELD_ENTITIES.filter((one) => one !== "contact");
  return kind === "tag" || entity === (others.includes(kind) ? kind : "contact");
}

function inStep(
  mention: Mention,
  named: Named | undefined,
  config: StepConfig,
  row: Row,
): StepConfig {
  const { thing } = mention;
  if (named?.table !== thing.table) return config;
  if (thing.field && !isSetting(config, thing, row)) return config;
  const { field, as, by = "name", words } = named;
  const next = { ...config, [field]: mention[as][by](config[field]) };
  return words && config[words]
    ? { ...next, [words]: mention.words(next[field], config[words]) }
    : next;
}

/** Returns whether the step writes to the field that a choice belongs to. */
const isSetting = (
  { entity_type, field_key }: StepConfig,
  { entity = "", field }: Thing,
  row: Row,
): boolean =>
  field_key?.trim().replace(/^cf\./, "") === field &&
  (entity_type ? entity_type === entity : isAbout(entity, row));

export const workflowNames: Names = {
  columns: {
    trigger_config: calledIn(),
    condition: calledIn({ isStart: true }),
    steps: calledIn(),
  },
  beside: ["is_active", "trigger_event"],
  without: {
    told: ({ name, is_active }) => (is_active ? `The workflow “${name}” pauses.` : undefined),
    // Whoever resumes one that was paused before has to know, too.
    stop: (tx, id, isStopped) =>
      void tx.run(
        `UPDATE workflows SET resumes = is_active OR (? AND resumes),
           last_status = iif(is_active, 'auto_paused', last_status), is_active = 0 WHERE id = ?`,
        isStopped ? 1n : 0n,
        id,
      ),
    goOn(tx, id) {
      const resumed = tx.run(
        "UPDATE workflows SET is_active = 1, resumes = 0, last_status = NULL WHERE id = ? AND resumes",
        id,
      );
      if (!resumed) return;
      goOnWithHeld(tx, id);
      planFiring(tx, workflowById(tx, id));
    },
  },
};
