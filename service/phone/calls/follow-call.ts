/** Follows calls that the program makes itself, such as to leave a message, and stores them once they are over. */
import type { AnsweredBy } from "../../../domain/api/phone/calls.ts";
import { type JobHandler, schedule } from "../../core/jobs/jobs.ts";
import { callsOf } from "../../core/providers/twilio-calls.ts";
import type { Tx } from "../../core/store/account.ts";
import { twilioIfAny } from "../connection.ts";
import { storeCall } from "./calls.ts";
import { callFromParty, isOver } from "./outcome.ts";

const INTERVAL_MS = 15_000;
/** Four hours, which is Twilio's limit for a call. */
const MAX_LOOKS = 1_000;

interface FollowedCall {
  call_sid: string;
  /** Who spoke on the user's side. */
  answered_by?: AnsweredBy;
  looks?: number;
}

export function followCall(tx: Tx, payload: FollowedCall): void {
  schedule(tx, { kind: "phone.follow", key: payload.call_sid, dueAt: INTERVAL_MS, payload });
}

export const followCallJob: JobHandler<FollowedCall> = {
  async run({ service, account, payload }) {
    const { looks = 0, ...known } = payload;
    const twilio = twilioIfAny(service, account);
    if (!twilio || looks > MAX_LOOKS) return;
    const leg = await callsOf(twilio).leg(known.call_sid);
    return (tx) => {
      if (!isOver(leg)) return followCall(tx, { ...payload, looks: looks + 1 });
      storeCall(service, tx, { ...callFromParty(leg), ...known });
    };
  },
};
