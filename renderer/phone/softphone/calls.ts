/** Places and receives calls, and keeps the state of the current one in `usePhoneStore`. */
import type { Call, Device } from "@twilio/voice-sdk";
import { toast } from "sonner";
import { isHiddenCaller } from "../../../domain/phone.ts";
import { apiClient } from "../../api/client.ts";
import { bridge } from "../../api/forward.ts";
import { replyOrThrow } from "../../api/reply-or-throw.ts";
import { pausePlaying } from "../../records/calls/player.ts";
import { type ActiveCall, type Party, UNKNOWN_QUALITY, usePhoneStore } from "../../stores/phone.ts";
import { explainUnansweredCall, refreshCallLog, warnIfUnanswered } from "./after-call.ts";
import { describeCallError } from "./call-errors.ts";
import { lookUpCaller } from "./caller.ts";
import { loadHeldCalls } from "./held.ts";
import { qualityOf } from "./quality.ts";

/** The call that the phone shows. Events of other calls don't change the screen. */
let currentCall: Call | null = null;
/** All incoming calls that nobody has answered. The latest is shown. When it ends, the one before is shown again. */
const ringing = new Map<Call, Party>();
let isPlacing = false;
/** The last call that the user has ended. The phone needn't explain why nobody answered it. */
let endedByUser: Call | null = null;
/** Null until this window is registered at Twilio. */
let device: Device | null = null;

export const isCalling = (): boolean => currentCall !== null || isPlacing;

export function setDevice(registered: Device | null): void {
  device = registered;
}

const { getState, setState } = usePhoneStore;
const NOBODY = { contactId: null, contactName: null };

export async function receiveCall(call: Call): Promise<void> {
  // The caller has hung up already, so no more events will follow.
  if (call.status() === "closed") return;
  const { From: from = "" } = call.parameters;
  const remoteNumber = isHiddenCaller(from) ? null : from;
  const caller = { remoteNumber, ...NOBODY };
  ringing.set(call, caller);
  // This event comes late. The user may have answered or placed another call meanwhile.
  if (!currentCall || currentCall.status() === "pending") show(call, caller, "incoming");
  addListeners(call, caller, "incoming");
  const known = await lookUpCaller(remoteNumber);
  if (ringing.has(call)) ringing.set(call, { remoteNumber, ...known });
  if (call !== currentCall) return;
  getState().patchActiveCall(known);
  const name = known.contactName ?? remoteNumber ?? "Unknown caller";
  bridge.notify.incomingCall(name).catch(() => {});
}

export type CalledContact = Pick<Party, "contactId" | "contactName">;

/** `from` is one of the user's numbers. */
export async function placeCall(
  number: string,
  from: string | null,
  contact?: CalledContact,
): Promise<void> {
  await place(async () => {
    const prepared = await apiClient.voice.prepareCall(number, from, contact?.contactId);
    const parameters = { To: prepared.to, from: prepared.from };
    return { parameters, remoteNumber: prepared.to, ...contact };
  });
}

export async function resumeCall(holdId: string): Promise<void> {
  const held = getState().held.find((call) => call.holdId === holdId);
  if (!held) return;
  const call = await place(async () => ({ parameters: { To: `hold:${holdId}` }, ...held }));
  call?.on("accept", () => getState().release(holdId));
}

type CallPlan = Partial<Party> & { parameters: Record<string, string> };

/** Does nothing if there is a call already, or if the user has clicked twice. */
async function place(plan: () => Promise<CallPlan>): Promise<Call | undefined> {
  if (isCalling()) return undefined;
  isPlacing = true;
  try {
    const { parameters, remoteNumber = null, ...known } = await plan();
    if (!device) throw new Error("Phone is still warming up. Try again in a moment.");
    const call = await device.connect({ params: parameters });
    const { contactId = null, contactName = null } = known;
    const party = { remoteNumber, contactId, contactName };
    show(call, party, "ringing-out");
    addListeners(call, party, "ringing-out");
    if (!contactId) {
      lookUpCaller(remoteNumber).then(
        (found) => call === currentCall && getState().patchActiveCall(found),
      );
    }
    return call;
  } finally {
    isPlacing = false;
  }
}

type InitialState = "incoming" | "ringing-out";

function show(call: Call, party: Party, state: InitialState): void {
  currentCall = call;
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

function addListeners(call: Call, party: Party, state: InitialState): void {
  const whenCurrent = (run: () => void) => () => call === currentCall && run();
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
  let isConnectionLost = false;
  call.on("transportClose", () => {
    // The user can't answer this call any more, and no more events will follow.
    if (state === "incoming" && !isAnswered) end();
    else isConnectionLost = true;
  });
  call.on("reconnecting", patch({ isInterrupted: true }));
  call.on("reconnected", () => {
    isConnectionLost = false;
    patch({ isInterrupted: false })();
  });
  call.on("mute", (muted: boolean) => patch({ muted })());
  const end = () => {
    ringing.delete(call);
    if (call !== currentCall) return;
    currentCall = null;
    void refreshCallLog();
    // When the user places a call, the voice client drops the ringing ones without an event.
    const next = [...ringing].findLast(([other]) => other.status() === "pending");
    if (next) return show(...next, "incoming");
    setState({
      activeCall: null,
      quality: UNKNOWN_QUALITY,
      status: device ? "ready" : "registering",
    });
  };
  call.on("error", (failure) => {
    if (call !== currentCall) return end();
    console.warn("[voice] call error:", failure.message);
    toast.error(describeCallError(failure));
    end();
    // Some errors don't end the call on the other side.
    call.disconnect();
  });
  const onDisconnect = () => {
    if (call !== currentCall) return end();
    const isUnanswered = !isAnswered && call !== endedByUser;
    if (isConnectionLost) toast.error(describeCallError({ code: 31005 }));
    end();
    if (isUnanswered && !isConnectionLost && state === "ringing-out" && party.remoteNumber) {
      void explainUnansweredCall(party.remoteNumber);
    }
  };
  // Without a microphone, `disconnect` fires right before the `error` that has the reason.
  call.on("disconnect", () => queueMicrotask(onDisconnect));
  for (const event of ["cancel", "reject"]) call.on(event, end);
}

export const answerCall = (): void => currentCall?.accept();
export const declineCall = (): void => currentCall?.reject();
export const toggleMute = (): void => currentCall?.mute(!currentCall.isMuted());
export const sendDigit = (key: string): void => currentCall?.sendDigits(key);

export function hangUp(): void {
  endedByUser = currentCall;
  currentCall?.disconnect();
}

/** Twilio keeps the other person on hold, and the user's side of the call ends. */
export async function holdCall(): Promise<void> {
  const { call, callSid, remoteNumber, contactId, contactName } = connected();
  const reply = await apiClient.voice.hold(callSid);
  if (!reply.ok) {
    // The other person may be on hold in spite of the error.
    call.once("disconnect", () => void loadHeldCalls());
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
  const { transfer_id } = await replyOrThrow(apiClient.voice.transfer(callSid, to));
  call.disconnect();
  void warnIfUnanswered(transfer_id, to);
}

export async function leaveDrop(dropId: string): Promise<void> {
  const { call, callSid } = connected();
  const request = { drop_id: dropId, parent_call_sid: callSid };
  await replyOrThrow(apiClient.voicemailDrops.dropInflight(request));
  call.disconnect();
}

function connected() {
  const { activeCall } = getState();
  const callSid = activeCall?.callSid;
  if (!currentCall || !callSid) {
    throw new Error("The call is still connecting. Try again in a second.");
  }
  return { ...activeCall, callSid, call: currentCall };
}
