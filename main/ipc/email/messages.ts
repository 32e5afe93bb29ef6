import type {
  EmailAnswer,
  EmailDraft,
  EmailMessage,
  EmailSent,
  EmailToSend,
} from "../../../bridge/contract/email.ts";
import type {
  BulkEmailBody,
  BulkEmailResult,
  EmailAddress,
  MessageRecord,
  MessagesReply,
  NewMessage,
  SentReply,
  ThreadPatch,
} from "../../../domain/api/email.ts";
import {
  firstRecipientAddress,
  isEmailAddress,
  plainTextToHtml,
} from "../../../domain/email-text.ts";
import { cloudDb } from "../../account/cloud-db.ts";
import { withRequestId } from "../../account/request-ids.ts";
import { settingKey } from "../../account/user-settings.ts";
import { workerApi } from "../../account/worker-api.ts";
import { getSetting } from "../../store/settings.ts";

export const messagePath = (id: string) => `/email-messages/${encodeURIComponent(id)}`;

export function threadPath(id: string): string {
  if (!id) throw new Error("Which conversation?");
  return `/email-threads/${encodeURIComponent(id)}`;
}

export async function threadMessages(id: string): Promise<EmailMessage[]> {
  const query = { mark_read: "0" };
  const { messages = [] } = await workerApi<MessagesReply>(`${threadPath(id)}/messages`, { query });
  return messages.map(toEmailMessage);
}

function toEmailMessage({ to, cc, bcc, reply_to, ...message }: MessageRecord): EmailMessage {
  return {
    ...message,
    message_id: message.message_id ?? "",
    to_addresses: JSON.stringify(to),
    cc_addresses: listOrNull(cc),
    bcc_addresses: listOrNull(bcc),
    reply_to: listOrNull(reply_to),
    body_html: null,
    imap_uid: null,
    imap_folder: null,
  };
}

const listOrNull = (list: EmailAddress[]) => (list.length > 0 ? JSON.stringify(list) : null);

export async function patchThread(id: string, patch: ThreadPatch): Promise<void> {
  const { is_read, folder, known_until, seen } = patch;
  const path = threadPath(id);
  const body: ThreadPatch = {
    ...(typeof is_read === "boolean" && { is_read }),
    ...(folder && ["archive", "inbox"].includes(folder) && { folder }),
  };
  if (Object.keys(body).length === 0) throw new Error("Nothing to change.");
  await workerApi(path, {
    method: "PATCH",
    body: { ...body, ...(known_until && { known_until }), ...(seen && { seen }) },
  });
}

/** An email that is being sent joins the conversation afterwards. SQLite finds it by the index of these three folders. */
const ANSWERS = `id IN (
  SELECT id FROM email_messages WHERE sent_at IS NOT NULL
    AND thread_id IN (SELECT thread_id FROM email_messages WHERE header_id = ?)
  UNION ALL
  SELECT id FROM email_messages WHERE folder IN ('drafts', 'scheduled', 'outbox-failed') AND deleted_at IS NULL
    AND folder = 'scheduled' AND scheduled_send_at IS NULL AND in_reply_to = ?)
  AND direction = 'outbound' AND coalesce(sent_at, received_at) >
    coalesce(?, (SELECT max(received_at) FROM email_messages WHERE header_id = ?), '')`;

export function answersTo(messageId: string, since: string | null = null): Promise<EmailAnswer[]> {
  return cloudDb.select<EmailAnswer>("email_messages", {
    columns:
      "id, substr(body_text, 1, 5000) AS body_text, coalesce(sent_at, received_at) AS sent_at",
    whereRaw: { sql: ANSWERS, args: [messageId, messageId, since, messageId] },
    orderBy: "coalesce(sent_at, received_at)",
  });
}

