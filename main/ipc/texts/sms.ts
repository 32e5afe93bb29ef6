import { sms } from "../../../bridge/contract/texts.ts";
import type {
  CancelledTexts,
  NewPicture,
  PictureReply,
  PollReply,
  SmsMessage,
  TextsReply,
} from "../../../domain/api/texts.ts";
import { cloudDb } from "../../account/cloud-db.ts";
import { type WorkerApiError, workerApi, workerApiDataUrl } from "../../account/worker-api.ts";
import { type Endpoint, serve } from "../endpoint.ts";
import { failureResult } from "../result.ts";
import { SMS_MEDIA_ID_PATTERN, sendBulkSms, sendSmsText } from "./sending.ts";
import { listThreads } from "./threads.ts";

const PICTURE_TYPES = ["image/jpeg", "image/png", "image/gif"];
const MMS_UNAVAILABLE = {
  ok: false,
  code: "MMS_UNAVAILABLE",
  message: "Pictures in texts aren't available yet. Send the text without the picture for now.",
} as const;

/**
 * Must be written exactly as in the index, because SQLite doesn't use it otherwise. The file of an account has only its
 * own texts.
 */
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
    async markRead(threadKey, knownUntil) {
      if (!threadKey) return;
      await cloudDb.raw(
        `UPDATE sms_messages SET status = 'read', updated_at = ?
         WHERE thread_key = ? AND created_at <= coalesce(?, created_at) AND ${UNREAD}`,
        [new Date().toISOString(), threadKey, knownUntil ?? null],
      );
    },
    send: sendSmsText,
    bulk: sendBulkSms,
    uploadMedia: uploadPicture,
    async listScheduled() {
      const query = { status: "scheduled" };
      return (await workerApi<TextsReply>("/sms-messages", { query })).messages;
    },
    async cancelScheduled(id, wholeSend) {
      if (!id) throw new Error("Message id is required");
      const query = wholeSend ? { scope: "send" } : {};
      return workerApi<CancelledTexts>(messagePath(id), { method: "DELETE", query });
    },
    async deleteThread(key, seen) {
      if (!key) throw new Error("thread_key is required");
      const path = `/sms-threads/${encodeURIComponent(key)}`;
      return workerApi(path, { method: "DELETE", query: { seen } });
    },
    async pollInbound() {
      await workerApi<PollReply>("/sms-messages/poll-inbound", { method: "POST", body: {} }).catch(
        (error) => {
          console.warn("[sms:pollInbound] worker call failed (non-fatal):", error.message);
        },
      );
    },
    async media(id, index) {
      const isValid = typeof id === "string" && Number.isInteger(index) && index >= 0 && index <= 9;
      if (!isValid) throw new Error("Bad media request");
      return workerApiDataUrl(`${messagePath(id)}/media/${index}`);
    },
  });
}

type Filter = string | { threadKey?: string; contactId?: string; limit?: number };

async function listTexts(filter?: Filter): Promise<SmsMessage[]> {
  const {
    threadKey,
    contactId,
    limit = -1,
  } = (typeof filter === "string" ? { threadKey: filter } : (filter ?? {})) as Exclude<
    Filter,
    string
  >;
  // Several texts may have the same `sent_at`, so the other columns decide their order.
  const newest = "deleted_at IS NULL ORDER BY sent_at DESC, created_at DESC, rowid DESC";
  if (threadKey) {
    return cloudDb.raw(`SELECT * FROM sms_messages WHERE thread_key = ? AND ${newest} LIMIT ?`, [
      threadKey,
      limit,
    ]);
  }
  if (contactId) {
    return cloudDb.raw(`SELECT * FROM sms_messages WHERE contact_id = ? AND ${newest}`, [
      contactId,
    ]);
  }
  return cloudDb.select("sms_messages", { orderBy: "sent_at DESC", limit: 200 });
}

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
