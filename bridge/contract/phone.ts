/** Calls, voicemail and phone numbers. */
import type {
  CallRecord,
  CallsPage,
  CallsQuery,
  DropRequest,
  HeldParty,
  Hold,
  PreparedCall,
  RoutedNumber,
  TransferState,
  VoicemailDrop,
  VoiceSwitched,
  VoiceToken,
} from "../../domain/api/phone/calls.ts";
import type {
  BoughtNumber,
  ChangedNumber,
  ConnectedAccount,
  CreditBalance,
  DisconnectedAccount,
  ImportPreview,
  NumberOffers,
  NumberReply,
  NumberSearch,
  PromotedNumber,
  ReleasedNumber,
  TwilioAccountInfo,
  TwilioBalance,
  TwilioNumber,
} from "../../domain/api/phone.ts";
import type { Change } from "../../domain/changes.ts";
import { group, passed, request } from "../operation.ts";
import type { IpcResult } from "../result.ts";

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
    disconnectAccount: passed<() => DisconnectedAccount>("POST /twilio-numbers/disconnect", {
      channel: "twilio:account:disconnect",
    }),
  }),
  numbers: group("twilio:numbers", {
    /** In the user's order. */
    list: request<() => TwilioNumber[]>(),
    add: request<(phoneNumber: string, label: string | null) => TwilioNumber>(),
    updateLabel: passed<(id: string, change: Change<{ label: string | null }>) => TwilioNumber>(
      "PATCH /twilio-numbers/:id",
      "number",
    ),
    setDefault: request<(id: string) => TwilioNumber>(),
    remove: passed<(id: string) => { ok: true }>("POST /twilio-numbers/:id/release"),
    reorder: request<(ids: string[]) => { ok: true }>(),
    /** Null brings back the default greeting. */
    updateGreetingText: passed<
      (id: string, change: Change<{ voicemail_greeting_text: string | null }>) => unknown
    >("PATCH /twilio-numbers/:id"),
    /** An MP3 or WAV: Twilio plays nothing else, so other sounds are turned into a WAV first. */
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
  /** For the voice client, for an hour. Refused, in words that say what to connect, where nobody can be called. */
  getToken: passed<() => VoiceToken>("POST /voice/token"),
  /**
   * To be asked before each call: answers the numbers to connect with, or refuses in words, such as for what is no number
   * or one's own. The voice client gets them as `To` and `from`; back to a held caller, `To` is `hold:` and the hold's id.
   */
  prepareCall: passed<
    (to: string, from?: string | null, contactId?: string | null) => PreparedCall
  >("POST /voice/prepare {to, from, contact_id}", {
    fill: (to, from, contactId) => [to, from ?? null, contactId ?? null],
  }),
  /** The receptionist calls a contact. */
  ilvyOutbound: passed<(contactId: string, playbook?: string) => { call_sid: string }>(
    "POST /voice/outbound {contact_id, playbook}",
  ),
  /** The other party waits, and the app's side ends; a call to `hold:` and the id brings them back. */
  hold: passed<(callSid: string) => IpcResult<Hold>>("POST /voice/calls/hold {call_sid}", {
    fallback: "Could not put the call on hold.",
  }),
  holdStatus: passed<(holdId: string) => IpcResult<{ waiting: boolean }>>(
    "GET /voice/calls/hold/:id",
    { fallback: "Could not check the hold." },
  ),
  /** Those who wait, whichever window put them on hold. */
  held: passed<() => HeldParty[]>("GET /voice/calls/hold", "held"),
  transfer: passed<(callSid: string, to: string) => IpcResult<{ transfer_id: string }>>(
    "POST /voice/calls/transfer {call_sid, to}",
    { fallback: "Could not transfer the call." },
  ),
  transferState: passed<(transferId: string) => TransferState>(
    "GET /voice/calls/transfer/:id",
    "state",
  ),
  /** Asks the provider for what has happened since, such as right after a call. Answers how many calls are new or changed. */
  refreshCalls: passed<() => { changed: number }>("POST /calls/refresh"),
  recentCalls: passed<(limit?: number) => CallRecord[]>("GET /calls?limit", "calls", {
    fill: (limit) => [limit ?? 10],
  }),
  callsPage: passed<(query?: CallsQuery) => CallsPage>("GET /calls"),
  callsForContact: passed<(contactId: string, limit?: number) => CallRecord[]>(
    "GET /calls?contactId&limit",
    "calls",
    { fill: (id, limit) => [id, limit ?? 200] },
  ),
  getCall: passed<(id: string) => CallRecord | null>("GET /calls/:id", "call"),
  getMobileFallback: passed<() => string | null>("GET /call-settings", "mobile_fallback_number"),
  setMobileFallback:
    passed<(change: Change<{ mobile_fallback_number: string | null }>) => unknown>(
      "PATCH /call-settings",
    ),
  getCallForwardingEnabled: passed<() => boolean>("GET /call-settings", "call_forwarding_enabled"),
  setCallForwardingEnabled: passed<(on: boolean) => unknown>(
    "PATCH /call-settings {call_forwarding_enabled}",
  ),
  setVoiceEnabled: passed<(numberId: string, on: boolean) => VoiceSwitched>(
    "POST /voice/numbers/:id {enabled}",
  ),
  /** Clears the default when the number takes no calls. */
  setVoiceDefault: passed<(numberId: string) => unknown>("POST /voice/numbers/:id/default"),
  setIlvyAnswersInbound: passed<(numberId: string, on: boolean) => NumberReply>(
    "PATCH /twilio-numbers/:id {ilvy_answers_inbound}",
  ),
  setIlvyDefaultVoicemailDrop: passed<(dropId: string | null) => unknown>(
    "PATCH /call-settings {ilvy_default_voicemail_drop_id}",
  ),
  getIlvyDefaultVoicemailDrop: passed<() => string | null>(
    "GET /call-settings",
    "ilvy_default_voicemail_drop_id",
  ),
  /** Points the number's calls here again. */
  configureWebhooks: passed<(numberId: string) => RoutedNumber>(
    "POST /voice/configure-number {twilio_number_id}",
  ),
});

