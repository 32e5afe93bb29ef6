/** Makes and reads calls at Twilio. There, each participant's side is a call of its own, which is called a leg here. */
import { z } from "zod";
import { Refusal } from "../refusal.ts";
import { type Twilio, text } from "./twilio.ts";

const leg = z.object({
  sid: z.string(),
  parent_call_sid: text,
  from: text,
  to: text,
  status: text,
  direction: text,
  start_time: text,
  date_created: text,
  duration: text,
  /**
   * Whether a person or a machine answered, if the call was made by `placeThrough` (see `isMachine` in
   * `phone/answering/function.ts`).
   */
  answered_by: text,
});
export type Leg = z.output<typeof leg>;

const recording = z.object({
  sid: z.string(),
  call_sid: text,
  status: text,
  duration: text,
});
const made = z.object({ sid: z.string() });
const key = made.extend({ secret: z.string() });

export interface CallRecording {
  callSid: string;
  /** "completed" if it can be downloaded. */
  status: string;
  seconds: number;
  /** The path of the recording at Twilio. With ".mp3" it is the sound. */
  path: string;
}

const CLOCK_TOLERANCE_MS = 20_000;

const RECORDING = /^\/2010-04-01\/Accounts\/\w+\/Recordings\/\w+$/;

/** `accountSid` can also be a subaccount. */
export function callsOf(twilio: Twilio, accountSid = twilio.login.accountSid) {
  const root = `/2010-04-01/Accounts/${accountSid}`;

  /** Starts a call. If Twilio's reply is lost, this looks in the list of calls whether the phone rings. */
  async function ring(form: { From: string; To: string } & Record<string, string>) {
    const since = Date.now() - CLOCK_TOLERANCE_MS;
    try {
      return await twilio.call("api", `${root}/Calls.json`, made, form);
    } catch (error) {
      if (!(error instanceof Refusal) || error.code !== "MAYBE_SENT") throw error;
      const { From, To } = form;
      const legs = await twilio
        .list(leg, "calls", `${root}/Calls.json`, { From, To, PageSize: "20" })
        .catch(() => []);
      const isIt = ({ direction, start_time, date_created }: Leg) =>
        direction === "outbound-api" && (Date.parse(start_time || date_created) || 0) > since;
      const placed = legs.find(isIt);
      if (!placed) throw error;
      return placed;
    }
  }

  return {
    leg: (sid: string) => twilio.call("api", `${root}/Calls/${sid}.json`, leg),
    /** Returns the calls since a day, the newest first. */
    legsSince: (day: Date) =>
      twilio.list(leg, "calls", `${root}/Calls.json`, {
        "StartTime>": day.toISOString().slice(0, 10),
        PageSize: "1000",
      }),
    async runningLegs(whose: { From: string } | { To: string }): Promise<Leg[]> {
      const found = await twilio.list(leg, "calls", `${root}/Calls.json`, {
        ...whose,
        Status: "in-progress",
      });
      return found.filter(({ status }) => status === "in-progress");
    },
    legsCalledBy: (sid: string) =>
      twilio.list(leg, "calls", `${root}/Calls.json`, { ParentCallSid: sid }),
    /** Calls a number at once and runs the instructions (TwiML). */
    place: (from: string, to: string, instructions: string) =>
      ring({ From: from, To: to, Twiml: instructions }),
    /** Runs the instructions only after a voicemail has beeped or a person has answered. */
    placeAfterBeep: (from: string, to: string, instructions: string) =>
      ring({
        From: from,
        To: to,
        Twiml: instructions,
        MachineDetection: "DetectMessageEnd",
      }),
    /**
     * When a person or a voicemail has answered, Twilio requests the instructions from `address`, and tells it which
     * of the two.
     */
    placeThrough: (from: string, to: string, address: string) =>
      ring({
        From: from,
        To: to,
        Url: address,
        MachineDetection: "DetectMessageEnd",
      }),
    /** Gives a leg new instructions. The other participant continues alone, or hangs up. */
    redirect: (sid: string, instructions: string) =>
      twilio.call("api", `${root}/Calls/${sid}.json`, made, { Twiml: instructions }),
    end: (sid: string) =>
      twilio.call("api", `${root}/Calls/${sid}.json`, made, { Status: "completed" }),
    async recordings(of: string | Date): Promise<CallRecording[]> {
      const isCall = typeof of === "string";
      const found = await twilio.list(
        recording,
        "recordings",
        isCall ? `${root}/Calls/${of}/Recordings.json` : `${root}/Recordings.json`,
        isCall ? {} : { "DateCreated>": of.toISOString().slice(0, 10), PageSize: "1000" },
      );
      return found.map(({ sid, call_sid, status, duration }) => ({
        callSid: call_sid,
        status,
        seconds: Number(duration) || 0,
        path: `${root}/Recordings/${sid}`,
      }));
    },
    sound: ({ path }: Pick<CallRecording, "path">) =>
      twilio.content(twilio.apiAddress(`${path}.mp3`)),
    /**
     * Deletes a recording. Checks the path first, because a restored backup could contain the path of something else,
     * such as a phone number.
     */
    async removeRecording(path: string): Promise<void> {
      if (RECORDING.test(path)) await twilio.remove("api", `${path}.json`);
    },
    login: (keySid: string, applicationSid: string) =>
      Promise.all([
        twilio.call("api", `${root}/Keys/${keySid}.json`, made),
        twilio.call("api", `${root}/Applications/${applicationSid}.json`, made),
      ]),
    /** The key signs tokens for the app, and the application holds the address that controls its calls. */
    addKey: () => twilio.call("api", `${root}/Keys.json`, key, { FriendlyName: "Halvery calls" }),
    removeKey: (sid: string) => twilio.remove("api", `${root}/Keys/${sid}.json`),
    addApplication: (address: string) =>
      twilio.call("api", `${root}/Applications.json`, made, {
        FriendlyName: "Halvery calls",
        VoiceUrl: address,
        VoiceMethod: "POST",
      }),
    configureApplication: (sid: string, form: Record<string, string>) =>
      twilio.call("api", `${root}/Applications/${sid}.json`, made, form),
    removeApplication: (sid: string) => twilio.remove("api", `${root}/Applications/${sid}.json`),
  };
}
