/** Sends texts. If a reply is lost, trying again must not send a text twice. */
import type { SentText } from "../../../bridge/contract/texts.ts";
import {
  type BulkSmsResult,
  MAYBE_SENT,
  type SentTextReply,
  type SmsMessage,
  type TextMedium,
} from "../../../domain/api/texts.ts";
import { cloudDb } from "../../account/cloud-db.ts";
import { withRequestId } from "../../account/request-ids.ts";
import { WorkerApiError, workerApi } from "../../account/worker-api.ts";

const MAX_SMS_PICTURES = 3;
export const SMS_MEDIA_ID_PATTERN = /^[0-9a-f-]{36}\.(jpg|png|gif)$/;

type Reply = Partial<SentTextReply> & Pick<SentTextReply, "message">;

/** Doesn't set when the contact was last contacted, because the service does. */
export async function sendSmsText(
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
  const text = {
    to,
    body,
    contact_id: contactId,
    from_number_id: fromNumberId,
    ...(scheduledSendAt && { scheduled_send_at: scheduledSendAt }),
    ...(pictures.length > 0 && { media_ids: pictures }),
  };
  const reply = await withRequestId(text, (id, isRepeated) => postText(text, id, isRepeated));
  if (reply.warning) throw new Error(reply.warning);
  const { message } = reply;
  if (reply.sent === false || message.status === "failed" || message.status === "local") {
    throw errorWithCode(
      message.problem_code ?? "SEND_REFUSED",
      message.error_message || "The text was not sent.",
    );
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

async function postText(text: object, id: string, isRepeated: boolean): Promise<Reply> {
  const earlierReply = isRepeated && (await findLostReply(id));
  if (earlierReply) return earlierReply;
  const request = { method: "POST", body: { id, ...text } } as const;
  return workerApi<Reply>("/sms-messages", request).catch(async (error) => {
    const lostReply = error.status === 0 && (await findLostReply(id));
    if (lostReply) return lostReply;
    throw toSendError(error);
  });
}

/** Looks for a text that the service may have got before the connection broke. */
async function findLostReply(id: string): Promise<Reply | undefined> {
  const [message] = await cloudDb
    .raw<SmsMessage>("SELECT * FROM sms_messages WHERE id = ?", [id])
    .catch(() => []);
  if (!message) return undefined;
  if (message.status === "sending") throw errorWithCode("MAYBE_SENT", MAYBE_SENT);
  const media = JSON.parse(message.media_json ?? "[]");
  return { message, media, scheduled: message.status === "scheduled" };
}

export async function sendBulkSms(
  contactIds: string[],
  body: string,
  fromNumberId?: string | null,
  scheduledSendAt?: string | null,
): Promise<BulkSmsResult> {
  if (!Array.isArray(contactIds) || contactIds.length === 0) {
    throw new Error("Pick at least one recipient.");
  }
  if (!body) throw new Error("Message body is required");
  const request = {
    contact_ids: contactIds,
    body,
    ...(fromNumberId && { from_number_id: fromNumberId }),
    ...(scheduledSendAt && { scheduled_send_at: scheduledSendAt }),
  };
  return workerApi("/sms-messages/bulk", { method: "POST", body: request });
}

export function checkSmsPictureIds(input: unknown): string[] {
  const isId = (id: unknown): id is string =>
    typeof id === "string" && SMS_MEDIA_ID_PATTERN.test(id);
  const ids = Array.isArray(input) ? input.filter(isId) : [];
  if (ids.length > MAX_SMS_PICTURES) throw new Error("A text can carry at most 3 pictures.");
  return [...new Set(ids)];
}

export function smsMediaJson(media: Partial<TextMedium>[] | undefined): string | null {
  if (!media?.length) return null;
  const inOrder = media.toSorted((a, b) => (a.index ?? 0) - (b.index ?? 0));
  return JSON.stringify(inOrder.map(({ content_type = "" }) => ({ content_type })));
}

/** The service may leave out the code, so the status counts, too. */
export function toSendError(error: unknown): unknown {
  if (!(error instanceof WorkerApiError)) return error;
  const { status, code, body } = error;
  const message = (body as { message?: string } | null)?.message;
  if (status === 402 || code === "INSUFFICIENT_CREDIT") {
    return errorWithCode("INSUFFICIENT_CREDIT", message || "Insufficient credit");
  }
  if (status === 403 || code === "CONTACT_OPTED_OUT") {
    return errorWithCode("CONTACT_OPTED_OUT", message || "Contact opted out");
  }
  if (code === "INTERNATIONAL_NOT_SUPPORTED") {
    return errorWithCode(code, message || "International SMS not supported");
  }
  return error;
}

const errorWithCode = (code: string, message: string) =>
  Object.assign(new Error(message), { code });
