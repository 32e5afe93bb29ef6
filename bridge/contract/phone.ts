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
import { group, later, passed, request } from "../operation.ts";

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
    balance: passed<(fresh?: boolean) => TwilioBalance>("GET /twilio-balance?fresh", {
      fill: (fresh) => [fresh === true],
    }),
    accountInfo: passed<() => TwilioAccountInfo>("GET /twilio-numbers/account-info"),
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
    connectAccount: passed<
      (accountSid: string, authToken: string, selectedSids: string[]) => ConnectedAccount
    >("POST /twilio-numbers/connect {account_sid, auth_token, selected_sids}", {
      channel: "twilio:account:connect",
    }),
    previewImport: passed<(accountSid: string, authToken: string) => ImportPreview>(
      "POST /twilio-numbers/preview-import {account_sid, auth_token}",
      { channel: "twilio:account:previewImport" },
    ),
    disconnectAccount: passed<() => unknown>("POST /twilio-numbers/disconnect", {
      channel: "twilio:account:disconnect",
    }),
  }),
  numbers: group("twilio:numbers", {
    /** In the user's order. */
    list: request<() => TwilioNumber[]>(),
    add: request<(phoneNumber: string, label: string | null) => TwilioNumber>(),
    updateLabel: request<(id: string, label: string | null) => TwilioNumber | null>(),
    setDefault: request<(id: string) => TwilioNumber>(),
    remove: passed<(id: string) => { ok: true }>("POST /twilio-numbers/:id/release"),
    reorder: request<(ids: string[]) => { ok: true }>(),
    /** Null brings back the default greeting. */
    updateGreetingText: passed<(id: string, text: string | null) => unknown>(
      "PATCH /twilio-numbers/:id {voicemail_greeting_text}",
    ),
    uploadGreetingAudio: passed<(id: string, audioBase64: string, mimeType: string) => unknown>(
      "POST /twilio-numbers/:id/voicemail-greeting-audio {audio_b64, mime_type}",
    ),
    clearGreetingAudio: passed<(id: string) => unknown>(
      "DELETE /twilio-numbers/:id/voicemail-greeting-audio",
    ),
    /** Calls that phone, so that the user can speak the greeting. */
    recordGreeting: passed<(id: string, phone: string) => unknown>(
      "POST /voicemail-greeting/:id/record {phone}",
    ),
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
  balance: passed<() => CreditBalance>("GET /billing/balance"),
});

export const numbers = group("numbers", {
  search: passed<(search: NumberSearch) => NumberOffers>("GET /numbers/available"),
  purchase: passed<(phoneNumber: string, country?: string) => BoughtNumber>(
    "POST /numbers/purchase {phone_number, country}",
    { fill: (number, country) => [number, country ?? "US"] },
  ),
  release: passed<(id: string, releaseIncluded?: boolean) => ReleasedNumber>(
    "POST /twilio-numbers/:id/release {release_included}",
    { fill: (id, included) => [id, included ?? false] },
  ),
  change: passed<(id: string, phoneNumber: string, country?: string) => ChangedNumber>(
    "POST /twilio-numbers/:id/change {phone_number, country}",
    { fill: (id, number, country) => [id, number, country ?? "US"] },
  ),
  promote: passed<(id: string) => PromotedNumber>("POST /twilio-numbers/:id/promote"),
});
