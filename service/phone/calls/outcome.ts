/** What the legs at Twilio come to: calls as people count them. */
import type { AnsweredBy, CallStatus } from "../../../domain/api/phone/calls.ts";
import { isHiddenCaller } from "../../../domain/phone.ts";
import type { CallRecording, Leg } from "../../ground/providers/twilio-calls.ts";
import type { EndedCall } from "./calls.ts";

export interface FoundCall extends EndedCall {
  ended_at: number;
  /** The legs that recordings may belong to. */
  recorded: string[];
}

export interface Found {
  legs: Leg[];
  recordings: CallRecording[];
  /** The app's name at Twilio, as `client:…`. */
  app: string;
  /** The user's numbers whose calls come to us. */
  numbers: ReadonlySet<string>;
}

/** Those that are over, the oldest first. */
export function endedCalls({ legs, recordings, app, numbers }: Found): FoundCall[] {
  const calledBy = Map.groupBy([...legs].reverse(), (leg) => leg.parent_call_sid);
  return (calledBy.get("") ?? []).flatMap((leg) => {
    const parties = calledBy.get(leg.sid) ?? [];
    if (leg.from === app) return parties.filter(isOver).map((party) => placed(leg, party));
    const isOurs = leg.direction === "inbound" && numbers.has(leg.to);
    if (!isOurs || !isOver(leg) || !parties.every(isOver)) return [];
    const message = recordings.find(({ callSid }) => callSid === leg.sid);
    const wasTalking = legs.some((other) => overlaps(other, leg) && isOfApp(other, app));
    return [received(leg, parties, app, message, wasTalking)];
  });
}

function received(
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

const placed = (leg: Leg, party: Leg): FoundCall => ({
  ...outgoing(party),
  answered_by: party.status === "completed" ? "user" : null,
  ended_at: endOf(party),
  recorded: [leg.sid, party.sid],
});

/** By the side of whom was called. */
export const outgoing = (party: Leg): EndedCall => ({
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

/** Whether somebody was on one leg when the other began. */
function overlaps(one: Leg, other: Leg): boolean {
  const began = Date.parse(timeOf(one));
  const time = Date.parse(timeOf(other));
  const length = one.status === "in-progress" ? Number.POSITIVE_INFINITY : Number(one.duration);
  return one.parent_call_sid !== other.sid && began <= time && time < began + length * 1_000;
}

const endOf = (leg: Leg): number => Date.parse(timeOf(leg)) + (Number(leg.duration) || 0) * 1_000;

const timeOf = (leg: Leg): string =>
  new Date(Date.parse(leg.start_time) || Date.parse(leg.date_created)).toISOString();
