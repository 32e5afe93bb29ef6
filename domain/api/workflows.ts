/**
 * Workflows: one trigger, an optional condition, and steps that run one after another. Times are whole seconds since
 * 1970.
 */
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
  /** A path, such as `entity.source`, `contact.cf.renewal`, `trigger.payload.is_won` or `steps.s1.output.moved`. */
  field: string;
  op: ComparisonOp;
  /** `is_set` and `is_empty` ignore it. */
  value?: string | number | boolean | null;
}

/** An empty group is always true. If both lists are filled, both must match. */
export interface WorkflowConditionGroup {
  all?: WorkflowCondition[];
  any?: WorkflowCondition[];
}

export interface ScheduleConfig {
  recurrence: "one_time" | "hourly" | "daily" | "weekly";
  /** For "one_time": a local time, such as `2026-11-03T09:00`. */
  run_at?: string | null;
  /** For "daily" and "weekly", such as `09:00`. */
  time_of_day?: string | null;
  /** For "hourly", in UTC. */
  minute_of_hour?: number | null;
  /** For "weekly". 0 is Sunday. */
  days_of_week?: number[] | null;
  timezone?: string | null;
  /**
   * Runs once for each contact with one of these tags, at most five. Without it, the workflow runs once, for no
   * contact.
   */
  audience?: { tags: string[] } | null;
}

/**
 * The settings of a step. Its type decides which ones it needs. Texts may contain variables such as `{{first_name}}`.
 */
export interface StepConfig {
  tag_name?: string;
  /** Blank means the contact of the run. */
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
  /** Blank means the deal of the run. */
  deal_id?: string;
  /** The default for a new deal is the first open stage. */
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
  /** `2026-11-03` or a variable. Blank until the user picks one. */
  until_date?: string | null;
  /** A negative number means days before the date. */
  until_offset_days?: number | null;
  stop_if?: StopIf | null;
}

/** Ends the run after a wait if the contact has done one of these. */
export interface StopIf {
  reply?: boolean;
  meeting?: boolean;
  optout?: boolean;
}

export interface WorkflowStep {
  /** Saved steps always have one. Steps from elsewhere get `s1`, `s2` and so on, by their position. */
  id?: string;
  type: ActionType;
  config: StepConfig;
  /** The default is "abort". */
  on_error?: "abort" | "continue";
}

export interface WorkflowDefinition {
  name: string;
  description: string | null;
  is_active: boolean;
  trigger_type: TriggerType;
  /** The name of the event, or the id of the inbound webhook. */
  trigger_event: string | null;
  /** Only for scheduled workflows. */
  trigger_config?: ScheduleConfig | null;
  condition: WorkflowConditionGroup | null;
  steps: WorkflowStep[];
}

export interface WorkflowChanges extends Partial<WorkflowDefinition> {
  reset_failures?: boolean;
  /**
   * The values with which the user began. If somebody else has changed them since, the request is refused with the code
   * "CHANGED".
   */
  before?: Partial<WorkflowDefinition>;
}

export interface WorkflowSummary extends WorkflowDefinition {
  id: string;
  trigger_config: ScheduleConfig | null;
  paused_runs: number;
  consecutive_failures: number;
  /** "auto_paused" after 20 failed runs in a row. The service has then turned the workflow off. */
  last_status: RunStatus | "auto_paused" | null;
  /** Why the workflow was paused, if the user didn't do it. */
  problem?: string | null;
  last_run_at: number | null;
  /** Only for scheduled workflows. Null if no run is planned. */
  next_fire_at: number | null;
  last_fired_at: number | null;
}

export type RunStatus = "running" | "completed" | "skipped" | "failed" | "paused" | "expired";

export interface StepResult {
  id: string;
  type: ActionType;
  status: "ok" | "skipped" | "failed" | "paused";
  detail: string | null;
  error: string | null;
}

export interface WorkflowRun {
  id: string;
  status: RunStatus;
  triggered_by: string;
  contact?: { id: string; name: string } | null;
  started_at: number;
  step_results: StepResult[];
  error: string | null;
}

/** Empty if the run has no contact. */
export type RunSubject = { entity_type: "contact"; entity_id: string } | Record<string, never>;

/** A workflow that starts with tags which many contacts have just got. */
export interface StartableWorkflow {
  id: string;
  name: string;
  /** For how many of the contacts it would start. */
  contacts: number;
}

export interface RunOutcome {
  run_id: string;
  /** "running" if the steps take longer than the request waits. */
  status: RunStatus;
  error: string | null;
}

/** Daily limits for all workflows together. Null means the default. */
export interface WorkflowCaps {
  email: number | null;
  sms: number | null;
}

export interface SendCaps {
  caps: WorkflowCaps;
  today: { email: number; sms: number };
  defaults: { email: number; sms: number };
}
