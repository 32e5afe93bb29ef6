/** Lists and searches conversations by their latest message, page by page. */
import type { EmailThread, ThreadsReply } from "../../domain/api/email.ts";
import { contactName } from "../../domain/rows/sql.ts";
import type { Db } from "../core/store/sqlite.ts";

export interface ThreadQuery {
  search?: string;
  account?: string;
  before?: string;
  limit: number;
}

const UNSENT = "('drafts', 'scheduled', 'outbox-failed')";
/** High, because all emails of a bulk send can be cancelled while they wait. */
const MAX_UNSENT = 2_000;

/**
 * `w` is the latest message of a conversation, and decides its place in the list. Reading from the newest message
 * backwards costs as much as the page is long, however many emails there are. Unsent emails are always on the first
 * page. If the list shows one mailbox, `w` is the latest message there. The row shows the latest of all, `m`, which may
 * be in another mailbox.
 */
const LATEST = `NOT EXISTS (
  SELECT 1 FROM email_messages later INDEXED BY email_messages_thread
  WHERE later.thread_id = w.thread_id AND later.deleted_at IS NULL AND (?1 IS NULL OR later.account_id = ?1)
    AND (later.received_at, later.id) > (w.received_at, w.id))`;
const WITH_LATEST = `email_messages w CROSS JOIN email_messages m ON m.id = (
  SELECT id FROM email_messages INDEXED BY email_messages_thread
  WHERE thread_id = w.thread_id AND deleted_at IS NULL ORDER BY received_at DESC, id DESC LIMIT 1)`;

const inThread = (what: string) =>
  `(SELECT ${what} FROM email_messages o WHERE o.thread_id = m.thread_id AND o.deleted_at IS NULL)`;

const THREAD = `m.thread_id, m.account_id, m.direction, m.from_address, m.from_name,
  iif(m.direction = 'outbound', coalesce((
    SELECT nullif(${contactName("c")}, '') FROM contacts c
    WHERE c.id = m.contact_id AND c.deleted_at IS NULL
  ), m.to_json ->> '$[0].name', m.to_json ->> '$[0].email'), NULL) AS recipient, m.subject,
  m.received_at, m.scheduled_send_at, m.id AS latest_message_id, m.folder AS latest_folder,
  (SELECT c.id FROM contacts c WHERE c.id = m.contact_id AND c.deleted_at IS NULL) AS contact_id,
  ${inThread("max(coalesce(o.arrived_at, o.received_at))")} AS last_arrival,
  ${inThread("count(*)")} AS message_count,
  ${inThread("coalesce(sum(o.is_read = 0), 0)")} AS unread_count,
  ${inThread("max(o.has_attachments)")} AS has_attachments,
  ${inThread("max(o.folder = 'inbox')")} AS in_inbox,
  ${inThread("max(o.folder = 'archive')")} AS in_archive`;

type Row = Omit<EmailThread, "folder" | "is_read"> & {
  place: string;
  latest_folder: EmailThread["folder"];
  in_inbox: 0 | 1;
  in_archive: 0 | 1;
};

export function listThreads(db: Db, query: ThreadQuery): ThreadsReply {
  const { search = "", account, before, limit } = query;
  const words = searchWords(search);
  const [time, id] = before?.split(" ") ?? [];
  const conditions = [
    "w.deleted_at IS NULL",
    ...(account ? ["w.account_id = ?1"] : []),
    ...(words ? [matchesWords(db, words)] : []),
  ].join(" AND ");
  const args = [account, words, time, id];

  const latest = db.all<Row>(
    `SELECT ${THREAD}, concat(w.received_at, ' ', w.id) AS place FROM ${WITH_LATEST}
     WHERE ${conditions} AND w.folder NOT IN ${UNSENT}
       AND (?3 IS NULL OR (w.received_at, w.id) < (?3, ?4)) AND ${LATEST}
     ORDER BY w.received_at DESC, w.id DESC LIMIT ${limit + 1}`,
    ...args,
  );
  const unsent = before
    ? []
    : db.all<Row>(
        `SELECT ${THREAD} FROM email_messages w INDEXED BY email_messages_unsent JOIN email_messages m ON m.id = w.id
         WHERE ${conditions} AND w.folder IN ${UNSENT} AND ?3 IS NULL AND ?4 IS NULL
         ORDER BY w.received_at DESC, w.id DESC LIMIT ${MAX_UNSENT}`,
        ...args,
      );
  const page = latest.slice(0, limit);
  const last = latest.length > limit ? page.at(-1) : undefined;
  return {
    threads: [...unsent, ...page]
      .sort((a, b) => (sortKeyOf(a) < sortKeyOf(b) ? 1 : -1))
      .map(toThread),
    next_before: last?.place ?? null,
  };
}

const sortKeyOf = (row: Row) => `${row.received_at} ${row.latest_message_id}`;

/** An archived conversation stays archived when the user replies, and returns to the inbox when somebody else does. */
function toThread({ latest_folder, in_inbox, in_archive, place: _, ...row }: Row): EmailThread {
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
const MAX_RARE_MATCHES = 1_000;

/**
 * Rare words are looked up in the index. For frequent ones it is faster to check one conversation after the other until
 * the page is full. The plus keeps SQLite from going through all results for each message.
 */
function matchesWords(db: Db, words: string): string {
  const found = db.all(
    `SELECT 1 FROM email_words WHERE email_words MATCH ? LIMIT ${MAX_RARE_MATCHES}`,
    words,
  );
  return found.length < MAX_RARE_MATCHES
    ? `w.thread_id IN (
         SELECT f.thread_id FROM email_numbers n JOIN email_messages f ON f.id = n.message_id
         WHERE n.number IN (${MATCHES}) AND f.deleted_at IS NULL)`
    : `EXISTS (
         SELECT 1 FROM email_messages o JOIN email_numbers n ON n.message_id = o.id
         WHERE o.thread_id = w.thread_id AND o.deleted_at IS NULL AND +n.number IN (${MATCHES}))`;
}

/** Each word also finds longer words that begin like it. Quotes turn off the special characters of the search. */
function searchWords(text: string): string | null {
  const words = text.match(/[\p{L}\p{N}]+/gu) ?? [];
  return words.length > 0 ? words.map((word) => `"${word}"*`).join(" ") : null;
}
