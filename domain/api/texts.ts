/** What the desktop and the account service tell each other about texts, their templates and who wants none. */

import type { ProblemCode } from "../problems.ts";

/** Of an outbound text; an inbound one has null until it is seen. */
export type TextStatus =
  /** Waits for its time. */
  | "scheduled"
  /** Waits for its turn, or for the provider's. */
  | "queued"
  | "sending"
  | "sent"
  | "delivered"
  | "undelivered"
  | "failed"
  /** Taken back before it went out, as when its recipient asked for no more texts. */
  | "canceled"
  /** Never handed to anyone, for want of a phone number. */
  | "local"
  | "read";

/**
 * The `error_message` of a failed text of which nobody knows whether the provider has taken it. The program decides by its
 * `problem_code`, but older desktops compare this sentence before they offer a text for sending again, so keep its words.
 */
export const MAYBE_SENT = "This text may not have been sent.";

/** The `error_message` of a scheduled text whose time has passed unused: it goes out only when the user says so. */
export const TOO_LATE =
  "Halvery wasn't running at its time, or couldn't send. Send it now if it is still wanted.";

export interface SmsMessage {
  id: string;
  user_id: string;
  /** "c:" and the contact's id, or "p:" and the number of somebody unknown. */
  thread_key: string;
  contact_id: string | null;
  direction: "inbound" | "outbound";
  body: string;
  from_number: string | null;
  to_number: string | null;
  /** Null until the provider has taken it. */
  twilio_sid: string | null;
  status: TextStatus | null;
  error_code: string | null;
  /** Why it didn't arrive, for the user. */
  error_message: string | null;
  /** Of a text that failed: it may have gone out all the same. */
  problem_code?: Extract<ProblemCode, "MAYBE_SENT"> | null;
  segments: number;
  /** Until it has gone out, when it was written. */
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
  /** False when nobody took it; `message.error_message` says why. */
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
  /** Of those queued, how many are held until 8 am where they go. */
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

/** How many of a bulk send had gone, and couldn't be taken back. */
export interface CancelledTexts {
  gone: number;
}

export interface PollReply {
  inserted: number;
}

/** A number that no text may go to. */
export interface SmsOptOut {
  phone_number: string;
  contact_id: string | null;
  contact_name: string | null;
  opted_out_at: string;
  /** "stop_keyword" when the person replied STOP. */
  source: string;
}

export interface OptOutsReply {
  optouts: SmsOptOut[];
}

export interface OptOutsAddedReply {
  /** What could not be read as a phone number. */
  invalid: string[];
  message: string;
}

export const TEMPLATE_TYPES = ["sms", "email"] as const;
type TemplateType = (typeof TEMPLATE_TYPES)[number];

/** A message kept for later use, by text or by e-mail; only the latter has a subject. */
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
