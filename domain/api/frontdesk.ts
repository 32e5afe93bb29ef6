/** The receptionist, and the calls that she takes and makes. */
import type { TwilioNumber } from "./phone.ts";

/** The state of the user's ElevenLabs account, which runs the receptionist. Its key is never sent to the desktop. */
export interface AgentAccount {
  connected: boolean;
  /** Why the account doesn't work, such as a revoked key. */
  problem: string | null;
}

export type TopicAction = "answer" | "book" | "message";

export interface FrontdeskBrief {
  business_name: string;
  where: string;
  one_liner: string;
  /** What she tells callers. `FrontdeskModeSettings` decides when she answers. */
  hours: string;
  after_hours: string;
  topics: { topic: string; action: TopicAction; note: string }[];
  pricing: { stance: "fixed" | "ranges" | "never"; detail: string };
  booking: { allowed: string; needs_owner: string };
  urgent: { what: string; action: "handoff" | "message" };
  /** Whether to treat a caller as the contact who has the caller's number. */
  trust_caller_id: boolean;
  /** The phone that rings when she takes no calls. */
  fallback_phone: string;
  callers: { new: string; existing: string };
  never: string[];
  others: string;
  extra: string;
}

export type BriefHint =
  | "where"
  | "one_liner"
  | "hours"
  | "after_hours"
  | "pricing_detail"
  | "booking_allowed"
  | "booking_needs_owner"
  | "urgent_what"
  | "urgent_action"
  | "callers_new"
  | "callers_existing"
  | "others";

export interface FrontdeskBriefReply {
  /** Null until the user has saved one. */
  brief: FrontdeskBrief | null;
  template: {
    label: string;
    brief: FrontdeskBrief;
    hints: Partial<Record<BriefHint, string>>;
  };
  /** `missing` tells the user what she needs before she can answer, such as accounts to connect. */
  readiness: { ready: boolean; missing: string[] };
}

export type FrontdeskCountry = "US" | "CA";

export interface FrontdeskNumberReply {
  number: Pick<TwilioNumber, "id" | "phone_number" | "ilvy_answers_inbound"> | null;
  can_provision: boolean;
  /** Why no number can be bought, and what to do. Null if one can be bought. */
  problem: string | null;
  default_country: FrontdeskCountry;
  /** The steps to forward another phone line to the number. */
  instructions: string[];
}

export interface NumberCandidate {
  phone_number: string;
  locality: string | null;
  region: string | null;
}

/** She takes every call, only calls that the user doesn't answer, or none. */
export type FrontdeskMode = "ilvy" | "ring_then_ilvy" | "ring_then_voicemail";

export interface FrontdeskHours {
  /** Ranges such as ["09:00", "17:00"] by weekday. "0" is Sunday. */
  days: Record<string, [start: string, end: string][]>;
}

export interface FrontdeskModeSettings {
  mode_now: FrontdeskMode;
  /** Null when none is set, or its time has passed. */
  override: { mode: "ilvy" | "me"; until: string } | null;
  /** Whether a receptionist exists and answers a number. */
  ilvy_enabled: boolean;
  /** Why she takes no calls although she is turned on. */
  off_because: string | null;
  /** Why the last change has no effect yet. Older services leave it out. */
  waiting_because?: string | null;
  /** The hours in which calls ring the user first. If they are null, she takes all calls. */
  hours: FrontdeskHours | null;
  timezone: string;
}

/** In US cents. */
export interface SpendingCaps {
  daily_spend_cap_cents: number;
  monthly_spend_cap_cents: number;
}

export interface FrontdeskSpending extends SpendingCaps {
  today_cents: number;
  month_cents: number;
  /** She takes no calls until then, because a limit is reached. */
  off_until: string | null;
}

/** Missing values stay unchanged. */
export type FrontdeskModePatch = Partial<Pick<FrontdeskModeSettings, "override" | "hours">>;

export type AiCallStatus =
  | "in_progress"
  | "completed"
  | "ended_by_user"
  | "timeout_forced"
  | "failed"
  | "no-answer"
  | "busy"
  | "canceled"
  | "voicemail";

export const CALL_OUTCOMES = [
  "booked",
  "info_sent",
  "resolved",
  "confirmed",
  "rescheduled",
  "message_taken",
  "callback",
  "voicemail",
  "no_answer",
  "not_interested",
  "error",
  "other",
] as const;

