/** Texts: conversations, sending, pictures. */
import { randomUUID } from "node:crypto";
import { type SentText, sms } from "../../../bridge/contract/texts.ts";
import {
  type BulkSmsResult,
  MAYBE_SENT,
  type NewPicture,
  type PictureReply,
  type PollReply,
  type SentTextReply,
  type SmsMessage,
  type TextMedium,
  type TextsReply,
} from "../../../domain/api/texts.ts";
import { cloudDb } from "../../account/cloud-db.ts";
import { WorkerApiError, workerApi, workerApiDataUrl } from "../../account/worker-api.ts";
import { type Endpoint, serve } from "../endpoint.ts";
import { failureResult } from "../result.ts";
import { listThreads } from "./threads.ts";

const MAX_SMS_PICTURES = 3;
const SMS_MEDIA_ID_PATTERN = /^[0-9a-f-]{36}\.(jpg|png|gif)$/;
const PICTURE_TYPES = ["image/jpeg", "image/png", "image/gif"];
const MMS_UNAVAILABLE = {
  ok: false,
  code: "MMS_UNAVAILABLE",
  message: "Pictures in texts aren't available yet. Send the text without the picture for now.",
} as const;

/** As in the index that answers it. An account's file holds nobody else's texts. */
const UNREAD = "direction = 'inbound' AND status IS NOT 'read' AND deleted_at IS NULL";
const messagePath = (id: string) => `/sms-messages/${encodeURIComponent(id)}`;

export function registerSmsHandlers(endpoint: Endpoint): void {
  serve(endpoint, sms, {
    list: listTexts,
    threads: listThreads,
    async unreadCount() {
      const [row] = await cloudDb.raw<{ n: number }>(
        `SELECT count(*) AS n FROM sms_messages WHERE ${UNREAD}`,
      );
      return row?.n ?? 0;
    },
    async markRead(threadKey) {
      if (!threadKey) return;
      await cloudDb.raw(
        `UPDATE sms_messages SET status = 'read', updated_at = ? WHERE thread_key = ? AND ${UNREAD}`,
        [new Date().toISOString(), threadKey],
      );
    },
    send: sendSmsText,
    uploadMedia: uploadPicture,
    async bulk(contactIds, body, fromNumberId, scheduledSendAt) {
      if (!Array.isArray(contactIds) || contactIds.length === 0) {
        throw new Error("Pick at least one recipient.");
      }
      if (!body) throw new Error("Message body is required");
      const request = {
        request_id: randomUUID(),
        contact_ids: contactIds,
        body,
        ...(fromNumberId && { from_number_id: fromNumberId }),
        ...(scheduledSendAt && { scheduled_send_at: scheduledSendAt }),
      };
      const post = () =>
        workerApi<BulkSmsResult>("/sms-messages/bulk", { method: "POST", body: request });
      // The reply may be lost when all has been queued already.
      return post().catch((error) => {
        if (error.code === "NETWORK") return post();
        throw error;
      });
    },
    async listScheduled() {
      const query = { status: "scheduled" };
      return (await workerApi<TextsReply>("/sms-messages", { query })).messages;
    },
    async cancelScheduled(id) {
      if (!id) throw new Error("Message id is required");
      return workerApi(messagePath(id), { method: "DELETE" });
    },
    async deleteThread(key) {
      if (!key) throw new Error("thread_key is required");
      return workerApi(`/sms-threads/${encodeURIComponent(key)}`, { method: "DELETE" });
    },
    async pollInbound() {
      await workerApi<PollReply>("/sms-messages/poll-inbound", { method: "POST", body: {} }).catch(
        (error) => {
          console.warn("[sms:pollInbound] worker call failed (non-fatal):", error.message);
        },
      );
    },
    async media(id, index) {
      const isKnown = typeof id === "string" && Number.isInteger(index) && index >= 0 && index <= 9;
      if (!isKnown) throw new Error("Bad media request");
      return workerApiDataUrl(`${messagePath(id)}/media/${index}`);
    },
  });
}

type Filter = string | { threadKey?: string; contactId?: string };

async function listTexts(filter?: Filter): Promise<SmsMessage[]> {
  const { threadKey, contactId } = (
    typeof filter === "string" ? { threadKey: filter } : (filter ?? {})
  ) as Exclude<Filter, string>;
  const newest = "deleted_at IS NULL ORDER BY sent_at DESC";
  if (threadKey) {
    return cloudDb.raw(`SELECT * FROM sms_messages WHERE thread_key = ? AND ${newest}`, [
      threadKey,
    ]);
  }
  if (contactId) {
    return cloudDb.raw(`SELECT * FROM sms_messages WHERE contact_id = ? AND ${newest}`, [
      contactId,
    ]);
  }
  return cloudDb.select("sms_messages", { orderBy: "sent_at DESC", limit: 200 });
}

type Reply = Partial<SentTextReply> & Pick<SentTextReply, "message">;

