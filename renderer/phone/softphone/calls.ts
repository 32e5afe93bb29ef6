/** The one call that goes on, and what can be done with it. */
import type { Call, Device } from "@twilio/voice-sdk";
import { toast } from "sonner";
import { isHiddenCaller } from "../../../domain/phone.ts";
import { accepted } from "../../api/accepted.ts";
import { apiClient } from "../../api/client.ts";
import { bridge } from "../../api/forward.ts";
import { pausePlaying } from "../../records/calls/player.ts";
import { type ActiveCall, type Party, UNKNOWN_QUALITY, usePhoneStore } from "../../stores/phone.ts";
import { readLog, tellTransfer, tellWhy } from "./after-call.ts";
import { describeCallError } from "./call-errors.ts";
import { lookUpCaller } from "./caller.ts";
import { findHeld } from "./held.ts";
import { qualityOf } from "./quality.ts";

/** Events of an earlier one change nothing. */
let current: Call | null = null;
/** All that ring in. The latest one shows; when it ends, the one before it takes its place. */
const ringing = new Map<Call, Party>();
let isPlacing = false;
/** The one that the user ended before anybody answered. */
let givenUp: Call | null = null;
/** Null until Twilio knows this window. */
let device: Device | null = null;

export const isCalling = (): boolean => current !== null || isPlacing;

export function callBy(registered: Device | null): void {
  device = registered;
}

const { getState, setState } = usePhoneStore;
const NOBODY = { contactId: null, contactName: null };

export async function receiveCall(call: Call): Promise<void> {
  // Whoever hung up as it was announced tells nothing more.
  if (call.status() === "closed") return;
  const { From: from = "" } = call.parameters;
  const remoteNumber = isHiddenCaller(from) ? null : from;
  const caller = { remoteNumber, ...NOBODY };
  ringing.set(call, caller);
  // The voice client tells of them late: the user may have answered or called somebody else meanwhile.
  if (!current || current.status() === "pending") show(call, caller, "incoming");
  follow(call, caller, "incoming");
  const known = await lookUpCaller(remoteNumber);
  if (ringing.has(call)) ringing.set(call, { remoteNumber, ...known });
  if (call !== current) return;
  getState().patchActiveCall(known);
  const name = known.contactName ?? remoteNumber ?? "Unknown caller";
  bridge.notify.incomingCall(name).catch(() => {});
}

export type Whom = Pick<Party, "contactId" | "contactName">;

/** `from` is one of the user's numbers. */
export async function placeCall(number: string, from: string | null, whom?: Whom): Promise<void> {
  await place(async () => {
    const prepared = await apiClient.voice.prepareCall(number, from, whom?.contactId);
    const parameters = { To: prepared.to, from: prepared.from };
    return { parameters, remoteNumber: prepared.to, ...whom };
  });
}

export async function resumeCall(holdId: string): Promise<void> {
  const held = getState().held.find((one) => one.holdId === holdId);
  if (!held) return;
  const call = await place(async () => ({ parameters: { To: `hold:${holdId}` }, ...held }));
  call?.on("accept", () => getState().release(holdId));
}

type Planned = Partial<Party> & { parameters: Record<string, string> };

/** Pressed twice, it calls once. */
async function place(plan: () => Promise<Planned>): Promise<Call | undefined> {
  if (isCalling()) return undefined;
  isPlacing = true;
  try {
    const { parameters, remoteNumber = null, ...known } = await plan();
    if (!device) throw new Error("Phone is still warming up. Try again in a moment.");
    const call = await device.connect({ params: parameters });
    const { contactId = null, contactName = null } = known;
    const party = { remoteNumber, contactId, contactName };
    show(call, party, "ringing-out");
    follow(call, party, "ringing-out");
    if (!contactId) {
      lookUpCaller(remoteNumber).then(
        (found) => call === current && getState().patchActiveCall(found),
      );
    }
    return call;
  } finally {
    isPlacing = false;
  }
}

type Beginning = "incoming" | "ringing-out";

