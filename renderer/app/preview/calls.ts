import type {
  AiCall,
  AiCallStats,
  CallOutcome,
  FrontdeskBriefReply,
  FrontdeskModeSettings,
  FrontdeskNumberReply,
  FrontdeskSpending,
  TranscriptTurn,
} from "../../../domain/api/frontdesk.ts";
import type {
  CallRecord,
  CallStatus,
  CallsPage,
  CallsQuery,
} from "../../../domain/api/phone/calls.ts";
import { MINUTE_MS } from "../../../domain/durations.ts";
import { isMissed, isVoicemail } from "../../records/calls/call-words.ts";
import { contacts, fromNow } from "./records.ts";
import { numbers } from "./texts.ts";

const SHOP = numbers[0]?.phone_number ?? null;

type CallRow = [
  contact: number,
  direction: CallRecord["direction"],
  status: CallStatus,
  seconds: number,
  minutesAgo: number,
  voicemailText?: string,
];

const CALL_ROWS: CallRow[] = [
  [3, "inbound", "missed", 0, 8],
  [5, "inbound", "voicemail", 48, 35, "Hi, the new oven is in. Could you call me before two?"],
  [2, "outbound", "completed", 207, 130],
  [7, "inbound", "completed", 112, 1_500],
  [9, "inbound", "voicemail", 33, 1_700, "The desk is perfect, even the cat likes it."],
  [1, "outbound", "no-answer", 0, 2_900],
  [4, "inbound", "completed", 368, 4_400],
];

export const calls: CallRecord[] = CALL_ROWS.map(
  ([contact, direction, status, duration_seconds, minutesAgo, voicemailText], n) => {
    const { id, first_name, last_name, phone } = contacts[contact] ?? {};
    const started_at = fromNow(-minutesAgo * MINUTE_MS);
    const [from_number, to_number] =
      direction === "inbound" ? [phone ?? null, SHOP] : [SHOP, phone ?? null];
    return {
      id: `call${n}`,
      user_id: "u1",
      contact_id: id ?? null,
      contact_name: `${first_name} ${last_name ?? ""}`.trim(),
      direction,
      status,
      from_number,
      to_number,
      started_at,
      duration_seconds,
      recording_url: null,
      voicemail_read_at: n === 1 ? null : started_at,
      transcription_status: voicemailText ? "completed" : null,
      transcription_text: voicemailText ?? null,
      answered_by: status === "completed" ? "user" : null,
      call_sid: null,
      created_at: started_at,
      updated_at: started_at,
    };
  },
);

export function callsPage({ missed, voicemail, search = "" }: CallsQuery = {}): CallsPage {
  const wanted = search.toLowerCase();
  const found = calls.filter(
    (call) =>
      (!missed || isMissed(call)) &&
      (!voicemail || isVoicemail(call)) &&
      call.contact_name.toLowerCase().includes(wanted),
  );
  return {
    calls: found,
    total: found.length,
    missed_total: calls.filter(isMissed).length,
    voicemail_total: calls.filter(isVoicemail).length,
    unread_voicemail_total: 1,
    has_more: false,
  };
}

type AiCallRow = [
  contact: number,
  outcome: CallOutcome,
  seconds: number,
  hoursAgo: number,
  sum: string,
];

const AI_CALL_ROWS: AiCallRow[] = [
  [6, "booked", 161, 1, "Wants a window seat with drawers. Booked a site visit for Thursday."],
  [8, "message_taken", 66, 3, "Asked whether you mend sash windows. Would like a call back."],
  [10, "resolved", 58, 26, "Asked for the workshop’s address for a delivery."],
];

export const aiCalls: AiCall[] = AI_CALL_ROWS.map(
  ([contact, outcome, seconds, hoursAgo, sum], n) => {
    const { id, first_name, last_name, phone } = contacts[contact] ?? {};
    const began = -hoursAgo * 60 * MINUTE_MS;
    return {
      id: `ai${n}`,
      call_sid: `ai${n}`,
      direction: "inbound",
      contact_id: id ?? null,
      contact_name: `${first_name} ${last_name ?? ""}`.trim(),
      to_e164: phone ?? null,
      started_at: fromNow(began),
      ended_at: fromNow(began + seconds * 1_000),
      duration_sec: seconds,
      retail_cents: Math.round(seconds / 5),
      terminal_status: "completed",
      summary_outcome: outcome,
      summary_text: sum,
      summary_next_steps: null,
      playbook_key: "reception",
      has_recording: false,
    };
  },
);

export const transcript: TranscriptTurn[] = [
  { role: "agent", text: "Northfield Joinery, this is Ilvy. How can I help?" },
  { role: "user", text: "Could somebody come and measure a window seat?" },
  { role: "agent", text: "Gladly. Would Thursday at eleven suit you?" },
  { role: "user", text: "Yes, thank you." },
];

const period = (calls: number, total_cents: number) => ({ calls, total_cents, avg_seconds: 95 });
export const stats: AiCallStats = {
  today: period(2, 45),
  week: period(14, 311),
  month: period(52, 1_180),
};

export const spending: FrontdeskSpending = {
  daily_spend_cap_cents: 1_000,
  monthly_spend_cap_cents: 10_000,
  today_cents: stats.today.total_cents,
  month_cents: stats.month.total_cents,
  off_until: null,
};

export const modeSettings: FrontdeskModeSettings = {
  mode_now: "ring_then_ilvy",
  override: null,
  ilvy_enabled: true,
  off_because: null,
  hours: { days: Object.fromEntries([1, 2, 3, 4, 5].map((day) => [day, [["08:00", "16:30"]]])) },
  timezone: "America/Toronto",
};

const brief = {
  business_name: "Northfield Joinery",
  where: "Hamilton and around",
  one_liner: "Fitted furniture, stairs and windows",
  hours: "Monday to Friday, eight to half past four",
  after_hours: "Take a message; we call back the next morning",
  topics: [
    { topic: "Can somebody come and measure?", action: "book" as const, note: "A site visit" },
  ],
  pricing: { stance: "never" as const, detail: "Every job is quoted after a look" },
  booking: { allowed: "Site visits", needs_owner: "Anything over a day" },
  urgent: { what: "Water coming in", action: "handoff" as const },
  trust_caller_id: false,
  fallback_phone: "",
  callers: { new: "Ask for name and street", existing: "Ask whether it is about the present job" },
  never: ["Promise a date"],
  others: "",
  extra: "",
};

export const briefReply: FrontdeskBriefReply = {
  brief,
  template: { label: "joinery", brief, hints: {} },
  readiness: { ready: true, missing: [] },
};

export const frontdeskNumber: FrontdeskNumberReply = {
  number: { id: "f1", phone_number: "+12895550109", ilvy_answers_inbound: 1 },
  can_provision: false,
  problem: null,
  default_country: "CA",
  instructions: ["Dial *72, then the number, and wait for the tone."],
};
