/** What the desktop and the account service tell each other about the receptionist, the calls she takes and those she makes. */
import type { TwilioNumber } from "./phone.ts";

/** The user's ElevenLabs account, in which the receptionist lives. Its key is never told. */
export interface AgentAccount {
  connected: boolean;
  /** What is wrong with it, in words for the user, such as a key that was withdrawn. */
  problem: string | null;
}

export type TopicAction = "answer" | "book" | "message";

/** All that the receptionist knows of the business. */
export interface FrontdeskBrief {
  business_name: string;
  where: string;
  one_liner: string;
  /** As she says them; when she answers follows from `FrontdeskModeSettings`. */
  hours: string;
  after_hours: string;
  topics: { topic: string; action: TopicAction; note: string }[];
  pricing: { stance: "fixed" | "ranges" | "never"; detail: string };
  booking: { allowed: string; needs_owner: string };
  urgent: { what: string; action: "handoff" | "message" };
  /** Whether a caller whose number is a contact's counts as that contact. */
  trust_caller_id: boolean;
  /** Rings when she takes no calls. */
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
  /** Null until one is saved. */
  brief: FrontdeskBrief | null;
  /** To begin from, for the user's kind of business. */
  template: {
    label: string;
    brief: FrontdeskBrief;
    hints: Partial<Record<BriefHint, string>>;
  };
  /** What is missing before she can answer, in words: also accounts that are to be connected. */
  readiness: { ready: boolean; missing: string[] };
}

export type FrontdeskCountry = "US" | "CA";

/** The receptionist's own number. */
export interface FrontdeskNumberReply {
  number: Pick<TwilioNumber, "id" | "phone_number" | "ilvy_answers_inbound"> | null;
  can_provision: boolean;
  /** Why not, and what to do about it; null where a number can be had. */
  problem: string | null;
  default_country: FrontdeskCountry;
  /** How to forward a line to the number, step by step. */
  instructions: string[];
}

export interface NumberCandidate {
  phone_number: string;
  locality: string | null;
  region: string | null;
}

/**
 * Who answers: she takes every call, only those that the user doesn't pick up, or none.
 */
export type FrontdeskMode = "ilvy" | "ring_then_ilvy" | "ring_then_voicemail";

export interface FrontdeskHours {
  /** By weekday from "0", Sunday: ranges such as ["09:00", "17:00"]. */
  days: Record<string, [start: string, end: string][]>;
}

export interface FrontdeskModeSettings {
  mode_now: FrontdeskMode;
  /** Null, too, once its time is over. */
  override: { mode: "ilvy" | "me"; until: string } | null;
  /** Whether there is a receptionist who answers a number. */
  ilvy_enabled: boolean;
  /** Why she takes no calls though she should, in words. */
  off_because: string | null;
  /** Why the last change has no effect yet, in words. Older services don't tell. */
  waiting_because?: string | null;
  /** When calls ring the user first. Null while none are set: she then takes them all. */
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
  /** She takes no calls until then, since one of the two is reached. */
  off_until: string | null;
}

/** What is left out stays as it is. */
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

/** A call that the agent took or made. */
export interface AiCall {
  id: string;
  /** The telephony provider's id of the call. */
  call_sid: string;
  direction: "inbound" | "outbound";
  contact_id: string | null;
  /** Empty without a contact. */
  contact_name: string;
  /** The other party's number, whoever called; null where the caller hides it. */
  to_e164: string | null;
  started_at: string;
  /** Null while the call goes on. */
  ended_at: string | null;
  duration_sec: number;
  /** What ElevenLabs charges for it, in US cents; null until it has said so. */
  retail_cents: number | null;
  terminal_status: AiCallStatus;
  /** This and the next two are null until the call is summed up, a moment after its end. */
  summary_outcome: CallOutcome | null;
  summary_text: string | null;
  summary_next_steps: string | null;
  playbook_key: string | null;
  has_recording: boolean;
}

/** "agent" is the receptionist, "user" the other party. */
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

/** Today, and the last 7 and 30 days. */
export type AiCallStats = Record<"today" | "week" | "month", AiCallPeriodStats>;

/** Whether the agent can call somebody now; else what is missing, in words. */
export interface AiCallPreflight {
  ready: boolean;
  missing: string[];
}

/** A task that follows from how a call ended. */
export interface FollowupRule {
  id: string;
  outcome: CallOutcome;
  action_type: "create_task";
  action_body: string;
  /** After the end of the call. */
  delay_hours: number;
  enabled: boolean;
  /** Null for rules that hold for all calls. */
  playbook_key: string | null;
}

export type FollowupRuleBody = Omit<FollowupRule, "id">;

/** What a call script says, beside the brief. */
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
  /** These hold only once somebody has saved them. */
  daily_spend_cap_cents: number;
  monthly_spend_cap_cents: number;
  credit_burn_alarm_cents_per_hour: number;
  inbound_enabled: 0 | 1;
}

export interface IlvyPlaybook {
  id: string;
  user_id: string;
  /** Its address. */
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
  /** Why it wasn't placed. */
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

/** A talk that becomes a playbook. */
export interface SetupDraft {
  id: string;
  playbook_key: string | null;
  messages: TranscriptTurn[];
  created_at: string;
  updated_at: string;
}
