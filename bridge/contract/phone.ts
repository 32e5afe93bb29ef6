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
import { forward, group, request } from "../operation.ts";
import type { IpcResult } from "../result.ts";

/** The Twilio account whose token is stored only on this computer. */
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
    balance: forward<(fresh?: boolean) => TwilioBalance>("GET /twilio-balance?fresh", {
      fill: (fresh) => [fresh === true],
    }),
    accountInfo: forward<() => TwilioAccountInfo>("GET /twilio-numbers/account-info"),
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
    connectAccount: forward<
      (accountSid: string, authToken: string, selectedSids: string[]) => ConnectedAccount
    >("POST /twilio-numbers/connect {account_sid, auth_token, selected_sids}", {
      channel: "twilio:account:connect",
    }),
    previewImport: forward<(accountSid: string, authToken: string) => ImportPreview>(
      "POST /twilio-numbers/preview-import {account_sid, auth_token}",
      { channel: "twilio:account:previewImport" },
    ),
    disconnectAccount: forward<() => DisconnectedAccount>("POST /twilio-numbers/disconnect", {
      channel: "twilio:account:disconnect",
    }),
  }),
  numbers: group("twilio:numbers", {
    /** In the user's order. */
    list: request<() => TwilioNumber[]>(),
    add: request<(phoneNumber: string, label: string | null) => TwilioNumber>(),
    updateLabel: forward<(id: string, change: Change<{ label: string | null }>) => TwilioNumber>(
      "PATCH /twilio-numbers/:id",
      "number",
    ),
    setDefault: request<(id: string) => TwilioNumber>(),
    remove: forward<(id: string) => { ok: true }>("POST /twilio-numbers/:id/release"),
    reorder: request<(ids: string[]) => { ok: true }>(),
    /** Null brings back the default greeting. */
    updateGreetingText: forward<
      (id: string, change: Change<{ voicemail_greeting_text: string | null }>) => unknown
    >("PATCH /twilio-numbers/:id"),
    /** Needs an MP3 or WAV, because Twilio plays nothing else. */
    uploadGreetingAudio: forward<(id: string, audioBase64: string, mimeType: string) => unknown>(
      "POST /twilio-numbers/:id/voicemail-greeting-audio {audio_b64, mime_type}",
    ),
    clearGreetingAudio: forward<(id: string) => unknown>(
      "DELETE /twilio-numbers/:id/voicemail-greeting-audio",
    ),
    /** Calls this phone to record the greeting. */
    recordGreeting: forward<(id: string, phone: string) => unknown>(
      "POST /voicemail-greeting/:id/record {phone}",
    ),
  }),
};

export const voice = group("voice", {
  /** The voice client needs this token. It is valid for an hour. */
  getToken: forward<() => VoiceToken>("POST /voice/token"),
  /**
   * Call it before each call. Returns `To` and `from` for the voice client, or refuses. To go back to a caller on hold,
   * `To` is `hold:` and the id of the hold.
   */
  prepareCall: forward<
    (to: string, from?: string | null, contactId?: string | null) => PreparedCall
  >("POST /voice/prepare {to, from, contact_id}", {
    fill: (to, from, contactId) => [to, from ?? null, contactId ?? null],
  }),
  ilvyOutbound: forward<(contactId: string, playbook?: string) => { call_sid: string }>(
    "POST /voice/outbound {contact_id, playbook}",
  ),
  /** Ends the user's side, and lets the other party wait. A call to `hold:` and the id connects both again. */
  hold: forward<(callSid: string) => IpcResult<Hold>>("POST /voice/calls/hold {call_sid}", {
    fallback: "Could not put the call on hold.",
  }),
  holdStatus: forward<(holdId: string) => IpcResult<{ waiting: boolean }>>(
    "GET /voice/calls/hold/:id",
    { fallback: "Could not check the hold." },
  ),
  /** Includes those of other windows. */
  held: forward<() => HeldParty[]>("GET /voice/calls/hold", "held"),
  transfer: forward<(callSid: string, to: string) => IpcResult<{ transfer_id: string }>>(
    "POST /voice/calls/transfer {call_sid, to}",
    { fallback: "Could not transfer the call." },
  ),
  transferState: forward<(transferId: string) => TransferState>(
    "GET /voice/calls/transfer/:id",
    "state",
  ),
  /** Fetches new calls from the provider. */
  refreshCalls: forward<() => { changed: number }>("POST /calls/refresh"),
  recentCalls: forward<(limit?: number) => CallRecord[]>("GET /calls?limit", "calls", {
    fill: (limit) => [limit ?? 10],
  }),
  callsPage: forward<(query?: CallsQuery) => CallsPage>("GET /calls"),
  callsForContact: forward<(contactId: string, limit?: number) => CallRecord[]>(
    "GET /calls?contactId&limit",
    "calls",
    { fill: (id, limit) => [id, limit ?? 200] },
  ),
  getCall: forward<(id: string) => CallRecord | null>("GET /calls/:id", "call"),
  getMobileFallback: forward<() => string | null>("GET /call-settings", "mobile_fallback_number"),
  setMobileFallback:
    forward<(change: Change<{ mobile_fallback_number: string | null }>) => unknown>(
      "PATCH /call-settings",
    ),
  getCallForwardingEnabled: forward<() => boolean>("GET /call-settings", "call_forwarding_enabled"),
  setCallForwardingEnabled: forward<(on: boolean) => unknown>(
    "PATCH /call-settings {call_forwarding_enabled}",
  ),
  setVoiceEnabled: forward<(numberId: string, on: boolean) => VoiceSwitched>(
    "POST /voice/numbers/:id {enabled}",
  ),
  /** Clears the default if the number takes no calls. */
  setVoiceDefault: forward<(numberId: string) => unknown>("POST /voice/numbers/:id/default"),
  setIlvyAnswersInbound: forward<(numberId: string, on: boolean) => NumberReply>(
    "PATCH /twilio-numbers/:id {ilvy_answers_inbound}",
  ),
  setIlvyDefaultVoicemailDrop: forward<(dropId: string | null) => unknown>(
    "PATCH /call-settings {ilvy_default_voicemail_drop_id}",
  ),
  getIlvyDefaultVoicemailDrop: forward<() => string | null>(
    "GET /call-settings",
    "ilvy_default_voicemail_drop_id",
  ),
  /** Sets the address at Twilio to which calls go. */
  configureWebhooks: forward<(numberId: string) => RoutedNumber>(
    "POST /voice/configure-number {twilio_number_id}",
  ),
});