export type CallOutcome = (typeof CALL_OUTCOMES)[number];

export interface AiCall {
  id: string;
  call_sid: string;
  direction: "inbound" | "outbound";
  contact_id: string | null;
  /** Empty without a contact. */
  contact_name: string;
  /** The number of the other person, for calls in both directions. Null if the caller hides it. */
  to_e164: string | null;
  started_at: string;
  ended_at: string | null;
  duration_sec: number;
  /** The price that ElevenLabs charges, in US cents. Null until ElevenLabs has reported it. */
  retail_cents: number | null;
  terminal_status: AiCallStatus;
  /** This field and the next two are null until the summary is ready, a moment after the call. */
  summary_outcome: CallOutcome | null;
  summary_text: string | null;
  summary_next_steps: string | null;
  playbook_key: string | null;
  has_recording: boolean;
}

/** "agent" is the receptionist, "user" is the other person. */
export interface TranscriptTurn {
  role: string;
  text: string;
}

export interface AiCallWithTranscript extends AiCall {
  transcript: TranscriptTurn[];
}

export interface AiCallsPage {
  calls: AiCall[];
  limit: number;
  offset: number;
  has_more: boolean;
}

export interface AiCallPeriodStats {
  calls: number;
  total_cents: number;
  avg_seconds: number;
}

/** The figures of today, the last 7 days and the last 30 days. */
export type AiCallStats = Record<"today" | "week" | "month", AiCallPeriodStats>;

/** Whether the receptionist can call somebody now. `missing` tells the user what she needs. */
export interface AiCallPreflight {
  ready: boolean;
  missing: string[];
}

/** Creates a task when a call ends with this outcome. */
export interface FollowupRule {
  id: string;
  outcome: CallOutcome;
  action_type: "create_task";
  action_body: string;
  /** Counts from the end of the call. */
  delay_hours: number;
  enabled: boolean;
  /** Null if the rule applies to all calls. */
  playbook_key: string | null;
}

export type FollowupRuleBody = Omit<FollowupRule, "id">;

/** What the receptionist says in calls that she makes, in addition to the brief. */
export interface AgentScript {
  company_name: string | null;
  company_one_liner: string | null;
  product_description: string | null;
  value_proposition: string | null;
  target_customer: string | null;
  pricing_summary: string | null;
  offer_details: string | null;
  first_message_with_name: string | null;
  first_message_without_name: string | null;
  objection_handlers: unknown[];
  pre_qual_questions: string[];
  meeting_booking_url: string | null;
  voicemail_recording_url: string | null;
  custom_prompt_additions: string | null;
}

export interface IlvyConfig extends AgentScript {
  enabled: boolean;
  max_call_duration_sec: number;
  /** The limits apply only after the user has saved them. */
  daily_spend_cap_cents: number;
  monthly_spend_cap_cents: number;
  credit_burn_alarm_cents_per_hour: number;
  inbound_enabled: 0 | 1;
}

export interface IlvyPlaybook {
  id: string;
  user_id: string;
  /** Names the playbook in requests. */
  key: string;
  name: string;
  purpose: string;
  call_goal: string;
  is_default: boolean;
  enabled: boolean;
  config: AgentScript;
  ai_disclosure_enabled: boolean;
  ai_disclosure_text: string | null;
  is_inbound_default: boolean;
  elevenlabs_agent_id: string | null;
  post_call_crm_updates_enabled: boolean;
  created_at: string;
  updated_at: string;
}

export type IlvyPlaybookBody = Partial<
  Omit<IlvyPlaybook, "id" | "user_id" | "created_at" | "updated_at">
> & { key: string; name: string };

export interface ScheduledCall {
  id: string;
  contact_id: string;
  playbook_key: string | null;
  scheduled_at: string;
  status: "scheduled" | "placed" | "failed" | "canceled";
  error_message: string | null;
}

export interface ScheduledCallBody {
  contact_id: string;
  playbook_key?: string | null;
  scheduled_at: string;
}

export interface OrganizedConfig {
  config: IlvyConfig;
  cost_cents: number;
  balance_cents: number | null;
}

export interface SetupMessage {
  draft_id?: string;
  user_message?: string;
  playbook_key?: string;
}

/** A conversation from which a playbook is created. */
export interface SetupDraft {
  id: string;
  playbook_key: string | null;
  messages: TranscriptTurn[];
  created_at: string;
  updated_at: string;
}
