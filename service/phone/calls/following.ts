/** Calls that the program places itself, such as to leave a message: stored once they are over, like any other. */
import type { AnsweredBy } from "../../../domain/api/phone/calls.ts";
import { type JobHandler, schedule } from "../../ground/jobs/jobs.ts";
import { callsOf } from "../../ground/providers/twilio-calls.ts";
import type { Tx } from "../../ground/store/account.ts";
import { twilioIfAny } from "../connection.ts";
import { keepCall } from "./calls.ts";
import { isOver, outgoing } from "./outcome.ts";

const EVERY = 15_000;
/** Four hours, the longest that Twilio lets a call last. */
const MOST_LOOKS = 1_000;

interface Followed {
  call_sid: string;
  /** Who spoke on the user's side. */
  answered_by?: AnsweredBy;
  looks?: number;
}

export function followCall(tx: Tx, payload: Followed): void {
  schedule(tx, { kind: "phone.follow", key: payload.call_sid, dueAt: EVERY, payload });
}

export const following: JobHandler<Followed> = {
  async run({ service, account, payload }) {
    const { looks = 0, ...known } = payload;
    const twilio = twilioIfAny(service, account);
    if (!twilio || looks > MOST_LOOKS) return;
    const leg = await callsOf(twilio).leg(known.call_sid);
    return (tx) => {
      if (!isOver(leg)) return followCall(tx, { ...payload, looks: looks + 1 });
      keepCall(service, tx, { ...outgoing(leg), ...known });
    };
  },
};
