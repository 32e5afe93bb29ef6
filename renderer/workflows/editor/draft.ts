import type {
  ScheduleConfig,
  TriggerType,
  WorkflowChanges,
  WorkflowConditionGroup,
  WorkflowDefinition,
  WorkflowStep,
  WorkflowSummary,
} from "../../../domain/api/workflows.ts";
import { type Change, changeFrom } from "../../../domain/changes.ts";
import {
  defaultScheduleConfig,
  validateScheduleConfig,
} from "../../../domain/workflows/schedule.ts";
import { WORKFLOW_TEMPLATES } from "../../../domain/workflows/templates.ts";
import { shopZone } from "../../api/whole-days.ts";
import { referenceOf } from "../steps/steps.ts";

export interface WorkflowDraft {
  name: string;
  description: string;
  is_active: boolean;
  trigger_type: TriggerType;
  /** The name of an event, or the id of an inbound webhook. */
  trigger_event: string;
  schedule: ScheduleConfig;
  condition: WorkflowConditionGroup;
  steps: readonly WorkflowStep[];
}

export function draftOf(source: Partial<WorkflowDefinition>): WorkflowDraft {
  const { condition, trigger_config: schedule, steps = [] } = source;
  return {
    name: source.name ?? "",
    description: source.description ?? "",
    is_active: source.is_active ?? true,
    trigger_type: source.trigger_type ?? "entity_event",
    trigger_event: source.trigger_event ?? (source.trigger_type ? "" : "contact.created"),
    schedule: schedule ? { timezone: shopZone(), ...schedule } : defaultScheduleConfig(shopZone()),
    condition: condition ?? {},
    // Stores the id of each step, so that later steps still find its output after it was moved.
    steps: steps.map((step, at) => ({ ...step, id: referenceOf(step, at) })),
  };
}

export const copyOf = (workflow: WorkflowSummary): WorkflowDraft =>
  draftOf({ ...workflow, name: `${workflow.name} (copy)`, is_active: false });

export const templateDraft = (id: string | null): WorkflowDraft =>
  draftOf(WORKFLOW_TEMPLATES.find((template) => template.id === id)?.definition ?? {});

export function definitionOf(draft: WorkflowDraft): WorkflowDefinition {
  const { trigger_type: type, condition, schedule } = draft;
  return {
    name: draft.name.trim(),
    description: draft.description.trim() || null,
    is_active: draft.is_active,
    trigger_type: type,
    trigger_event:
      type === "entity_event" || type === "inbound_webhook" ? draft.trigger_event : null,
    ...(type === "scheduled" && { trigger_config: schedule }),
    condition: condition.all?.length || condition.any?.length ? condition : null,
    steps: [...draft.steps],
  };
}

/** Returns only the changes, so that saving doesn't undo what others have changed since. */
export function changesIn(draft: WorkflowDraft, start: WorkflowDraft): WorkflowChanges {
  const before = new Map(Object.entries(definitionOf(start)));
  const isNew = (name: string, value: unknown) =>
    JSON.stringify(value) !== JSON.stringify(before.get(name));
  return Object.fromEntries(
    Object.entries(definitionOf(draft)).filter(([name, value]) => isNew(name, value)),
  );
}

/** Also contains the values that the user began from, so that the service notices changes by others. */
export function updateOf(
  draft: WorkflowDraft,
  start: WorkflowDraft,
  origin: WorkflowDefinition,
): Change<Partial<WorkflowDefinition>> {
  return changeFrom(origin, changesIn(draft, start));
}

const WORDS: Record<keyof WorkflowDefinition, string> = {
  name: "the name",
  description: "the description",
  is_active: "whether it is active",
  trigger_type: "the trigger",
  trigger_event: "the trigger",
  trigger_config: "the schedule",
  condition: "the conditions",
  steps: "the steps",
};

export interface Theirs {
  /** What somebody else has changed, such as "the name and the steps". */
  words: string;
  /** The changed parts of the draft. */
  values: Partial<WorkflowDraft>;
}

export function theirsIn(present: Partial<WorkflowDefinition>): Theirs {
  const fields = Object.keys(present) as (keyof WorkflowDefinition)[];
  const whole = draftOf(present);
  const parts = fields.map((field) => (field === "trigger_config" ? "schedule" : field));
  return {
    words: new Intl.ListFormat("en").format(new Set(fields.map((field) => WORDS[field]))),
    values: Object.fromEntries(parts.map((part) => [part, whole[part]])),
  };
}

/** Returns why the workflow can't be saved yet. The service checks the settings of the steps. */
export function faultOf({ name, steps, trigger_type, schedule }: WorkflowDraft): string | null {
  if (!name.trim()) return "Name is required";
  if (steps.length === 0) return "Add at least one action step";
  return trigger_type === "scheduled" ? validateScheduleConfig(schedule) : null;
}
