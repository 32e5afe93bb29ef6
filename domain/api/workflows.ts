/** Automations: one trigger, an optional condition, and steps that run in their order. Times are whole seconds since 1970. */
import type { SendWindow } from "../due-times.ts";
import type { ActionType } from "../workflows/actions.ts";

export type { ActionType, SendWindow };

export type TriggerType = "entity_event" | "scheduled" | "inbound_webhook" | "manual";

export type ComparisonOp =
  | "equals"
  | "not_equals"
  | "contains"
  | "not_contains"
  | "starts_with"
  | "ends_with"
  | "is_set"
  | "is_empty"
  | "includes_tag"
  | "greater_than"
  | "greater_or_equal"
  | "less_than"
  | "less_or_equal"
  | "older_than_days"
  | "newer_than_days";

export interface WorkflowCondition {
  /** A path: `entity.source`, `contact.cf.renewal`, `trigger.payload.is_won`, `steps.s1.output.moved`. */
  field: string;
  op: ComparisonOp;
  /** Not read by `is_set` and `is_empty`. */
  value?: string | number | boolean | null;
}

/** Empty, it always holds. Where both lists are filled, both count. */
export interface WorkflowConditionGroup {
  all?: WorkflowCondition[];
  /** At least one of them. */
  any?: WorkflowCondition[];
}

export interface ScheduleConfig {
  recurrence: "one_time" | "hourly" | "daily" | "weekly";
  /** Once: a time on the wall, `2026-11-03T09:00`. */
  run_at?: string | null;
  /** Daily and weekly, `09:00`. */
  time_of_day?: string | null;
  /** Hourly, in UTC. */
  minute_of_hour?: number | null;
  /** Weekly; 0 is Sunday. */
  days_of_week?: number[] | null;
  timezone?: string | null;
  /** Without one it runs once, about nobody; else for each contact with any of up to five tags. */
  audience?: { tags: string[] } | null;
}

/** What a step needs depends on its type. Every text may hold variables such as `{{first_name}}`. */
export interface StepConfig {
  tag_name?: string;
  /** Blank for the contact that the run is about. */
  to?: string;
  body?: string;
  subject?: string;
  body_html?: string;
  from_name?: string;
  title?: string;
  description?: string;
  due_in_days?: number;
  entity_type?: string;
  field?: string;
  field_key?: string;
  value?: string;
  url?: string;
  method?: string;
  playbook_key?: string;
  contact_id?: string;
  campaign_id?: string;
  campaign_name?: string | null;
  /** Blank for the deal that the run is about. */
  deal_id?: string;
  /** A new deal without one begins in the first open stage. */
  stage_id?: string | null;
  stage_name?: string | null;
  /** The id of a contact status, or "none". */
  status?: string | null;
  status_name?: string | null;
  condition?: WorkflowConditionGroup | null;
  then?: WorkflowStep[];
  else?: WorkflowStep[];
  delay_seconds?: number | null;
  until_time?: string | null;
  /** `2026-11-03` or a variable; blank while none is picked. */
  until_date?: string | null;
  /** Before the date where it is negative. */
  until_offset_days?: number | null;
  stop_if?: StopIf | null;
}

/** What the contact may have done by the end of a wait, so that the run ends there. */
export interface StopIf {
  reply?: boolean;
  meeting?: boolean;
  optout?: boolean;
}

export interface WorkflowStep {
  /** Saved workflows have one on each step; those from elsewhere are `s1`, `s2`… by their place. */
  id?: string;
  type: ActionType;
  config: StepConfig;
  /** "abort" without one. */
  on_error?: "abort" | "continue";
}

export interface WorkflowDefinition {
  name: string;
  description: string | null;
  is_active: boolean;
  trigger_type: TriggerType;
  /** The event's name, or the id of the inbound webhook. */
  trigger_event: string | null;
  /** Of scheduled ones only. */
  trigger_config?: ScheduleConfig | null;
  condition: WorkflowConditionGroup | null;
  steps: WorkflowStep[];
}

export interface WorkflowChanges extends Partial<WorkflowDefinition> {
  /** Forgets how often it failed in a row. */
  reset_failures?: boolean;
  /** What the user began from. What somebody else has changed since is refused with the code "CHANGED". */
  before?: Partial<WorkflowDefinition>;
}

export interface WorkflowSummary extends WorkflowDefinition {
  id: string;
  trigger_config: ScheduleConfig | null;
  /** Runs that wait in a step. */
  paused_runs: number;
  consecutive_failures: number;
  /** "auto_paused" once the service has switched it off after 20 failed runs in a row. */
  last_status: RunStatus | "auto_paused" | null;
  /** Why it was paused, if nobody pressed it, in words. */
  problem?: string | null;
  last_run_at: number | null;
  /** Of scheduled ones; nothing where it won't fire. */
  next_fire_at: number | null;
  last_fired_at: number | null;
}

export type RunStatus = "running" | "completed" | "skipped" | "failed" | "paused" | "expired";

export interface StepResult {
  /** The step's id. */
  id: string;
  type: ActionType;
  status: "ok" | "skipped" | "failed" | "paused";
  detail: string | null;
  error: string | null;
}

export interface WorkflowRun {
  id: string;
  status: RunStatus;
  /** What started it, in words. */
  triggered_by: string;
  /** Whom it is about. */
  contact?: { id: string; name: string } | null;
  started_at: number;
  step_results: StepResult[];
  error: string | null;
}

/** About a contact, or about nobody. */
export type RunSubject = { entity_type: "contact"; entity_id: string } | Record<string, never>;

export interface RunOutcome {
  run_id: string;
  /** "running" where a step takes longer than people like to wait. */
  status: RunStatus;
  error: string | null;
}

/** For all workflows together, a day. Null is the default. */
export interface WorkflowCaps {
  email: number | null;
  sms: number | null;
}

export interface SendCaps {
  caps: WorkflowCaps;
  /** How many went out today. */
  today: { email: number; sms: number };
  defaults: { email: number; sms: number };
}
