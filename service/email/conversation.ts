/** Reads the messages of a conversation, and marks, archives and deletes them. */
import {
  MAX_MESSAGES,
  type MessageRecord,
  type SnippetsReply,
  type ThreadPatch,
} from "../../domain/api/email.ts";
import { refuse } from "../core/refusal.ts";
import { deletionStamp, type Tx } from "../core/store/account.ts";
import type { Db } from "../core/store/sqlite.ts";
import { previewOf } from "./contact-log.ts";

const MESSAGE = `id, account_id, header_id AS message_id, thread_id, direction, folder, from_address, from_name, to_json,
  cc_json, bcc_json, reply_to_json, in_reply_to, subject, body_text, send_error, contact_id, has_attachments, is_read,
  sent_at, received_at, scheduled_send_at, track_opens, open_count, first_opened_at, last_opened_at, click_count,
  first_clicked_at, last_clicked_at`;

type MessageRow = Omit<MessageRecord, "to" | "cc" | "bcc" | "reply_to"> &
  Record<"to_json" | "cc_json" | "bcc_json" | "reply_to_json", string> & {
    send_error: string | null;
  };

/** Returns the messages, oldest first. If there are too many, only the latest. */
export function messagesOf(db: Db, threadId: string): MessageRecord[] {
  return db
    .all<MessageRow>(
      `SELECT ${MESSAGE} FROM email_messages WHERE thread_id = ? AND deleted_at IS NULL
       ORDER BY received_at DESC, id DESC LIMIT ${MAX_MESSAGES}`,
      threadId,
    )
    .reverse()
    .map(({ to_json, cc_json, bcc_json, reply_to_json, send_error, ...message }) => ({
      ...message,
      body_text: withReason(message.body_text, send_error),
      to: JSON.parse(to_json),
      cc: JSON.parse(cc_json),
      bcc: JSON.parse(bcc_json),
      reply_to: JSON.parse(reply_to_json),
    }));
}

/** Adds the reason to the end of an email that wasn't sent. */
export function withReason(text: string | null, reason: string | null): string | null {
  return reason ? `${text ?? ""}\n\n— ${reason}` : text;
}

/**
 * For deleting and archiving, older desktops only send `seen`. They miss messages that were sent earlier but fetched
 * later.
 */
type SeenMessages = Pick<ThreadPatch, "known_until" | "seen">;

/** Matches only messages that the user has seen, if the request says which. */
const IS_SEEN = `coalesce(coalesce(arrived_at, received_at) <= ?, true)
  AND coalesce((received_at, id) <= (SELECT received_at, id FROM email_messages WHERE id = ?), true)`;

/** Changes the read mark or the folder of a conversation. The next sync sends read marks to the server. */
export function patchThread(tx: Tx, id: string, patch: ThreadPatch): void {
  const { is_read, folder, known_until, seen } = patch;
  if (is_read === true) {
    tx.run(
      `UPDATE email_messages SET is_read = 1, seen_waits = 1
       WHERE thread_id = ? AND is_read = 0 AND deleted_at IS NULL AND ${IS_SEEN}`,
      id,
      known_until,
      seen,
    );
  } else if (is_read === false) {
    // Marks only the latest received message, or the latest one if none was received. This is enough to show the
    // conversation as unread.
    tx.run(
      `UPDATE email_messages SET is_read = 0, seen_waits = 1 WHERE id = (
         SELECT id FROM email_messages WHERE thread_id = ? AND deleted_at IS NULL
         ORDER BY direction = 'outbound', received_at DESC, id DESC LIMIT 1)`,
      id,
    );
  }
  if (!folder) return;
  tx.run(
    `UPDATE email_messages SET folder = ?
     WHERE thread_id = ? AND folder IN ('inbox', 'sent', 'archive') AND deleted_at IS NULL AND ${IS_SEEN}`,
    folder === "archive" ? "archive" : "sent",
    id,
    known_until,
    seen,
  );
  if (folder === "archive") return;
  tx.run(
    "UPDATE email_messages SET folder = 'inbox' WHERE thread_id = ? AND folder = 'sent' AND direction = 'inbound'",
    id,
  );
}

/**
 * Deletes a conversation here, but not on the mail server. The ids of its messages stay, so that the next sync doesn't
 * add them again.
 */
export function deleteThread(tx: Tx, id: string, { known_until, seen }: SeenMessages): void {
  const messages = tx.all<{ id: string; folder: string }>(
    `SELECT id, folder FROM email_messages WHERE thread_id = ? AND deleted_at IS NULL AND ${IS_SEEN}`,
    id,
    known_until,
    seen,
  );
  if (messages.some(({ folder }) => folder === "scheduled")) {
    throw refuse(
      "CONFLICT",
      "An email in this conversation is waiting to be sent. Cancel it first.",
    );
  }
  eraseMessages(
    tx,
    messages.map((message) => message.id),
  );
}

export function eraseMessages(tx: Tx, ids: string[]): void {
  if (ids.length === 0) return;
  const list = JSON.stringify(ids);
  const isListed = "IN (SELECT value FROM json_each(?))";
  const stamp = deletionStamp(tx);
  tx.run(`DELETE FROM email_html WHERE message_id ${isListed}`, list);
  tx.run(`DELETE FROM email_attachments WHERE message_id ${isListed}`, list);
  tx.run(
    `UPDATE email_messages SET deleted_at = ?, updated_at = ?, body_text = NULL, subject = NULL, from_name = NULL,
       to_json = '[]', cc_json = '[]', bcc_json = '[]', reply_to_json = '[]' WHERE id ${isListed}`,
    stamp,
    tx.now,
    list,
  );
}

export function snippetsOf(db: Db, ids: string[]): SnippetsReply {
  const rows = db.all<{ id: string; text: string | null }>(
    `SELECT id, substr(body_text, 1, 2000) AS text FROM email_messages
     WHERE id IN (SELECT value FROM json_each(?)) AND deleted_at IS NULL`,
    JSON.stringify(ids),
  );
  return { snippets: Object.fromEntries(rows.map(({ id, text }) => [id, previewOf(text)])) };
}
