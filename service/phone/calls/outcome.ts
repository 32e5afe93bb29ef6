/** Builds calls from their legs at Twilio. Each phone or app that takes part in a call has a leg. */
import type { AnsweredBy, CallStatus } from "../../../domain/api/phone/calls.ts";
import { isHiddenCaller } from "../../../domain/phone.ts";
import type { CallRecording, Leg } from "../../core/providers/twilio-calls.ts";
import type { EndedCall } from "./calls.ts";

export interface FoundCall extends EndedCall {
  ended_at: number;
  /** The legs that recordings may belong to. */
  recorded: string[];
}

export interface CallsAtTwilio {
  legs: Leg[];
  recordings: CallRecording[];
  /** The app's name at Twilio, as `client:…`. */
  app: string;
  /** The user's numbers whose calls Halvery answers. */
  numbers: ReadonlySet<string>;
}

/** Returns the calls that are over, the oldest first. */
export function endedCalls({ legs, recordings, app, numbers }: CallsAtTwilio): FoundCall[] {
  const calledBy = Map.groupBy([...legs].reverse(), (leg) => leg.parent_call_sid);
  return (calledBy.get("") ?? []).flatMap((leg) => {
    const parties = calledBy.get(leg.sid) ?? [];
    if (leg.from === app) return parties.filter(isOver).map((party) => outgoingCall(leg, party));
    const isOurs = leg.direction === "inbound" && numbers.has(leg.to);
    if (!isOurs || !isOver(leg) || !parties.every(isOver)) return [];
    const message = recordings.find(({ callSid }) => callSid === leg.sid);
    const wasTalking = legs.some((other) => overlaps(other, leg) && isOfApp(other, app));
    return [incomingCall(leg, parties, app, message, wasTalking)];
  });
}

function incomingCall(
  leg: Leg,
  parties: Leg[],
  app: string,
  message: CallRecording | undefined,
  wasTalking: boolean,
): FoundCall {
  const taker = parties.find(({ status }) => status === "completed");
  const answered_by: AnsweredBy | null = taker ? (taker.to === app ? "user" : "mobile") : null;
  const wasDeclined = parties.some(({ to, status }) => to === app && status === "busy");
  const unanswered: CallStatus = message
    ? "voicemail"
    : wasDeclined && !wasTalking
      ? "rejected"
      : "missed";
  return {
    call_sid: leg.sid,
    direction: "inbound",
    status: taker ? "completed" : unanswered,
    from_number: isHiddenCaller(leg.from) ? null : leg.from,
    to_number: leg.to,
    started_at: timeOf(leg),
    duration_seconds: taker ? Number(leg.duration) || 0 : (message?.seconds ?? 0),
    answered_by,
    ended_at: endOf(leg),
    recorded: [leg.sid],
  };
}

const outgoingCall = (leg: Leg, party: Leg): FoundCall => ({
  ...callFromParty(party),
  answered_by: party.status === "completed" ? "user" : null,
  ended_at: endOf(party),
  recorded: [leg.sid, party.sid],
});

/** Builds the call from the leg of the person who was called. */
export const callFromParty = (party: Leg): EndedCall => ({
  call_sid: party.sid,
  direction: "outbound",
  status: party.status as CallStatus,
  from_number: party.from,
  to_number: party.to,
  started_at: timeOf(party),
  duration_seconds: Number(party.duration) || 0,
});

export const isOver = ({ status }: Leg) =>
  ["completed", "busy", "no-answer", "failed", "canceled"].includes(status);

const isOfApp = ({ from, to, status }: Leg, app: string) =>
  (from === app || to === app) && ["completed", "in-progress"].includes(status);

/** Returns whether the first leg was still going on when the other one began. */
function overlaps(leg: Leg, other: Leg): boolean {
  const began = Date.parse(timeOf(leg));
  const time = Date.parse(timeOf(other));
  const length = leg.status === "in-progress" ? Number.POSITIVE_INFINITY : Number(leg.duration);
  return leg.parent_call_sid !== other.sid && began <= time && time < began + length * 1_000;
}

const endOf = (leg: Leg): number => Date.parse(timeOf(leg)) + (Number(leg.duration) || 0) * 1_000;

const timeOf = (leg: Leg): string =>
  new Date(Date.parse(leg.start_time) || Date.parse(leg.date_created)).toISOString();
