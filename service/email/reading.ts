/** Conversations as the inbox lists them, and their messages. */
import type {
  EmailThread,
  MessageRecord,
  SnippetsReply,
  ThreadPatch,
  ThreadsReply,
} from "../../domain/api/email.ts";
import { refuse } from "../refusal.ts";
import { deletionStamp, type Tx } from "../store/account.ts";
import type { Db } from "../store/sqlite.ts";
import { previewOf } from "./contact-log.ts";

export interface ThreadQuery {
  search?: string;
  account?: string;
  before?: string;
  limit: number;
}

const UNSENT = "('drafts', 'scheduled', 'outbox-failed')";
const MOST_UNSENT = 200;

/**
 * A conversation stands where its latest message does, which is found by looking back from now: the cost is that of the
 * page, however much mail there is. What waits to be sent or finished is always on the first page.
 */
const LATEST = `NOT EXISTS (
  SELECT 1 FROM email_messages later INDEXED BY email_messages_thread
  WHERE later.thread_id = m.thread_id AND later.deleted_at IS NULL
    AND (later.received_at, later.id) > (m.received_at, m.id))`;

const inThread = (what: string) =>
  `(SELECT ${what} FROM email_messages o WHERE o.thread_id = m.thread_id AND o.deleted_at IS NULL)`;

const THREAD = `m.thread_id, m.account_id, m.contact_id, m.direction, m.from_address, m.from_name, m.subject,
  m.received_at, m.scheduled_send_at, m.id AS latest_message_id, m.folder AS latest_folder,
  ${inThread("count(*)")} AS message_count,
  ${inThread("coalesce(sum(o.is_read = 0 AND o.direction = 'inbound'), 0)")} AS unread_count,
  ${inThread("max(o.has_attachments)")} AS has_attachments,
  ${inThread("max(o.folder = 'inbox')")} AS in_inbox,
  ${inThread("max(o.folder = 'archive')")} AS in_archive`;

type Row = Omit<EmailThread, "folder" | "is_read"> & {
  latest_folder: EmailThread["folder"];
  in_inbox: 0 | 1;
  in_archive: 0 | 1;
};

export function listThreads(db: Db, query: ThreadQuery): ThreadsReply {
  const { search = "", account, before, limit } = query;
  const words = searchWords(search);
  const [time, id] = before?.split(" ") ?? [];
  const conditions = [
    "m.deleted_at IS NULL",
    ...(account ? ["m.account_id = ?1"] : []),
    ...(words ? [matching(db, words)] : []),
  ].join(" AND ");
  const args = [account, words, time, id];

  const latest = db.all<Row>(
    `SELECT ${THREAD} FROM email_messages m
     WHERE ${conditions} AND m.folder NOT IN ${UNSENT}
       AND (?3 IS NULL OR (m.received_at, m.id) < (?3, ?4)) AND ${LATEST}
     ORDER BY m.received_at DESC, m.id DESC LIMIT ${limit + 1}`,
    ...args,
  );
  const unsent = before
    ? []
    : db.all<Row>(
        `SELECT ${THREAD} FROM email_messages m INDEXED BY email_messages_unsent
         WHERE ${conditions} AND m.folder IN ${UNSENT} AND ?3 IS NULL AND ?4 IS NULL
         ORDER BY m.received_at DESC, m.id DESC LIMIT ${MOST_UNSENT}`,
        ...args,
      );
  const page = latest.slice(0, limit);
  const last = latest.length > limit ? page.at(-1) : undefined;
  return {
    threads: [...unsent, ...page].sort((a, b) => (placeOf(a) < placeOf(b) ? 1 : -1)).map(threadOf),
    next_before: last ? placeOf(last) : null,
  };
}

const placeOf = (row: Row) => `${row.received_at} ${row.latest_message_id}`;

/** One that was put into the archive stays there when the user answers, and leaves it when somebody else does. */
function threadOf({ latest_folder, in_inbox, in_archive, ...row }: Row): EmailThread {
  const isUnsent = !["inbox", "archive", "sent"].includes(latest_folder);
  const folder = isUnsent
    ? latest_folder
    : in_inbox
      ? "inbox"
      : in_archive
        ? "archive"
        : latest_folder;
  return { ...row, folder, is_read: row.unread_count > 0 ? 0 : 1 };
}

const MATCHES = "SELECT rowid FROM email_words WHERE email_words MATCH ?2";
const COMMON = 1_000;

/**
 * Conversations in which a message has the words. Rare ones are looked up; for those that stand everywhere it is faster to
 * look at one conversation after the other until the page is full.
 */
