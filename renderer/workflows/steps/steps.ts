/** The steps of a workflow while it is edited, and what each does in one line. */
import type {
  ActionType,
  StepConfig,
  StopIf,
  WorkflowStep,
} from "../../../domain/api/workflows.ts";
import { actionOf } from "../../../domain/workflows/actions.ts";
import { missingIn } from "../../../domain/workflows/needs.ts";
import { stepNumberLabel } from "../../../domain/workflows/variables.ts";
import { formatDelaySeconds } from "../../../domain/workflows/waits.ts";

/** Within a branch a wait begins at nothing, since it can't be long there. */
export function newConfig(type: ActionType, isNested = false): StepConfig {
  if (type === "branch") return { condition: { all: [] } };
  return type === "delay" && !isNested ? { delay_seconds: 3_600 } : {};
}

export const newStep = (type: ActionType, isNested = false): WorkflowStep => ({
  id: `s_${crypto.randomUUID().slice(0, 8)}`,
  type,
  config: newConfig(type, isNested),
});

/** What it lacks, or the first step within it that lacks something. */
export function missingWithin(step: WorkflowStep): string | undefined {
  const { then = [], else: otherwise = [] } = step.config;
  const within = step.type === "branch" ? [...then, ...otherwise] : [];
  return missingIn(step) ?? within.map(missingWithin).find(Boolean);
}

export type EditSteps = (
  change: (steps: readonly WorkflowStep[]) => readonly WorkflowStep[],
) => void;

export const withChanged = (
  steps: readonly WorkflowStep[],
  at: number,
  changes: Partial<WorkflowStep>,
): WorkflowStep[] => steps.map((step, i) => (i === at ? { ...step, ...changes } : step));

/** For lists of references: "Create task — Call back". */
export function stepLabel({ type, config }: WorkflowStep, index: number): string {
  const label = actionOf(type)?.label ?? "Apply tag";
  const name =
    config.title || config.subject || config.tag_name || String(config.body ?? "").slice(0, 30);
  return name ? `${label} — ${name}` : `${label} (step ${index + 1})`;
}

/** By which later steps read what it left. */
export const referenceOf = ({ id }: WorkflowStep, index: number): string =>
  id || stepNumberLabel(index);

const MOST_LETTERS = 60;
const quoted = (text: string) =>
  `"${text.slice(0, MOST_LETTERS)}${text.length > MOST_LETTERS ? "…" : ""}"`;
/** "to" with the name, or what it is where that isn't known. */
const named = (name: string | null | undefined, otherwise: string) =>
  name ? `"${name}"` : otherwise;
const countOf = (count: number, noun: string) => `${count} ${noun}${count === 1 ? "" : "s"}`;

const SUMMARIES: Record<ActionType, (config: StepConfig) => string | undefined | false | null> = {
  apply_tag: ({ tag_name: tag }) => tag && `Apply tag "${tag}"`,
  remove_tag: ({ tag_name: tag }) => tag && `Remove tag "${tag}"`,
  send_sms: ({ body }) => body && `Send SMS: ${quoted(body)}`,
  send_email: ({ subject }) => subject && `Send email — ${subject}`,
  create_task: ({ title }) => title && `Create task: "${title}"`,
  create_note: ({ body }) => body && `Create note: ${quoted(body)}`,
  update_field: ({ entity_type, field, value }) =>
    field && `Set ${entity_type || "entity"}.${field} = ${JSON.stringify(value ?? "")}`,
  set_custom_field: ({ field_key: key, value }) =>
    key && `Set cf.${key.replace(/^cf\./, "")} = ${JSON.stringify(value ?? "")}`,
  fire_webhook: ({ url, method }) =>
    url && `${(method || "POST").toUpperCase()} ${url.replace(/^https?:\/\//, "")}`,
  add_to_campaign: ({ campaign_id, campaign_name: name }) =>
    (name || campaign_id) && `Add to campaign ${named(name, "")}`.trim(),
  move_deal_stage: ({ stage_id, stage_name: name }) =>
    (name || stage_id) && `Move deal to ${named(name, "stage")}`,
  create_deal: ({ title, value }) => title && `Create deal "${title}"${value ? ` · ${value}` : ""}`,
  set_deal_value: ({ value }) => value && `Set deal value to ${value}`,
  set_status: ({ status, status_name: name }) =>
    (name || status) && (name ? `Set status to "${name}"` : "Set contact status"),
  ilvy_call: ({ playbook_key: key }) =>
    `Frontdesk call (${key ? `playbook=${key}` : "default playbook"})`,
  branch({ condition, then = [], else: otherwise = [] }) {
    const conditions = condition?.all?.length || condition?.any?.length;
    if (!conditions) return null;
    return `If ${countOf(conditions, "condition")} match → ${countOf(then.length, "step")}, else ${otherwise.length}`;
  },
  delay: waitInWords,
};

/** Empty while it isn't told what to do. */
export const summaryOf = ({ type, config }: WorkflowStep): string =>
  SUMMARIES[type]?.(config) || "";

const STOPS: [keyof StopIf, string][] = [
  ["reply", "reply"],
  ["meeting", "book a meeting"],
  ["optout", "opt out"],
];

function waitInWords(config: StepConfig): string | null {
  const { until_date: date, until_time: time, delay_seconds: seconds, stop_if } = config;
  const stops = STOPS.filter(([key]) => stop_if?.[key]).map(([, words]) => words);
  const suffix = stops.length > 0 ? ` · stop if they ${stops.join(" / ")}` : "";
  if (date === "") return "Wait until a date (not picked yet)";
  if (date) {
    const offset = config.until_offset_days ?? 0;
    const days = `${countOf(Math.abs(offset), "day")} ${offset < 0 ? "before" : "after"} `;
    return `Wait until ${offset ? days : ""}${date} at ${time || "09:00"}${suffix}`;
  }
  if (time) return `Wait until the next ${time}${suffix}`;
  return seconds ? `Wait ${formatDelaySeconds(seconds)} before next step${suffix}` : null;
}
