/** What the softphone is doing. It writes here; the sidebar and the dialer read. */
import { useEffect, useRef } from "react";
import { create } from "zustand";
import { forgetWithSession } from "../api/this-session.ts";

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

/** The other party, as far as anybody knows them. */
export interface Party {
  /** Null where the caller hides it. */
  remoteNumber: string | null;
  contactId: string | null;
  contactName: string | null;
}

export interface ActiveCall extends Party {
  state: "incoming" | "ringing-out" | "in-call";
  direction: "inbound" | "outbound";
  /** In milliseconds; this and the next are null until they are connected. */
  startedAt: number | null;
  /** By which the provider knows our side. */
  callSid: string | null;
  muted: boolean;
  /** The network is gone, and the call may come back. */
  isInterrupted: boolean;
}

/** Somebody who waits with the provider. */
export interface HeldCall extends Party {
  holdId: string;
  since: number;
  maxSeconds: number;
}

interface PhoneState {
  status: PhoneStatus;
  /** Why nobody can be called now. */
  errorMessage: string | null;
  activeCall: ActiveCall | null;
  patchActiveCall: (fields: Partial<ActiveCall>) => void;
  quality: CallQuality;
  /** The first to wait leads. */
  held: readonly HeldCall[];
  release: (holdId: string) => void;
  /** Counts up when calls were added to the log, or changed there. */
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
  release: (holdId) => set(({ held }) => ({ held: held.filter((one) => one.holdId !== holdId) })),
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
forgetWithSession(usePhoneStore);

/** Asks again once calls were added to the log, or changed there. */
export function useCallsChanged(reload: () => void): void {
  const version = usePhoneStore((state) => state.callsVersion);
  const known = useRef(version);
  useEffect(() => {
    if (known.current !== version) reload();
    known.current = version;
  }, [version]);
}
