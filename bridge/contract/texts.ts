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
import { forward, group, orNull, request } from "../operation.ts";
import type { IpcResult } from "../result.ts";

export type { BulkSmsResult, SmsMessage, SmsOptOut } from "../../domain/api/texts.ts";

/** Flags are 0 and 1. */
export interface SmsThread {
  thread_key: string;
  contact_id: string | null;
  /** Null without a contact, or if it was deleted. */
  first_name: string | null;
  last_name: string | null;
  avatar_color: string | null;
  phone: string | null;
  last_body: string;
  last_direction: "inbound" | "outbound";
  last_sent_at: string;
  /** When a text was last stored. Some are fetched long after they were sent. */
  last_arrival: string;
  unread_count: number;
  has_inbound: 0 | 1;
  /** 1 if it has only texts of bulk sends and campaigns, and no reply. */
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

/** With an `error_message`, it wasn't sent in time and waits for the user. */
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
    /** Newest first, without a filter at most 200. */
    list: request<
      (
        filter?: string | { threadKey: string; limit?: number } | { contactId: string },
      ) => SmsMessage[]
    >(),
    threads: request<() => SmsThread[]>(),
    unreadCount: request<() => number>(),
    /** `knownUntil` is the `last_arrival` on the screen. */
    markRead: request<(threadKey: string, knownUntil?: string) => void>(),
    /**
     * Rejects with SEND_REFUSED, CONTACT_OPTED_OUT, INSUFFICIENT_CREDIT or INTERNATIONAL_NOT_SUPPORTED if the text
     * wasn't sent, and with MAYBE_SENT if it is unknown whether it was.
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
    /** `wholeSend` includes all texts of the same bulk send. */
    cancelScheduled: request<(messageId: string, wholeSend?: boolean) => CancelledTexts>(),
    /** Sends texts that weren't sent in time. */
    sendNow: forward<(messageId: string, wholeSend?: boolean) => void>(
      "POST /sms-messages/:id/send {whole_send}",
    ),
    deleteThread: request<(threadKey: string, seen?: string) => unknown>(),
    /** Fetches new texts. Never rejects. */
    pollInbound: request<() => void>(),
    /** Returns a `data:` URL. */
    media: request<(messageId: string, index: number) => string>(),
  }),
  templates: group("sms-templates", {
    /** Oldest first. */
    list: request<() => SmsTemplate[]>(),
    create: request<(fields: { name: string; body: string }) => SmsTemplate>(),
    update:
      request<(id: string, fields: Change<{ name?: string; body?: string }>) => SmsTemplate>(),
    delete: forward<(id: string) => void>("DELETE /templates/:id"),
  }),
};

export const smsOptOuts = group("smsOptOuts", {
  list: forward<() => OptOutsReply>("GET /sms-optouts"),
  add: forward<(phones: string[], source?: string) => OptOutsAddedReply>(
    "POST /sms-optouts {phones, source}",
  ),
  remove: forward<(phone: string) => unknown>("DELETE /sms-optouts/:phone"),
});