export const voicemail = group("voicemail", {
  list: passed<(limit?: number) => CallRecord[]>("GET /calls?voicemail&limit", "calls", {
    fill: (limit) => [true, limit ?? 100],
  }),
  markRead: passed<(id: string) => unknown>("POST /calls/:id/mark-read"),
  /** Any call, with its recording. */
  delete: passed<(id: string) => unknown>("DELETE /calls/:id"),
  /** Of any call that has one, as an MP3. */
  recording: request<(id: string) => Uint8Array<ArrayBuffer>>(),
  getTranscriptionEnabled: passed<() => boolean>(
    "GET /call-settings",
    "voicemail_transcription_enabled",
  ),
  setTranscriptionEnabled: passed<(on: boolean) => unknown>(
    "PATCH /call-settings {voicemail_transcription_enabled}",
  ),
  getCallRecordingEnabled: passed<() => boolean>("GET /call-settings", "call_recording_enabled", {
    channel: "calls:getRecordingEnabled",
  }),
  setCallRecordingEnabled: passed<(on: boolean) => unknown>(
    "PATCH /call-settings {call_recording_enabled}",
    { channel: "calls:setRecordingEnabled" },
  ),
  getCallTranscriptionEnabled: passed<() => boolean>(
    "GET /call-settings",
    "call_transcription_enabled",
    { channel: "calls:getTranscriptionEnabled" },
  ),
  setCallTranscriptionEnabled: passed<(on: boolean) => unknown>(
    "PATCH /call-settings {call_transcription_enabled}",
    { channel: "calls:setTranscriptionEnabled" },
  ),
});

type Drop = { drop: VoicemailDrop };

export const voicemailDrops = group("vmDrops", {
  list: request<() => IpcResult<{ drops: VoicemailDrop[] }>>(),
  create: request<(name: string) => IpcResult<Drop>>(),
  rename: request<(id: string, name: string, before: string) => IpcResult<Drop>>(),
  delete: passed<(id: string) => IpcResult>("DELETE /voicemail-drops/:id", {
    fallback: "delete failed",
  }),
  /** Calls that phone, so that the user can speak the message. */
  startRecord: passed<(id: string, phone: string) => IpcResult<{ call_sid: string }>>(
    "POST /voicemail-drops/:id/record {phone}",
    { fallback: "start record failed" },
  ),
  /** An MP3 or WAV, as for greetings. */
  upload:
    request<(id: string, audio: { audio_b64: string; audio_mime: string }) => IpcResult<Drop>>(),
  /** The AI voice speaks the text. */
  generateIlvy: request<(id: string, text: string) => IpcResult<Drop & { cost_cents: number }>>(),
  /** Calls somebody, and leaves the message. */
  drop: passed<
    (
      request: DropRequest,
    ) => IpcResult<{ call_sid: string; to: string; from: string; drop_id: string }>
  >("POST /voicemail-drops/drop", { fallback: "drop failed" }),
  /** Leaves it in the call that goes on, whose other party hears it to its end. */
  dropInflight: passed<
    (request: {
      drop_id: string;
      parent_call_sid: string;
    }) => IpcResult<{ child_sid: string; drop_id: string }>
  >("POST /voicemail-drops/drop-inflight", { fallback: "Drop failed." }),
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
