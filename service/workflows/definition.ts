/**
 * Checks the definition of a workflow. An active one must have all that its steps need, a paused one may be incomplete.
 */
import { z } from "zod";
import type {
  ScheduleConfig,
  WorkflowDefinition,
  WorkflowStep,
} from "../../domain/api/workflows.ts";
import { WORKFLOW_TRIGGER_EVENTS } from "../../domain/events.ts";
import { ACTION_TYPES, actionOf, missingSetting } from "../../domain/workflows/actions.ts";
import { COMPARISONS } from "../../domain/workflows/conditions.ts";
import { validateScheduleConfig } from "../../domain/workflows/schedule.ts";
import { stepNumberLabel } from "../../domain/workflows/variables.ts";
import { isShortWait } from "../../domain/workflows/waits.ts";
import { isZone } from "../../domain/zones.ts";
import { check, line, name, text } from "../core/http/read.ts";
import { refuse, refuseField } from "../core/refusal.ts";
import type { Db } from "../core/store/sqlite.ts";
import { ARMS } from "./next-step.ts";

const MAX_STEPS = 50;
const MAX_DEPTH = 3;
const TIME = /^([01]\d|2[0-3]):[0-5]\d$/;

/** Text as people type it. Programs may send a number or a boolean instead. */
const anyText = z
  .union([text(200_000), z.number().transform(String), z.boolean().transform(String)])
  .nullish();
const time = z.string().regex(TIME, "is not a time such as 09:00").nullish();

const conditions = z
  .array(
    z.object({
      field: text(500),
      op: z.enum(COMPARISONS.map(({ op }) => op)),
      value: z.union([text(), z.number(), z.boolean()]).nullish(),
    }),
  )
  .max(50, "holds more than 50 conditions")
  .optional();
const condition = z.object({ all: conditions, any: conditions }).nullish();

const tags = z
  .array(name())
  .max(5, "takes at most five tags")
  .min(1, "has no tag: pick at least one, or run it once with no contact");
export const schedule = z.object({
  recurrence: z.enum(["one_time", "hourly", "daily", "weekly"]),
  run_at: z
    .string()
    .regex(/^(\d{4}-\d\d-\d\dT\d\d:\d\d(:\d\d)?)?$/, "is not a date and time")
    .nullish(),
  time_of_day: time,
  minute_of_hour: z.number().int().min(0).max(59).nullish(),
  days_of_week: z.array(z.number().int().min(0).max(6)).max(7).nullish(),
  timezone: text(100)
    .refine((zone) => !zone || isZone(zone), "is not a time zone")
    .nullish(),
  audience: z.object({ tags }).nullish(),
});

const flag = z.boolean().optional();
/** All other fields are text. */
const config = z
  .object({
    due_in_days: z.number().min(0).max(3_650).nullish(),
    delay_seconds: z.number().int().min(0).nullish(),
    until_time: z.union([z.literal(""), time]),
    until_offset_days: z.number().int().min(-365).max(365).nullish(),
    stop_if: z.object({ reply: flag, meeting: flag, optout: flag }).nullish(),
    condition,
    ...Object.fromEntries(ARMS.map((arm) => [arm, z.array(z.unknown()).nullish()])),
  })
  .catchall(anyText);
const step = z.object({
  id: text(100).optional(),
  type: z.enum(ACTION_TYPES),
  config: config.default({}),
  on_error: z.enum(["abort", "continue"]).optional(),
});

const fields = z.object({
  name: name(),
  description: line(),
  is_active: z.boolean(),
  trigger_type: z.enum(["entity_event", "scheduled", "inbound_webhook", "manual"]),
  trigger_event: text(100).nullish(),
  trigger_config: schedule.nullish(),
  condition,
  steps: z.array(z.unknown()).min(1, "are missing: add at least one"),
});

export const definition = fields.extend({ is_active: z.boolean().default(true) });
export const changes = fields.partial().extend({
  reset_failures: z.boolean().optional(),
  before: z.looseObject({}).optional(),
});

export type WorkflowInput = z.output<typeof definition>;
export type WorkflowChanges = z.output<typeof changes>;

/** Returns the definition with an id for each step. Otherwise refuses it and says what is wrong with which step. */
export function checkDefinition(db: Db, fields: WorkflowInput): WorkflowDefinition {
  const { trigger_type: type, is_active } = fields;
  const result: WorkflowDefinition = {
    name: fields.name,
    description: fields.description ?? null,
    is_active,
    trigger_type: type,
    condition: fields.condition ?? null,
    trigger_event:
      type === "scheduled" || type === "manual" ? null : (fields.trigger_event ?? null),
    trigger_config: type === "scheduled" ? fields.trigger_config : null,
    steps: readSteps(fields.steps, { taken: new Set(), before: 0, depth: 0, is_active }),
  };
  const { trigger_event: event, trigger_config: config } = result;
  if (type === "scheduled") assertSchedule(config);
  const isKnownEvent = WORKFLOW_TRIGGER_EVENTS.some((name) => name === event);
  if (type === "entity_event" && !isKnownEvent)
    throw refuseField("trigger_event", "is none that there is");
  // With the name of an event here, that event would start the workflow.
  const isWebhook = db.get(
    "SELECT 1 FROM inbound_webhooks WHERE id = ? AND deleted_at IS NULL",
    event,
  );
  if (type === "inbound_webhook" && !isWebhook) {
    if (is_active) throw refuse("INVALID_BODY", "Pick the inbound webhook that starts it.");
    result.trigger_event = null;
  }
  return result;
}

export function assertSchedule(config: ScheduleConfig | null | undefined): void {
  const fault = config ? validateScheduleConfig(config) : "The schedule is missing";
  if (fault) throw refuse("INVALID_BODY", `${fault}.`);
}

interface StepsContext {
  taken: Set<string>;
  /** The number of steps before these. */
  before: number;
  depth: number;
  is_active: boolean;
}

function readSteps(steps: unknown[], context: StepsContext): WorkflowStep[] {
  if (context.depth > MAX_DEPTH)
    throw refuse("INVALID_BODY", "Branches can be three deep at most.");
  return steps.map((given, index) => {
    const number = context.before + index;
    const read = check(step, given, "INVALID_BODY") as WorkflowStep;
    const id = freeId(context.taken, read.id || stepNumberLabel(number));
    if (context.taken.size > MAX_STEPS) {
      throw refuse("INVALID_BODY", `A workflow can have ${MAX_STEPS} steps at most.`);
    }
    const fault =
      (context.is_active && missingSetting(read)) || (context.depth > 0 && longWaitFault(read));
    if (fault) {
      const { label } = actionOf(read.type);
      throw refuse("INVALID_BODY", `Step ${number + 1}, ${label}: ${fault}.`);
    }
    if (read.type !== "branch") return { ...read, id };
    const inner = { ...context, before: number, depth: context.depth + 1 };
    const arms = ARMS.map((arm) => [arm, readSteps(read.config[arm] ?? [], inner)]);
    return { ...read, id, config: { ...read.config, ...Object.fromEntries(arms) } };
  });
}

function freeId(taken: Set<string>, wanted: string): string {
  let id = wanted;
  for (let more = 2; taken.has(id); more++) id = `${wanted}_${more}`;
  taken.add(id);
  return id;
}

function longWaitFault({ type, config }: WorkflowStep): string | undefined {
  if (type !== "delay" || isShortWait(config)) return;
  return "within a branch a wait takes 60 seconds at most. Put longer ones at the top level";
}