export const voicemail = group("voicemail", {
  list: forward<(limit?: number) => CallRecord[]>("GET /calls?voicemail&limit", "calls", {
    fill: (limit) => [true, limit ?? 100],
  }),
  markRead: forward<(id: string) => unknown>("POST /calls/:id/mark-read"),
  /** Deletes any call, not only voicemails. */
  delete: forward<(id: string) => unknown>("DELETE /calls/:id"),
  /** Returns the MP3 of any call, not only of voicemails. */
  recording: request<(id: string) => Uint8Array<ArrayBuffer>>(),
  getTranscriptionEnabled: forward<() => boolean>(
    "GET /call-settings",
    "voicemail_transcription_enabled",
  ),
  setTranscriptionEnabled: forward<(on: boolean) => unknown>(
    "PATCH /call-settings {voicemail_transcription_enabled}",
  ),
  getCallRecordingEnabled: forward<() => boolean>("GET /call-settings", "call_recording_enabled", {
    channel: "calls:getRecordingEnabled",
  }),
  setCallRecordingEnabled: forward<(on: boolean) => unknown>(
    "PATCH /call-settings {call_recording_enabled}",
    { channel: "calls:setRecordingEnabled" },
  ),
  getCallTranscriptionEnabled: forward<() => boolean>(
    "GET /call-settings",
    "call_transcription_enabled",
    { channel: "calls:getTranscriptionEnabled" },
  ),
  setCallTranscriptionEnabled: forward<(on: boolean) => unknown>(
    "PATCH /call-settings {call_transcription_enabled}",
    { channel: "calls:setTranscriptionEnabled" },
  ),
});

type Drop = { drop: VoicemailDrop };

export const voicemailDrops = group("vmDrops", {
  list: request<() => IpcResult<{ drops: VoicemailDrop[] }>>(),
  create: request<(name: string) => IpcResult<Drop>>(),
  rename: request<(id: string, name: string, before: string) => IpcResult<Drop>>(),
  delete: forward<(id: string) => IpcResult>("DELETE /voicemail-drops/:id", {
    fallback: "delete failed",
  }),
  /** Calls this phone to record the message. */
  startRecord: forward<(id: string, phone: string) => IpcResult<{ call_sid: string }>>(
    "POST /voicemail-drops/:id/record {phone}",
    { fallback: "start record failed" },
  ),
  /** Needs an MP3 or WAV, as `uploadGreetingAudio` does. */
  upload:
    request<(id: string, audio: { audio_b64: string; audio_mime: string }) => IpcResult<Drop>>(),
  generateIlvy: request<(id: string, text: string) => IpcResult<Drop & { cost_cents: number }>>(),
  drop: forward<
    (
      request: DropRequest,
    ) => IpcResult<{ call_sid: string; to: string; from: string; drop_id: string }>
  >("POST /voicemail-drops/drop", { fallback: "drop failed" }),
  /** Plays it in the present call. The user can hang up meanwhile. */
  dropInflight: forward<
    (request: {
      drop_id: string;
      parent_call_sid: string;
    }) => IpcResult<{ child_sid: string; drop_id: string }>
  >("POST /voicemail-drops/drop-inflight", { fallback: "Drop failed." }),
});

export const billing = group("billing", {
  balance: forward<() => CreditBalance>("GET /billing/balance"),
});

export const numbers = group("numbers", {
  search: forward<(search: NumberSearch) => NumberOffers>("GET /numbers/available"),
  purchase: forward<(phoneNumber: string, country?: string) => BoughtNumber>(
    "POST /numbers/purchase {phone_number, country}",
    { fill: (number, country) => [number, country ?? "US"] },
  ),
  release: forward<(id: string, releaseIncluded?: boolean) => ReleasedNumber>(
    "POST /twilio-numbers/:id/release {release_included}",
    { fill: (id, included) => [id, included ?? false] },
  ),
  change: forward<(id: string, phoneNumber: string, country?: string) => ChangedNumber>(
    "POST /twilio-numbers/:id/change {phone_number, country}",
    { fill: (id, number, country) => [id, number, country ?? "US"] },
  ),
  promote: forward<(id: string) => PromotedNumber>("POST /twilio-numbers/:id/promote"),
});
