/** Names, states and icons of calls. */
import { PhoneIncoming, PhoneMissed, PhoneOutgoing, Voicemail } from "lucide-react";
import type { CallRecord } from "../../../domain/api/phone/calls.ts";
import type { IconType } from "../../ui/icon.tsx";
import { formatPhone } from "../../ui/phone.ts";

export const otherNumber = (call: CallRecord): string | null =>
  call.direction === "inbound" ? call.from_number : call.to_number;

export const callerName = (call: CallRecord): string =>
  call.contact_name.trim() || formatPhone(otherNumber(call)) || "Unknown";

export const isVoicemail = ({ status }: CallRecord): boolean => status === "voicemail";

const STATES: Partial<Record<CallRecord["status"], string>> = {
  voicemail: "Voicemail",
  missed: "Missed",
  rejected: "Declined",
  failed: "Failed",
  busy: "Busy",
  "no-answer": "No answer",
  canceled: "Cancelled",
};

export const callState = ({ status, direction }: CallRecord): string =>
  STATES[status] ?? (direction === "inbound" ? "Incoming" : "Outgoing");

export const isMissed = ({ status }: CallRecord): boolean =>
  status === "missed" || status === "voicemail";

export function callIcon(call: CallRecord): { icon: IconType; colour: string } {
  if (call.status === "missed") return { icon: PhoneMissed, colour: "text-danger" };
  if (call.status === "rejected") return { icon: PhoneMissed, colour: "text-second" };
  if (isVoicemail(call)) return { icon: Voicemail, colour: "text-danger" };
  return call.direction === "inbound"
    ? { icon: PhoneIncoming, colour: "text-success" }
    : { icon: PhoneOutgoing, colour: "text-second" };
}

/** Says why there is no transcript. Null if there is nothing to say. */
export function transcriptNote(call: CallRecord): string | null {
  if (call.transcription_text === "[UNAVAILABLE]") return "Transcription unavailable.";
  switch (call.transcription_status) {
    case "pending":
      return "Transcription pending…";
    case "unavailable":
      return "Transcription unavailable (recording too short or unclear speech).";
    case "failed":
      return "Transcription failed. Play the recording to hear it.";
    default:
      return null;
  }
}

export const transcriptOf = ({ transcription_text: text }: CallRecord): string | null =>
  text === "[UNAVAILABLE]" ? null : text;
