/** Calls, voicemail and phone numbers. */
import type {
  BoughtNumber,
  ChangedNumber,
  ConnectedAccount,
  CreditBalance,
  ImportPreview,
  NumberOffers,
  NumberSearch,
  PromotedNumber,
  ReleasedNumber,
  TwilioAccountInfo,
  TwilioBalance,
  TwilioNumber,
} from "../../domain/api/phone.ts";
import { group, later, request } from "../operation.ts";

/** The Twilio account whose token only this computer knows. */
export interface TwilioStatus {
  configured: boolean;
  accountType: "Full" | "Trial" | "Unknown" | null;
  accountFriendlyName: string | null;
  fromNumber: string | null;
  numberCountry: string | null;
  canSend: boolean;
  needsA2pWarning: boolean;
  lastCheckedAt: string | null;
  lastError: string | null;
}

export const twilio = {
  ...group("twilio", {
    status: request<() => TwilioStatus>(),
    balance: request<(fresh?: boolean) => TwilioBalance>({ fill: (fresh) => [fresh === true] }),
    accountInfo: request<() => TwilioAccountInfo>(),
    refreshStatus: request<() => TwilioStatus>(),
    saveCredentials:
      request<(accountSid: string, authToken: string, fromNumber: string) => TwilioStatus>(),
    verifyCredentials:
      request<
        (
          accountSid: string,
          authToken: string,
        ) => { ok: true; friendlyName: string } | { ok: false; message: string }
      >(),
    disconnect: request<() => TwilioStatus>(),
    connectAccount: request<
      (accountSid: string, authToken: string, selectedSids: string[]) => ConnectedAccount
    >({ channel: "twilio:account:connect" }),
    previewImport: request<(accountSid: string, authToken: string) => ImportPreview>({
      channel: "twilio:account:previewImport",
    }),
    disconnectAccount: request<() => unknown>({ channel: "twilio:account:disconnect" }),
  }),
  numbers: group("twilio:numbers", {
    /** In the user's order. */
    list: request<() => TwilioNumber[]>(),
    add: request<(phoneNumber: string, label: string | null) => TwilioNumber>(),
    updateLabel: request<(id: string, label: string | null) => TwilioNumber | null>(),
    setDefault: request<(id: string) => TwilioNumber>(),
    remove: request<(id: string) => { ok: true }>(),
    reorder: request<(ids: string[]) => { ok: true }>(),
    /** Null brings back the default greeting. */
    updateGreetingText: request<(id: string, text: string | null) => unknown>(),
    uploadGreetingAudio: request<(id: string, audioBase64: string, mimeType: string) => unknown>(),
    clearGreetingAudio: request<(id: string) => unknown>(),
    /** Calls that phone, so that the user can speak the greeting. */
    recordGreeting: request<(id: string, phone: string) => unknown>(),
  }),
};

export const voice = group("voice", {
  getToken: later(),
  ilvyOutbound: later(),
  hold: later(),
  holdStatus: later(),
  transfer: later(),
  recentCalls: later(),
  callsPage: later(),
  callsForContact: later(),
  getCall: later(),
  getMobileFallback: later(),
  setMobileFallback: later(),
  getCallForwardingEnabled: later(),
  setCallForwardingEnabled: later(),
  setVoiceEnabled: later(),
  setVoiceDefault: later(),
  setIlvyAnswersInbound: later(),
  setIlvyDefaultVoicemailDrop: later(),
  getIlvyDefaultVoicemailDrop: later(),
  configureWebhooks: later(),
});

export const voicemail = group("voicemail", {
  list: later(),
  markRead: later(),
  delete: later(),
  recording: later(),
  getTranscriptionEnabled: later(),
  setTranscriptionEnabled: later(),
  getCallRecordingEnabled: later({ channel: "calls:getRecordingEnabled" }),
  setCallRecordingEnabled: later({ channel: "calls:setRecordingEnabled" }),
  getCallTranscriptionEnabled: later({ channel: "calls:getTranscriptionEnabled" }),
  setCallTranscriptionEnabled: later({ channel: "calls:setTranscriptionEnabled" }),
});

export const voicemailDrops = group("vmDrops", {
  list: later(),
  create: later(),
  rename: later(),
  delete: later(),
  startRecord: later(),
  upload: later(),
  generateIlvy: later(),
  drop: later(),
  dropInflight: later(),
});

export const billing = group("billing", {
  balance: request<() => CreditBalance>(),
});

export const numbers = group("numbers", {
  search: request<(search: NumberSearch) => NumberOffers>(),
  purchase: request<(phoneNumber: string, country?: string) => BoughtNumber>({
    fill: (number, country) => [number, country ?? "US"],
  }),
  release: request<(id: string, releaseIncluded?: boolean) => ReleasedNumber>({
    fill: (id, included) => [id, included ?? false],
  }),
  change: request<(id: string, phoneNumber: string, country?: string) => ChangedNumber>({
    fill: (id, number, country) => [id, number, country ?? "US"],
  }),
  promote: request<(id: string) => PromotedNumber>(),
});