function matching(db: Db, words: string): string {
  const found = db.all(
    `SELECT 1 FROM email_words WHERE email_words MATCH ? LIMIT ${COMMON}`,
    words,
  );
  return found.length < COMMON
    ? `m.thread_id IN (
         SELECT f.thread_id FROM email_numbers n JOIN email_messages f ON f.id = n.message_id
         WHERE n.number IN (${MATCHES}) AND f.deleted_at IS NULL)`
    : `EXISTS (
         SELECT 1 FROM email_messages o JOIN email_numbers n ON n.message_id = o.id
         WHERE o.thread_id = m.thread_id AND o.deleted_at IS NULL AND n.number IN (${MATCHES}))`;
}

/** Each word as typed, the last letters of a word left open; what signs the search itself knows mean nothing. */
function searchWords(text: string): string | null {
  const words = text.match(/[\p{L}\p{N}]+/gu) ?? [];
  return words.length > 0 ? words.map((word) => `"${word}"*`).join(" ") : null;
}

const MESSAGE = `id, account_id, header_id AS message_id, thread_id, direction, folder, from_address, from_name, to_json,
  cc_json, bcc_json, reply_to_json, in_reply_to, subject, body_text, send_error, contact_id, has_attachments, is_read,
  sent_at, received_at, scheduled_send_at, track_opens, open_count, first_opened_at, last_opened_at, click_count,
  first_clicked_at, last_clicked_at`;

type Stored = Omit<MessageRecord, "to" | "cc" | "bcc" | "reply_to"> &
  Record<"to_json" | "cc_json" | "bcc_json" | "reply_to_json", string> & {
    send_error: string | null;
  };

const MOST_MESSAGES = 500;

/** Oldest first; of an endless conversation the latest. */
export function messagesOf(db: Db, threadId: string): MessageRecord[] {
  return db
    .all<Stored>(
      `SELECT ${MESSAGE} FROM email_messages WHERE thread_id = ? AND deleted_at IS NULL
       ORDER BY received_at DESC, id DESC LIMIT ${MOST_MESSAGES}`,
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

/** What could not be sent says why at its end. */
export function withReason(text: string | null, reason: string | null): string | null {
  return reason ? `${text ?? ""}\n\n— ${reason}` : text;
}

/** What the user reads or marks unread here is so on the server, too, with the next look at it. */
export function patchThread(tx: Tx, id: string, { is_read, folder }: ThreadPatch): void {
  if (is_read === true) {
    tx.run(
      `UPDATE email_messages SET is_read = 1, seen_waits = 1
       WHERE thread_id = ? AND is_read = 0 AND direction = 'inbound' AND deleted_at IS NULL`,
      id,
    );
  } else if (is_read === false) {
    // The latest is enough for the conversation to stand out again.
    tx.run(
      `UPDATE email_messages SET is_read = 0, seen_waits = 1 WHERE id = (
         SELECT id FROM email_messages WHERE thread_id = ? AND direction = 'inbound' AND deleted_at IS NULL
         ORDER BY received_at DESC, id DESC LIMIT 1)`,
      id,
    );
  }
  if (!folder) return;
  tx.run(
    `UPDATE email_messages SET folder = ?
     WHERE thread_id = ? AND folder IN ('inbox', 'sent', 'archive') AND deleted_at IS NULL`,
    folder === "archive" ? "archive" : "sent",
    id,
  );
  if (folder === "archive") return;
  tx.run(
    "UPDATE email_messages SET folder = 'inbox' WHERE thread_id = ? AND folder = 'sent' AND direction = 'inbound'",
    id,
  );
}

/**
 * The mail server keeps its own copy. What stays here is by what the same messages are known again, so that they don't
 * return with the next look at the server.
 */
export function deleteThread(tx: Tx, id: string): void {
  const messages = tx.all<{ id: string; folder: string }>(
    "SELECT id, folder FROM email_messages WHERE thread_id = ? AND deleted_at IS NULL",
    id,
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
  const named = "IN (SELECT value FROM json_each(?))";
  const stamp = deletionStamp(tx);
  tx.run(`DELETE FROM email_html WHERE message_id ${named}`, list);
  tx.run(`DELETE FROM email_attachments WHERE message_id ${named}`, list);
  tx.run(
    `UPDATE email_messages SET deleted_at = ?, updated_at = ?, body_text = NULL, subject = NULL, from_name = NULL,
       to_json = '[]', cc_json = '[]', bcc_json = '[]', reply_to_json = '[]' WHERE id ${named}`,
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
