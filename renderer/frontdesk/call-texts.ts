import {
  type AiCall,
  type AiCallStatus,
  CALL_OUTCOMES,
  type CallOutcome,
} from "../../domain/api/frontdesk.ts";
import { parseTimestamp, shortDay } from "../ui/dates.ts";
import { formatPhone } from "../ui/phone.ts";
import type { Tone } from "../ui/pill.tsx";

export const nameOf = ({ contact_name, to_e164 }: AiCall): string =>
  contact_name.trim() || formatPhone(to_e164) || "Unknown";

export const STATES: Record<AiCallStatus, [label: string, colour: string]> = {
  completed: ["completed", "text-success"],
  in_progress: ["live", "text-danger"],
  ended_by_user: ["you ended", "text-second"],
  timeout_forced: ["timeout", "text-warning"],
  failed: ["failed", "text-danger"],
  "no-answer": ["no answer", "text-muted"],
  busy: ["busy", "text-muted"],
  canceled: ["canceled", "text-muted"],
  voicemail: ["voicemail", "text-second"],
};

interface OutcomeTexts {
  badge: string;
  tone: Tone;
  /** The label in the list of follow-up rules. */
  event: string;
  /** The default text of the follow-up task. */
  task: string;
}

const texts = (badge: string, tone: Tone, event: string, task: string): OutcomeTexts => ({
  badge,
  tone,
  event,
  task,
});

export const OUTCOMES: Record<CallOutcome, OutcomeTexts> = {
  callback: texts("Callback", "warning", "Callback requested", "Call them back as they asked"),
  info_sent: texts("Info sent", "success", "Info promised", "Send the info you promised"),
  booked: texts("Booked", "success", "Meeting booked", "Confirm the booking via email"),
  voicemail: texts("Voicemail", "neutral", "Landed in voicemail", "Try calling again later"),
  no_answer: texts("No answer", "neutral", "No answer", "Try calling again later"),
  confirmed: texts("Confirmed", "success", "Appointment confirmed", "Send a confirmation note"),
  rescheduled: texts("Rescheduled", "warning", "Appointment rescheduled", "Update the calendar"),
  message_taken: texts("Message", "neutral", "Message taken (reception)", "Pass on the message"),
  resolved: texts("Resolved", "success", "Question resolved", "Verify customer is satisfied"),
  not_interested: texts("Not interested", "danger", "Not interested", ""),
  error: texts("Error", "danger", "Call errored", "Investigate the failed call"),
  other: texts("Other", "neutral", "Other", ""),
};

export const isOutcome = (text: string): text is CallOutcome =>
  (CALL_OUTCOMES as readonly string[]).includes(text);

/** Turns "quote_follow_up" into "Quote follow up". */
export function scriptName(key: string): string {
  const text = key.replaceAll("_", " ");
  return text.charAt(0).toUpperCase() + text.slice(1);
}

/** ElevenLabs charges in US dollars, also if the account uses another currency. */
export const inDollars = (cents: number): string => `$${(cents / 100).toFixed(2)}`;

const UNITS: [seconds: number, letter: string][] = [
  [86_400, "d"],
  [3_600, "h"],
  [60, "m"],
  [1, "s"],
];

/** Returns a short text such as "52m ago". */
export function formatTimeAgo(time: string, now = Date.now()): string {
  const timestamp = parseTimestamp(time);
  if (timestamp === null) return "—";
  const seconds = Math.max(0, Math.floor((now - timestamp) / 1_000));
  if (seconds >= 7 * 86_400) return shortDay(time, now);
  const [unit, letter] = UNITS.find(([unit]) => seconds >= unit) ?? [1, "s"];
  return `${Math.floor(seconds / unit)}${letter} ago`;
}
