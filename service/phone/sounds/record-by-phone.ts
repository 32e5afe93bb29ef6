/** Lets users record a sound by phone: calls them, and downloads what they have said. */
import { type JobHandler, schedule } from "../../core/jobs/jobs.ts";
import { callsOf } from "../../core/providers/twilio-calls.ts";
import { refuseField } from "../../core/refusal.ts";
import type { Service } from "../../core/service.ts";
import { typedPhone } from "../../core/settings/country.ts";
import type { Account } from "../../core/store/account.ts";
import { writeWhenFree } from "../../core/store/wait-until-free.ts";
import { admit } from "../../sending/gate.ts";
import { twilioFor, twilioIfAny } from "../connection.ts";
import { storeDropSound } from "../drops/sounds.ts";
import { storeGreeting } from "../greetings/sounds.ts";
import { lineOf } from "../lines.ts";

const INTERVAL_MS = 10_000;
const MAX_LOOKS = 60;

interface SpokenSound {
  /** The id of the number or the voicemail drop. */
  id: string;
  /** Without it, the sound is a greeting. */
  isDrop?: boolean;
}

interface SpokenPayload extends SpokenSound {
  call_sid: string;
  account_sid: string;
  looks: number;
}

export async function callToRecord(
  service: Service,
  account: Account,
  from: string,
  phone: string,
  wanted: SpokenSound,
): Promise<string> {
  const to = typedPhone(account, phone);
  if (!to) throw refuseField("phone", "is no number that can be read");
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
  await writeWhenFree(account, (tx) =>
    checkLater(tx, { ...wanted, call_sid, account_sid, looks: 0 }),
  );
  return call_sid;
}

const checkLater = (tx: Parameters<typeof schedule>[0], payload: SpokenPayload) =>
  schedule(tx, { kind: "phone.greeting", key: payload.id, dueAt: INTERVAL_MS, payload });

export const fetchSpokenJob: JobHandler<SpokenPayload> = {
  async run({ service, account, payload }) {
    const { id, isDrop, call_sid, account_sid, looks } = payload;
    const twilio = twilioIfAny(service, account);
    if (!twilio || looks >= MAX_LOOKS) return;
    const calls = callsOf(twilio, account_sid);
    const recordings = await calls.recordings(call_sid);
    // The recording is empty if the user has hung up at once.
    const spoken = recordings.find(({ status, seconds }) => status === "completed" && seconds > 0);
    if (!spoken) return (tx) => checkLater(tx, { ...payload, looks: looks + 1 });
    const sound = await calls.sound(spoken);
    if (isDrop) await storeDropSound(account, id, sound, { source: "phone", script_text: null });
    else await storeGreeting(service, account, id, sound);
    // Otherwise the call would ask for another recording. Most users have hung up by now.
    await calls.end(call_sid).catch(() => {});
  },
};
