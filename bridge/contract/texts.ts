/** Text messages and their templates. */
import type {
  BulkSmsResult,
  CancelledTexts,
  MessageTemplate,
  NewPicture,
  OptOutsAddedReply,
  OptOutsReply,
  SmsMessage,
  TextStatus,
} from "../../domain/api/texts.ts";
import type { Change } from "../../domain/changes.ts";
import { group, orNull, passed, request } from "../operation.ts";
import type { IpcResult } from "../result.ts";

export type { BulkSmsResult, SmsMessage, SmsOptOut } from "../../domain/api/texts.ts";

/** One conversation, as the list of them shows it. Flags are 0 and 1. */
export interface SmsThread {
  thread_key: string;
  contact_id: string | null;
  /** Of the contact; null when there is none or it is deleted. */
  first_name: string | null;
  last_name: string | null;
  avatar_color: string | null;
  phone: string | null;
  last_body: string;
  last_direction: "inbound" | "outbound";
  last_sent_at: string;
  /** When a text last came in or was written, whatever its date: some are fetched long after they were sent. */
  last_arrival: string;
  unread_count: number;
  has_inbound: 0 | 1;
  /** All of it came from campaigns and bulk sends, and nobody has answered. */
  is_mass: 0 | 1;
}

export interface SentText
  extends Pick<
    SmsMessage,
    | "id"
    | "direction"
    | "contact_id"
    | "thread_key"
    | "from_number"
    | "to_number"
    | "body"
    | "twilio_sid"
    | "segments"
    | "sent_at"
    | "scheduled_send_at"
    | "media_json"
  > {
  status: TextStatus | null;
  scheduled: boolean;
}

/** With an `error_message` it wasn't sent at its time, and waits for the user. */
export type ScheduledSms = Pick<
  SmsMessage,
  "id" | "thread_key" | "to_number" | "body" | "scheduled_send_at" | "created_at" | "error_message"
>;

export type SmsTemplate = Pick<
  MessageTemplate,
  "id" | "name" | "body" | "created_at" | "updated_at"
>;

export const sms = {
  ...group("sms", {
    /** Newest first; without a filter at most 200. */
    list: request<
      (
        filter?: string | { threadKey: string; limit?: number } | { contactId: string },
      ) => SmsMessage[]
    >(),
    threads: request<() => SmsThread[]>(),
    unreadCount: request<() => number>(),
    /** Up to the `last_arrival` that the user knows of, or all. */
    markRead: request<(threadKey: string, knownUntil?: string) => void>(),
    /**
     * Rejects with SEND_REFUSED, CONTACT_OPTED_OUT, INSUFFICIENT_CREDIT or INTERNATIONAL_NOT_SUPPORTED when nobody took
     * the text, and with MAYBE_SENT when nobody knows.
     */
    send: request<
      (
        to: string,
        body: string,
        contactId?: string | null,
        fromNumberId?: string | null,
        scheduledSendAt?: string | null,
        mediaIds?: string[] | null,
      ) => SentText
    >({ fill: (to, body, ...rest) => [to, body, ...orNull(rest, 4)] }),
    uploadMedia:
      request<
        (picture: NewPicture) => IpcResult<{ media_id: string; content_type: string; size: number }>
      >(),
    bulk: request<
      (
        contactIds: string[],
        body: string,
        fromNumberId?: string | null,
        scheduledSendAt?: string | null,
      ) => BulkSmsResult
    >({ fill: (ids, body, ...rest) => [ids, body, ...orNull(rest, 2)] }),
    listScheduled: request<() => ScheduledSms[]>(),
    /** With `wholeSend` also all others of the same bulk send. */
    cancelScheduled: request<(messageId: string, wholeSend?: boolean) => CancelledTexts>(),
    /** Of what wasn't sent at its time; with `wholeSend` also all others of the same bulk send. */
    sendNow: passed<(messageId: string, wholeSend?: boolean) => void>(
      "POST /sms-messages/:id/send {whole_send}",
    ),
    deleteThread: request<(threadKey: string, seen?: string) => unknown>(),
    /** Never rejects. */
    pollInbound: request<() => void>(),
    /** A picture or file of a text as a `data:` URL. */
    media: request<(messageId: string, index: number) => string>(),
  }),
  templates: group("sms-templates", {
    /** Oldest first. */
    list: request<() => SmsTemplate[]>(),
    create: request<(fields: { name: string; body: string }) => SmsTemplate>(),
    update:
      request<(id: string, fields: Change<{ name?: string; body?: string }>) => SmsTemplate>(),
    delete: passed<(id: string) => void>("DELETE /templates/:id"),
  }),
};

export const smsOptOuts = group("smsOptOuts", {
  list: passed<() => OptOutsReply>("GET /sms-optouts"),
  add: passed<(phones: string[], source?: string) => OptOutsAddedReply>(
    "POST /sms-optouts {phones, source}",
  ),
  remove: passed<(phone: string) => unknown>("DELETE /sms-optouts/:phone"),
});
