/** The state of the phone. The phone itself writes it; the sidebar and the dialer read it. */
import { useEffect, useRef } from "react";
import { create } from "zustand";
import { resetWithSession } from "../api/this-session.ts";

export type PhoneStatus = "uninitialized" | "registering" | "ready" | "busy" | "error";

export interface CallQuality {
  rttMs: number | null;
  packetLoss: number | null;
  level: "unknown" | "good" | "fair" | "poor";
}

export interface DialerPrefill {
  number: string;
  contactId: string | null;
  contactName: string | null;
}

/** The other party of a call. */
export interface Party {
  /** Null if the caller's number is hidden. */
  remoteNumber: string | null;
  contactId: string | null;
  contactName: string | null;
}

export interface ActiveCall extends Party {
  state: "incoming" | "ringing-out" | "in-call";
  direction: "inbound" | "outbound";
  /** Milliseconds. Null until the call is connected, like `callSid`. */
  startedAt: number | null;
  /** The provider's id for our side of the call. */
  callSid: string | null;
  muted: boolean;
  /** The connection was lost, and may come back. */
  isInterrupted: boolean;
}

/** A caller on hold. */
export interface HeldCall extends Party {
  holdId: string;
  since: number;
  maxSeconds: number;
}

interface PhoneState {
  status: PhoneStatus;
  /** Why no call is possible. */
  errorMessage: string | null;
  activeCall: ActiveCall | null;
  patchActiveCall: (fields: Partial<ActiveCall>) => void;
  quality: CallQuality;
  /** The one who has waited longest is first. */
  held: readonly HeldCall[];
  release: (holdId: string) => void;
  /** Increases when calls in the log have changed. */
  callsVersion: number;
  dialerOpen: boolean;
  openDialer: () => void;
  closeDialer: () => void;
  prefill: DialerPrefill | null;
  openDialerWith: (target: {
    number: string;
    contactId?: string | null;
    contactName?: string | null;
  }) => void;
  clearPrefill: () => void;
}

export const UNKNOWN_QUALITY: CallQuality = { rttMs: null, packetLoss: null, level: "unknown" };

export const usePhoneStore = create<PhoneState>()((set) => ({
  status: "uninitialized",
  errorMessage: null,
  activeCall: null,
  patchActiveCall: (fields) =>
    set(({ activeCall }) => (activeCall ? { activeCall: { ...activeCall, ...fields } } : {})),
  quality: UNKNOWN_QUALITY,
  held: [],
  release: (holdId) => set(({ held }) => ({ held: held.filter((call) => call.holdId !== holdId) })),
  callsVersion: 0,
  dialerOpen: false,
  openDialer: () => set({ dialerOpen: true }),
  closeDialer: () => set({ dialerOpen: false }),
  prefill: null,
  openDialerWith: ({ number, contactId, contactName }) =>
    set({
      dialerOpen: true,
      prefill: { number, contactId: contactId ?? null, contactName: contactName ?? null },
    }),
  clearPrefill: () => set({ prefill: null }),
}));
resetWithSession(usePhoneStore);

/** Reloads when calls in the log have changed. */
export function useCallsChanged(reload: () => void): void {
  const version = usePhoneStore((state) => state.callsVersion);
  const knownVersion = useRef(version);
  useEffect(() => {
    if (knownVersion.current !== version) reload();
    knownVersion.current = version;
  }, [version]);
}
