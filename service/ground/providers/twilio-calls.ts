/** Calls at Twilio. Each party's side of one is a call of its own there, a leg here. */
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
  /** What Twilio has heard, where `placeThrough` had it find that out (`isMachine` in `phone/answering/function.ts`). */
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
  /** "completed" when it can be fetched. */
  status: string;
  seconds: number;
  /** Of the recording at Twilio; its sound is an MP3. */
  path: string;
}

/** Clocks differ a little. */
const JUST_NOW = 20_000;

const RECORDING = /^\/2010-04-01\/Accounts\/\w+\/Recordings\/\w+$/;

/** Of the account itself, or of one under it. */
export function callsOf(twilio: Twilio, accountSid = twilio.login.accountSid) {
  const root = `/2010-04-01/Accounts/${accountSid}`;

  /** Where the answer is lost, the list of calls tells whether it rings. */
  async function ring(form: { From: string; To: string } & Record<string, string>) {
    const since = Date.now() - JUST_NOW;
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
    /** From that day on, the newest first. */
    since: (day: Date) =>
      twilio.list(leg, "calls", `${root}/Calls.json`, {
        "StartTime>": day.toISOString().slice(0, 10),
        PageSize: "1000",
      }),
    /** Those from or to somebody that aren't over yet. */
    async goingOn(whose: { From: string } | { To: string }): Promise<Leg[]> {
      const found = await twilio.list(leg, "calls", `${root}/Calls.json`, {
        ...whose,
        Status: "in-progress",
      });
      return found.filter(({ status }) => status === "in-progress");
    },
    /** Those that a leg called. */
    calledBy: (sid: string) =>
      twilio.list(leg, "calls", `${root}/Calls.json`, { ParentCallSid: sid }),
    /** Rings at once, and says and does what the instructions (TwiML) tell. */
    place: (from: string, to: string, instructions: string) =>
      ring({ From: from, To: to, Twiml: instructions }),
    /** The same once a voicemail has beeped, or a person has said hello. */
    placeAfterBeep: (from: string, to: string, instructions: string) =>
      ring({
        From: from,
        To: to,
        Twiml: instructions,
        MachineDetection: "DetectMessageEnd",
      }),
    /** Asks that address for instructions once somebody, or the voicemail's beep, is there, and tells it which. */
    placeThrough: (from: string, to: string, address: string) =>
      ring({
        From: from,
        To: to,
        Url: address,
        MachineDetection: "DetectMessageEnd",
      }),
    /** Has a leg follow these from now on. Whom it talked with goes on by itself, or hangs up. */
    redirect: (sid: string, instructions: string) =>
      twilio.call("api", `${root}/Calls/${sid}.json`, made, { Twiml: instructions }),
    end: (sid: string) =>
      twilio.call("api", `${root}/Calls/${sid}.json`, made, { Status: "completed" }),
    /** Of one call, or all from that day on. */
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
    /** A restored backup may call anything a recording, also a number, or what lies at somebody else's. */
    async forget(path: string): Promise<void> {
      if (RECORDING.test(path)) await twilio.remove("api", `${path}.json`);
    },
    /** Fails where one of the two is gone. */
    login: (keySid: string, applicationSid: string) =>
      Promise.all([
        twilio.call("api", `${root}/Keys/${keySid}.json`, made),
        twilio.call("api", `${root}/Applications/${applicationSid}.json`, made),
      ]),
    /** What signs the tokens of the app, and where its calls ask what to do. */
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
