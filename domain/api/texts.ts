/** Texts, their templates and the opt-out list. */

import type { ProblemCode } from "../problems.ts";

/** The status of an outgoing text. An incoming one has null until the user reads it, then "read". */
export type TextStatus =
  /** Is planned for a later time. */
  | "scheduled"
  /** Waits until earlier texts are sent, here or at the provider. */
  | "queued"
  | "sending"
  | "sent"
  | "delivered"
  | "undelivered"
  | "failed"
  /** Was cancelled before it was sent, for example because the recipient had opted out. */
  | "canceled"
  /** Was never sent, because the account has no phone number. */
  | "local"
  | "read";

/**
 * The `error_message` of a failed text that the provider may have accepted. The program checks its `problem_code`, but
 * older desktops compare this sentence before they offer to send a text again, so don't change its words.
 */
export const MAYBE_SENT = "This text may not have been sent.";

/**
 * The `error_message` of a planned text whose time has passed while nothing could be sent. It is sent only if the user
 * asks for it.
 */
export const TOO_LATE =
  "Halvery wasn't running at its time, or couldn't send. Send it now if it is still wanted.";

export interface SmsMessage {
  id: string;
  user_id: string;
  /** "c:" and the contact's id, or "p:" and a number that no contact has. */
  thread_key: string;
  contact_id: string | null;
  direction: "inbound" | "outbound";
  body: string;
  from_number: string | null;
  to_number: string | null;
  /** Null until the provider has accepted the text. */
  twilio_sid: string | null;
  status: TextStatus | null;
  error_code: string | null;
  error_message: string | null;
  /** Set on a failed text that may have arrived anyway. */
  problem_code?: Extract<ProblemCode, "MAYBE_SENT"> | null;
  segments: number;
  /** When the text was written, until it is sent. */
  sent_at: string;
  scheduled_send_at: string | null;
  /** JSON text of a list of `{content_type}`, in the order of the pictures. */
  media_json: string | null;
  created_at: string;
  updated_at: string;
}

export interface SentTextReply {
  message: SmsMessage;
  media: TextMedium[];
  /** False if the text wasn't accepted. `message.error_message` says why. */
  sent: boolean;
  scheduled: boolean;
  warning?: string;
}

export interface TextMedium {
  index: number;
  content_type: string;
}

export interface BulkSmsResult {
  queued: number;
  skipped: { contact_id: string; reason: string }[];
  /** How many of the queued texts wait until 8 am at the recipient. */
  waiting_for_morning: number;
}

export interface TextsReply {
  messages: SmsMessage[];
}

export interface NewPicture {
  data_b64: string;
  mime: string;
  original_filename?: string;
}

export interface PictureReply {
  media_id: string;
  content_type: string;
  size: number;
}

/** How many texts of a bulk send were sent already and couldn't be cancelled. */
export interface CancelledTexts {
  gone: number;
}

export interface PollReply {
  inserted: number;
}

export interface SmsOptOut {
  phone_number: string;
  contact_id: string | null;
  contact_name: string | null;
  opted_out_at: string;
  /** "stop_keyword" if the person replied STOP. */
  source: string;
}

export interface OptOutsReply {
  optouts: SmsOptOut[];
}

export interface OptOutsAddedReply {
  /** Entries that aren't valid phone numbers. */
  invalid: string[];
  message: string;
}

export const TEMPLATE_TYPES = ["sms", "email"] as const;
type TemplateType = (typeof TEMPLATE_TYPES)[number];

/** A stored text or email for later use. Only emails have a subject. */
export interface MessageTemplate {
  id: string;
  type: TemplateType;
  name: string;
  subject: string | null;
  body: string;
  created_at: string;
  updated_at: string;
}

export interface TemplatesReply {
  templates: MessageTemplate[];
}

export interface TemplateReply {
  template: MessageTemplate;
}
