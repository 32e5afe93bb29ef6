/** What the desktop and the account service tell each other about calls, voicemail and voicemail drops. */

/**
 * How a call ended. One that came in and that nobody took is "missed", or "voicemail" where the caller left a message.
 * Of outgoing ones, "no-answer", "busy", "failed" and "canceled" (the user gave up) are the provider's words.
 */
export type CallStatus =
  "completed" | "missed" | "voicemail" | "rejected" | "no-answer" | "busy" | "failed" | "canceled";

/** Who spoke with the other party. */
export type AnsweredBy = "user" | "mobile" | "receptionist";

/** A call that is over. */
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
  /** Set when there is a recording to play: of the call, or what the caller left. */
  recording_url: string | null;
  voicemail_read_at: string | null;
  /** Null where nothing is written down, such as without an ElevenLabs account. */
  transcription_status: "pending" | "completed" | "unavailable" | "failed" | null;
  transcription_text: string | null;
  answered_by: AnsweredBy | null;
  /** The provider's id of the other party's side of the call. */
  call_sid: string | null;
  created_at: string;
  updated_at: string;
}

export interface CallsQuery {
  /** 1 to 200; 50 without it. */
  limit?: number;
  offset?: number;
  contactId?: string;
  voicemail?: boolean;
  /** Only those that came in and that nobody took. */
  missed?: boolean;
  /** Words of a name, a number or a transcript. */
  search?: string;
  /** From this time on, and before that one. */
  from?: string;
  to?: string;
}

/** The newest first. `total` counts all that match, also beyond the page; the others look away from `missed` and `voicemail`. */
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

/** Both in E.164. */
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

/** What became of a party that was connected elsewhere. */
export type TransferState = "ringing" | "answered" | "unanswered";

export type RoutedNumber = { ok: true } | { ok: false; message: string };

/** What became of the number's routing when calls were switched on; empty when they were switched off. */
export interface VoiceSwitched {
  webhookResult?: RoutedNumber;
  webhookError?: string;
}

/** What the user decided for all calls. */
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
  /** Null while the default one goes out. */
  message: string | null;
  default_message: string;
  max_length: number;
}

/** A message that the user leaves on somebody's voicemail. */
export interface VoicemailDrop {
  id: string;
  name: string;
  has_audio: boolean;
  duration_ms: number | null;
  source: "phone" | "upload" | "ilvy_tts" | null;
  /** What the AI voice said. */
  script_text: string | null;
  /** Another one with each recording; a player needs no sign-in for it. */
  audio_url: string | null;
  created_at: string;
  updated_at: string;
}

export interface DropRequest {
  drop_id: string;
  to: string;
  /** One of the user's numbers; the one for calls without it. */
  from?: string;
}