function show(call: Call, party: Party, state: Beginning): void {
  current = call;
  pausePlaying();
  setState({
    status: "busy",
    dialerOpen: false,
    quality: UNKNOWN_QUALITY,
    activeCall: {
      ...party,
      state,
      direction: state === "incoming" ? "inbound" : "outbound",
      startedAt: null,
      callSid: null,
      muted: false,
      isInterrupted: false,
    },
  });
}

function follow(call: Call, party: Party, state: Beginning): void {
  const whenCurrent = (run: () => void) => () => call === current && run();
  const patch = (fields: Partial<ActiveCall>) =>
    whenCurrent(() => getState().patchActiveCall(fields));

  let isAnswered = false;
  call.on("accept", () => {
    isAnswered = true;
    ringing.delete(call);
    const callSid = call.parameters.CallSid || null;
    patch({ state: "in-call", startedAt: Date.now(), callSid })();
  });
  call.on("sample", (sample) => whenCurrent(() => setState({ quality: qualityOf(sample) }))());
  let isCutOff = false;
  call.on("transportClose", () => {
    // Nobody can take it any more, and nothing more is heard of it.
    if (state === "incoming" && !isAnswered) end();
    else isCutOff = true;
  });
  call.on("reconnecting", patch({ isInterrupted: true }));
  call.on("reconnected", () => {
    isCutOff = false;
    patch({ isInterrupted: false })();
  });
  call.on("mute", (muted: boolean) => patch({ muted })());
  const end = () => {
    ringing.delete(call);
    if (call !== current) return;
    current = null;
    void readLog();
    // The voice client lets go of them without a word when the user places a call.
    const next = [...ringing].findLast(([one]) => one.status() === "pending");
    if (next) return show(...next, "incoming");
    setState({
      activeCall: null,
      quality: UNKNOWN_QUALITY,
      status: device ? "ready" : "registering",
    });
  };
  call.on("error", (failure) => {
    if (call !== current) return end();
    console.warn("[voice] call error:", failure.message);
    toast.error(describeCallError(failure));
    end();
    // Not every fault ends the call on the other side.
    call.disconnect();
  });
  const endDisconnected = () => {
    if (call !== current) return end();
    const isUnanswered = !isAnswered && call !== givenUp;
    if (isCutOff) toast.error(describeCallError({ code: 31005 }));
    end();
    if (isUnanswered && !isCutOff && state === "ringing-out" && party.remoteNumber) {
      void tellWhy(party.remoteNumber);
    }
  };
  // Without a microphone, it disconnects before it says why.
  call.on("disconnect", () => queueMicrotask(endDisconnected));
  for (const event of ["cancel", "reject"]) call.on(event, end);
}

export const answerCall = (): void => current?.accept();
export const declineCall = (): void => current?.reject();
export const toggleMute = (): void => current?.mute(!current.isMuted());
export const sendDigit = (key: string): void => current?.sendDigits(key);

export function hangUp(): void {
  givenUp = current;
  current?.disconnect();
}

/** The other party waits with Twilio, and our side ends. */
export async function holdCall(): Promise<void> {
  const { call, callSid, remoteNumber, contactId, contactName } = connected();
  const reply = await apiClient.voice.hold(callSid);
  if (!reply.ok) {
    // They may wait all the same.
    call.once("disconnect", () => void findHeld());
    throw new Error(reply.message);
  }
  const held = {
    ...{ remoteNumber, contactId, contactName },
    holdId: reply.hold_id,
    since: Date.now(),
    maxSeconds: reply.max_hold_seconds,
  };
  setState((now) => ({ held: [...now.held, held] }));
  call.disconnect();
}

export async function transferCall(to: string): Promise<void> {
  const { call, callSid } = connected();
  const { transfer_id } = await accepted(apiClient.voice.transfer(callSid, to));
  call.disconnect();
  void tellTransfer(transfer_id, to);
}

export async function leaveDrop(dropId: string): Promise<void> {
  const { call, callSid } = connected();
  const request = { drop_id: dropId, parent_call_sid: callSid };
  await accepted(apiClient.voicemailDrops.dropInflight(request));
  call.disconnect();
}

function connected() {
  const { activeCall } = getState();
  const callSid = activeCall?.callSid;
  if (!current || !callSid) {
    throw new Error("The call is still connecting. Try again in a second.");
  }
  return { ...activeCall, callSid, call: current };
}
