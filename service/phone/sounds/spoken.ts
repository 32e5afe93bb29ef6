/** Sounds that users speak on their phone: they are called, and what they said is fetched. */
import { type JobHandler, schedule } from "../../ground/jobs/jobs.ts";
import { callsOf } from "../../ground/providers/twilio-calls.ts";
import { faulty } from "../../ground/refusal.ts";
import type { Service } from "../../ground/service.ts";
import { typedPhone } from "../../ground/settings/country.ts";
import type { Account } from "../../ground/store/account.ts";
import { writeUnlocked } from "../../ground/store/unlocked.ts";
import { admit } from "../../sending/gate.ts";
import { twilioFor, twilioIfAny } from "../connection.ts";
import { keepDropSound } from "../drops/sounds.ts";
import { keepGreeting } from "../greetings/sounds.ts";
import { lineOf } from "../lines.ts";

const EVERY = 10_000;
const MOST_LOOKS = 60;

interface Wanted {
  /** Of the number or the voicemail drop. */
  id: string;
  /** A greeting, without it. */
  isDrop?: boolean;
}

interface Ordered extends Wanted {
  call_sid: string;
  account_sid: string;
  looks: number;
}

/** Answers the id of the call. */
export async function callToRecord(
  service: Service,
  account: Account,
  from: string,
  phone: string,
  wanted: Wanted,
): Promise<string> {
  const to = typedPhone(account, phone);
  if (!to) throw faulty("phone", "is no number that can be read");
  account.write((tx) => admit(tx, { channel: "call", to }));
  const twilio = twilioFor(service, account);
  const account_sid = lineOf(account, from)?.account_sid ?? twilio.login.accountSid;
  const what = wanted.isDrop ? "message" : "greeting";
  const { sid: call_sid } = await callsOf(twilio, account_sid).place(
    from,
    to,
    `<Response>
      <Say>After the beep, say your ${what}. Press pound when you are done.</Say>
      <Record maxLength="60" finishOnKey="#" playBeep="true"/>
    </Response>`,
  );
  await writeUnlocked(account, (tx) => lookFor(tx, { ...wanted, call_sid, account_sid, looks: 0 }));
  return call_sid;
}

const lookFor = (tx: Parameters<typeof schedule>[0], payload: Ordered) =>
  schedule(tx, { kind: "phone.greeting", key: payload.id, dueAt: EVERY, payload });

/** Looks whether the user has spoken, for as long as they may take. */
export const fetchingSpoken: JobHandler<Ordered> = {
  async run({ service, account, payload }) {
    const { id, isDrop, call_sid, account_sid, looks } = payload;
    const twilio = twilioIfAny(service, account);
    if (!twilio || looks >= MOST_LOOKS) return;
    const calls = callsOf(twilio, account_sid);
    const recordings = await calls.recordings(call_sid);
    // Whoever hangs up at once has said nothing.
    const spoken = recordings.find(({ status, seconds }) => status === "completed" && seconds > 0);
    if (!spoken) return (tx) => lookFor(tx, { ...payload, looks: looks + 1 });
    const sound = await calls.sound(spoken);
    if (isDrop) await keepDropSound(account, id, sound, { source: "phone", script_text: null });
    else await keepGreeting(service, account, id, sound);
    // It would ask again else. Most have hung up by now.
    await calls.end(call_sid).catch(() => {});
  },
};
