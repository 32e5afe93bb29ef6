/**
 * How a call ended. An incoming call that nobody answered is "missed", or "voicemail" if the caller left a message. For
 * outgoing calls, "no-answer", "busy", "failed" and "canceled" (the user hung up first) are the words of the provider.
 */
export type CallStatus =
  "completed" | "missed" | "voicemail" | "rejected" | "no-answer" | "busy" | "failed" | "canceled";

export type AnsweredBy = "user" | "mobile" | "receptionist";

export interface CallRecord {
  id: string;
  user_id: string;
  contact_id: string | null;
  /** Empty without a contact. */
  contact_name: string;
  direction: "inbound" | "outbound";
  status: CallStatus;
  /** In E.164; null where the caller hides it. */
  from_number: string | null;
  to_number: string | null;
  started_at: string;
  duration_seconds: number;
  /** Set if the call or the voicemail has a recording. */
  recording_url: string | null;
  voicemail_read_at: string | null;
  /** Null if there is no transcription, for example because no ElevenLabs account is connected. */
  transcription_status: "pending" | "completed" | "unavailable" | "failed" | null;
  transcription_text: string | null;
  answered_by: AnsweredBy | null;
  /** The provider's id for the other person's part of the call. */
  call_sid: string | null;
  created_at: string;
  updated_at: string;
}

export interface CallsQuery {
  /** 1 to 200. The default is 50. */
  limit?: number;
  offset?: number;
  contactId?: string;
  voicemail?: boolean;
  /** Finds only incoming calls that nobody answered. */
  missed?: boolean;
  search?: string;
  /** Finds calls from this time on, and before `to`. */
  from?: string;
  to?: string;
}

/**
 * Newest first. `total` counts all calls that match, not only this page. The other totals ignore the filters `missed`
 * and `voicemail`.
 */
export interface CallsPage {
  calls: CallRecord[];
  total: number;
  missed_total: number;
  voicemail_total: number;
  unread_voicemail_total: number;
  has_more: boolean;
}

export interface VoiceToken {
  token: string;
  identity: string;
}

/** Both numbers are in E.164. */
export interface PreparedCall {
  to: string;
  from: string;
}

export interface Hold {
  hold_id: string;
  max_hold_seconds: number;
}

export interface HeldParty extends Hold {
  phone_number: string;
  since: string;
}

/** Tells whether the number to which the user transfers a call has answered. */
export type TransferState = "ringing" | "answered" | "unanswered";

export type RoutedNumber = { ok: true } | { ok: false; message: string };

/** The result of routing the number's calls to Halvery. Empty when calls were turned off. */
export interface VoiceSwitched {
  webhookResult?: RoutedNumber;
  webhookError?: string;
}

export interface CallSettings {
  /** In E.164. */
  mobile_fallback_number: string | null;
  call_forwarding_enabled: boolean;
  voicemail_transcription_enabled: boolean;
  call_recording_enabled: boolean;
  call_transcription_enabled: boolean;
  ilvy_default_voicemail_drop_id: string | null;
}

export interface MissedCallText {
  enabled: boolean;
  /** Null means the default message. */
  message: string | null;
  default_message: string;
  max_length: number;
}

/** A recorded message that the user can leave on somebody's voicemail. */
export interface VoicemailDrop {
  id: string;
  name: string;
  has_audio: boolean;
  duration_ms: number | null;
  source: "phone" | "upload" | "ilvy_tts" | null;
  script_text: string | null;
  /** Changes with each recording. A player needs no sign-in for it. */
  audio_url: string | null;
  created_at: string;
  updated_at: string;
}

export interface DropRequest {
  drop_id: string;
  to: string;
  /** One of the user's numbers. The default is the number for calls. */
  from?: string;
}
