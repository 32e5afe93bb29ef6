/** What the softphone is doing. It writes here; the sidebar and the dialer read. */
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

/** A call as the softphone describes it. */
export type PhoneCall = Record<string, unknown>;

interface PhoneState {
  status: PhoneStatus;
  setStatus: (status: PhoneStatus) => void;
  errorMessage: string | null;
  setErrorMessage: (errorMessage: string | null) => void;
  activeCall: PhoneCall | null;
  setActiveCall: (activeCall: PhoneCall | null) => void;
  patchActiveCall: (fields: PhoneCall) => void;
  quality: CallQuality;
  setQuality: (quality: CallQuality) => void;
  held: PhoneCall | null;
  setHeld: (held: PhoneCall | null) => void;
  dialerOpen: boolean;
  openDialer: () => void;
  closeDialer: () => void;
  toggleDialer: () => void;
  prefill: DialerPrefill | null;
  openDialerWith: (target: {
    number: string;
    contactId?: string | null;
    contactName?: string | null;
  }) => void;
  clearPrefill: () => void;
}

export const usePhoneStore = create<PhoneState>()((set) => ({
  status: "uninitialized",
  setStatus: (status) => set({ status }),
  errorMessage: null,
  setErrorMessage: (errorMessage) => set({ errorMessage }),
  activeCall: null,
  setActiveCall: (activeCall) => set({ activeCall }),
  patchActiveCall: (fields) =>
    set(({ activeCall }) => (activeCall ? { activeCall: { ...activeCall, ...fields } } : {})),
  quality: { rttMs: null, packetLoss: null, level: "unknown" },
  setQuality: (quality) => set({ quality }),
  held: null,
  setHeld: (held) => set({ held }),
  dialerOpen: false,
  openDialer: () => set({ dialerOpen: true }),
  closeDialer: () => set({ dialerOpen: false }),
  toggleDialer: () => set(({ dialerOpen }) => ({ dialerOpen: !dialerOpen })),
  prefill: null,
  openDialerWith: ({ number, contactId, contactName }) =>
    set({
      dialerOpen: true,
      prefill: { number, contactId: contactId ?? null, contactName: contactName ?? null },
    }),
  clearPrefill: () => set({ prefill: null }),
}));
forgetWithSession(usePhoneStore);
