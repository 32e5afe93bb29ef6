import { ConciergeBell } from "lucide-react";
import type { CallRecord } from "../../../domain/api/phone/calls.ts";
import { formatRelativeTime, parseTimestamp } from "../../ui/dates.ts";
import { formatMinSec } from "../../ui/durations.ts";
import { formatPhone } from "../../ui/phone.ts";
import { callIcon, callState, isVoicemail, otherNumber } from "../calls/call-words.ts";
import { CallTranscript } from "../calls/transcript.tsx";
import type { TimelineItem } from "./items.ts";

/** `them` is the contact's first name. */
export function callItem(call: CallRecord, them = "They"): TimelineItem {
  const { direction, duration_seconds: seconds, started_at, status } = call;
  const isAgents = call.answered_by === "receptionist";
  const lead = isVoicemail(call)
    ? `${them} left a voicemail`
    : direction === "inbound"
      ? `${them} called`
      : isAgents
        ? "Frontdesk called"
        : "You called";
  const isMissed = direction === "inbound" && status === "missed";
  return {
    id: `c:${call.id}`,
    icon: isAgents ? ConciergeBell : callIcon(call).icon,
    tone: isMissed || isVoicemail(call) ? "warning" : undefined,
    lead,
    title: seconds > 0 ? formatMinSec(seconds) : callState(call),
    sub: formatPhone(otherNumber(call)),
    extra: <CallTranscript call={call} />,
    kind: "call",
    when: formatRelativeTime(started_at),
    at: parseTimestamp(started_at) ?? 0,
  };
}