export async function sendEmail(message: EmailToSend): Promise<EmailSent> {
  const { body, cc = [], bcc = [], attachments = [], from_name } = message;
  const request: NewMessage = {
    ...(message.request_id && { request_id: message.request_id }),
    account_id: message.account_id ?? undefined,
    to: message.to,
    cc: cc.join(", ") || undefined,
    bcc: bcc.join(", ") || undefined,
    subject: message.subject,
    body_text: body,
    body_html: message.track_opens ? plainTextToHtml(body) : undefined,
    contact_id: message.contact_id ?? (await findContactByEmail(message.to)),
    in_reply_to: message.in_reply_to ?? undefined,
    from_email: message.from_email || undefined,
    from_name: from_name?.trim() || undefined,
    reply_to: await replyTo(),
    track_opens: message.track_opens,
    scheduled_send_at: message.scheduled_send_at || undefined,
    draft: message.draft,
    attachments:
      attachments.length > 0
        ? attachments.map(({ filename, content_type, data_base64 }) => ({
            filename,
            content_type: content_type || "application/octet-stream",
            content_b64: data_base64,
          }))
        : undefined,
  };
  const reply = await postMessage(message, request);
  return {
    message_id: reply.message_id,
    email_id: reply.id,
    ...(reply.scheduled && { scheduled: true }),
  };
}

/** The user enters this address in the preferences. */
async function replyTo(): Promise<string | undefined> {
  const address = getSetting(await settingKey("email"))?.trim() ?? "";
  return isEmailAddress(address) ? address : undefined;
}

/** Uses the first address of the list, and the oldest contact. */
async function findContactByEmail(to: string): Promise<string | undefined> {
  const address = firstRecipientAddress(to);
  if (!address) return undefined;
  const contacts = await cloudDb
    .select<{ id: string }>("contacts", {
      columns: "id",
      whereRaw: { sql: "lower(email) = lower(?)", args: [address] },
      orderBy: "created_at, id",
      limit: 1,
    })
    .catch(() => []);
  return contacts[0]?.id;
}

export async function sendBulk(message: BulkEmailBody): Promise<BulkEmailResult> {
  const { contact_ids, subject, body_text } = message;
  if (!Array.isArray(contact_ids) || contact_ids.length === 0) {
    throw new Error("Pick at least one recipient.");
  }
  if (!subject?.trim()) throw new Error("Subject is required.");
  if (!body_text?.trim()) throw new Error("Message body is required.");
  const { body_html, account_id, from_email, scheduled_send_at } = message;
  const optional = { body_html, account_id, from_email, scheduled_send_at };
  const present = Object.fromEntries(Object.entries(optional).filter(([, value]) => value));
  const body = { contact_ids, subject, body_text, reply_to: await replyTo(), ...present };
  const request = { method: "POST", body, userInput: message } as const;
  return workerApi("/email-messages/bulk", request);
}

export async function saveDraft(draft: EmailDraft): Promise<{ ok: true; id: string }> {
  const { id, subject = "", body = "", account_id, from_email, from_name } = draft;
  const common = {
    to: (draft.to ?? "").trim(),
    cc: (draft.cc ?? "").trim(),
    bcc: (draft.bcc ?? "").trim(),
    subject,
    body_text: body,
    body_html: plainTextToHtml(body),
    account_id: account_id || undefined,
  };
  if (id) {
    const { before } = draft;
    const changes = { ...common, from_email: from_email ?? undefined, from_name, before };
    await workerApi(messagePath(id), { method: "PATCH", body: changes });
    return { ok: true, id };
  }
  if (!common.to && !subject.trim() && !body.trim()) {
    throw new Error("There is nothing to save yet.");
  }
  const request: NewMessage = {
    ...common,
    as_draft: true,
    contact_id: draft.contact_id || undefined,
    in_reply_to: draft.in_reply_to || undefined,
    from_email: from_email || undefined,
  };
  return { ok: true, id: (await postMessage(draft, request)).id };
}

const postMessage = (userInput: EmailToSend | EmailDraft, message: NewMessage) =>
  withRequestId(userInput, (request_id) =>
    workerApi<SentReply>("/email-messages", { method: "POST", body: { request_id, ...message } }),
  );