/** The service may have had the text when the connection broke: sent once more, it would arrive twice. */
async function lostReply(id: string): Promise<Reply | undefined> {
  const [message] = await cloudDb
    .raw<SmsMessage>("SELECT * FROM sms_messages WHERE id = ?", [id])
    .catch(() => []);
  if (!message) return undefined;
  if (message.status === "sending") throw coded("MAYBE_SENT", MAYBE_SENT);
  const media = JSON.parse(message.media_json ?? "[]");
  return { message, media, scheduled: message.status === "scheduled" };
}

/** The account service says when a contact was last texted: it alone knows when a text has gone out. */
async function sendSmsText(
  to: string,
  body: string,
  contactId: string | null = null,
  fromNumberId: string | null = null,
  scheduledSendAt: string | null = null,
  mediaIds: string[] | null = null,
): Promise<SentText> {
  const pictures = checkSmsPictureIds(mediaIds);
  if (!to || (!body && pictures.length === 0)) {
    throw new Error("Recipient and message body are required");
  }
  if (process.env.HV_SMS_VERBOSE === "1") {
    const text = body.length > 60 ? `${body.slice(0, 60)}…` : body;
    console.log("[sms:send IPC]", to, contactId, fromNumberId, scheduledSendAt ?? "no", text);
  }
  const id = randomUUID();
  const reply = await workerApi<Reply>("/sms-messages", {
    method: "POST",
    body: {
      id,
      to,
      body,
      contact_id: contactId,
      from_number_id: fromNumberId,
      ...(scheduledSendAt && { scheduled_send_at: scheduledSendAt }),
      ...(pictures.length > 0 && { media_ids: pictures }),
    },
  }).catch(async (error) => {
    const lost = error.code === "NETWORK" && (await lostReply(id));
    if (lost) return lost;
    throw refusalOf(error);
  });
  if (reply.warning) throw new Error(reply.warning);
  const { message } = reply;
  if (reply.sent === false || message.status === "failed" || message.status === "local") {
    throw coded("SEND_REFUSED", message.error_message || "The text was not sent.");
  }
  return {
    id: message.id,
    direction: message.direction,
    contact_id: message.contact_id,
    thread_key: message.thread_key,
    from_number: message.from_number,
    to_number: message.to_number,
    body: message.body,
    status: message.status,
    twilio_sid: message.twilio_sid,
    segments: message.segments,
    sent_at: message.sent_at,
    scheduled_send_at: message.scheduled_send_at ?? null,
    scheduled: reply.scheduled ?? false,
    media_json: smsMediaJson(reply.media),
  };
}

export function checkSmsPictureIds(given: unknown): string[] {
  const isId = (id: unknown): id is string =>
    typeof id === "string" && SMS_MEDIA_ID_PATTERN.test(id);
  const ids = Array.isArray(given) ? given.filter(isId) : [];
  if (ids.length > MAX_SMS_PICTURES) throw new Error("A text can carry at most 3 pictures.");
  return [...new Set(ids)];
}

export function smsMediaJson(media: Partial<TextMedium>[] | undefined): string | null {
  if (!media?.length) return null;
  const inOrder = media.toSorted((one, other) => (one.index ?? 0) - (other.index ?? 0));
  return JSON.stringify(inOrder.map(({ content_type = "" }) => ({ content_type })));
}

/** The service's status tells what its code may leave out. */
export function refusalOf(error: unknown): unknown {
  if (!(error instanceof WorkerApiError)) return error;
  const { status, code, body } = error;
  const message = (body as { message?: string } | null)?.message;
  if (status === 402 || code === "INSUFFICIENT_CREDIT") {
    return coded("INSUFFICIENT_CREDIT", message || "Insufficient credit");
  }
  if (status === 403 || code === "CONTACT_OPTED_OUT") {
    return coded("CONTACT_OPTED_OUT", message || "Contact opted out");
  }
  if (code === "INTERNATIONAL_NOT_SUPPORTED") {
    return coded(code, message || "International SMS not supported");
  }
  return error;
}

const coded = (code: string, message: string) => Object.assign(new Error(message), { code });

async function uploadPicture({ mime, data_b64, original_filename }: NewPicture) {
  const refused = (message: string) => ({ ok: false, code: "BAD_REQUEST", message }) as const;
  if (!PICTURE_TYPES.includes(mime)) return refused("Pictures in texts can be JPG, PNG or GIF.");
  if (!data_b64) return refused("The picture is empty.");
  try {
    const body = {
      data_b64,
      mime,
      ...(original_filename && { original_filename: original_filename.slice(0, 200) }),
    };
    const request = { method: "POST", body } as const;
    const reply = await workerApi<Partial<PictureReply> | null>("/sms-messages/media", request);
    if (!SMS_MEDIA_ID_PATTERN.test(reply?.media_id ?? "")) return MMS_UNAVAILABLE;
    const { media_id = "", content_type = mime, size = 0 } = reply ?? {};
    return { ok: true, media_id, content_type, size } as const;
  } catch (error) {
    const { status, code } = error as WorkerApiError;
    if (status === 404 || code === "NOT_FOUND") return MMS_UNAVAILABLE;
    return failureResult(error, "Could not add the picture.");
  }
}
