/** Finds the messages that nobody has seen yet. */
import {
  type CallerMessage,
  MAX_PREVIEW_LENGTH,
  type WaitingReply,
} from "../../domain/api/dashboard.ts";
import { formatPhone } from "../../domain/phone.ts";
import { contactName } from "../../domain/rows/sql.ts";
import type { Db } from "../core/store/sqlite.ts";
import { isKeyword } from "../texts/keywords.ts";

/** Worded like the index `sms_messages_unread`, so that SQLite uses it. */
const UNREAD = "direction = 'inbound' AND status IS NOT 'read' AND deleted_at IS NULL";

/** A mailbox may hold thousands of unread emails. Those from contacts come first. */
const MAX_EMAILS = 40;

export const waitingReplies = (db: Db): WaitingReply[] =>
  [...waitingTexts(db), ...waitingEmails(db)].sort((a, b) => (a.at < b.at ? 1 : -1));

export function unreadTexts(db: Db): number {
  return db.get<{ n: number }>(`SELECT count(*) AS n FROM sms_messages WHERE ${UNREAD}`)?.n ?? 0;
}

interface TextRow extends Omit<WaitingReply, "kind" | "who"> {
  name: string;
  from_number: string | null;
}

const TEXT_COLUMNS = `m.thread_key AS thread, ${contactName("c")} AS name, m.from_number,
  substr(m.body, 1, ${MAX_PREVIEW_LENGTH + 1}) AS what, m.sent_at AS at`;
const CONTACT_OF_TEXT = "LEFT JOIN contacts c ON c.id = m.contact_id AND c.deleted_at IS NULL";

/** Ignores texts that were sent since, because they may be automatic reminders. */
function waitingTexts(db: Db): WaitingReply[] {
  const newest = db.all<TextRow & { unread: number }>(
    `SELECT ${TEXT_COLUMNS}, t.unread
     FROM (SELECT thread_key, count(*) AS unread FROM sms_messages WHERE ${UNREAD} GROUP BY thread_key) t
     JOIN sms_messages m ON m.rowid = (
       SELECT rowid FROM sms_messages WHERE thread_key = t.thread_key AND deleted_at IS NULL
         AND direction = 'inbound'
       ORDER BY sent_at DESC, created_at DESC LIMIT 1)
     ${CONTACT_OF_TEXT}`,
  );
  return newest
    .flatMap(({ unread, ...text }) => {
      if (needsReading(text)) return text;
      return (unread > 1 && textBeforeKeyword(db, text.thread)) || [];
    })
    .map(({ name, from_number, ...text }) => ({
      ...text,
      kind: "sms",
      who: name || formatPhone(from_number) || null,
    }));
}

const needsReading = ({ what }: TextRow): boolean => !isKeyword(what ?? "");

const MAX_KEYWORDS = 20;

/** Somebody may write "I can't come tomorrow" and then "STOP". */
const textBeforeKeyword = (db: Db, thread: string): TextRow | undefined =>
  db
    .all<TextRow>(
      `SELECT ${TEXT_COLUMNS} FROM sms_messages m ${CONTACT_OF_TEXT}
       WHERE m.thread_key = ? AND m.direction = 'inbound' AND m.status IS NOT 'read' AND m.deleted_at IS NULL
       ORDER BY m.sent_at DESC LIMIT ${MAX_KEYWORDS}`,
      thread,
    )
    .find(needsReading);

/**
 * With two mailboxes, an email to both arrives twice. It counts as read once somebody has read one of them. Some programs
 * give all their emails the same id, so the time and the sender are compared, too.
 */
const unreadEmail = (u: string) =>
  `${u}.is_read = 0 AND ${u}.folder = 'inbox' AND ${u}.direction = 'inbound' AND ${u}.deleted_at IS NULL
     AND NOT EXISTS (
       SELECT 1 FROM email_messages copy WHERE copy.header_id = ${u}.header_id AND copy.account_id <> ${u}.account_id
         AND copy.direction = 'inbound' AND copy.is_read = 1
         AND copy.sent_at IS ${u}.sent_at AND copy.from_address IS ${u}.from_address)`;

/**
 * Replies from other email programs count, because these show all emails. Somebody who replies in Halvery may not have
 * seen the latest email. So these replies only count for emails from before the mailbox was connected.
 */
const answered = (u: string) => `EXISTS (
  SELECT 1 FROM email_messages a INDEXED BY email_messages_answers
  WHERE a.thread_id = ${u}.thread_id AND a.direction = 'outbound'
    AND a.deleted_at IS NULL AND NOT a.is_automatic AND a.received_at >= ${u}.received_at
    AND (a.arrived_at IS NOT NULL OR ${u}.arrived_at IS NULL))`;

const waitingEmail = (u: string) =>
  `${unreadEmail(u)} AND NOT ${u}.is_automatic AND NOT ${answered(u)}`;
const FROM_CUSTOMER =
  "EXISTS (SELECT 1 FROM contacts WHERE id = u.contact_id AND deleted_at IS NULL)";
const HAS_MAILBOX = "EXISTS (SELECT 1 FROM email_accounts WHERE deleted_at IS NULL)";

function waitingEmails(db: Db): WaitingReply[] {
  const customers = newestEmails(db, FROM_CUSTOMER, MAX_EMAILS);
  const others = newestEmails(db, `NOT ${FROM_CUSTOMER}`, MAX_EMAILS - customers.length);
  return [...customers, ...others].map((email) => ({ ...email, kind: "email" }));
}

/** Returns the newest emails that wait, at most one of each conversation. */
const newestEmails = (db: Db, condition: string, limit: number) =>
  db.all<Omit<WaitingReply, "kind">>(
    `SELECT u.thread_id AS thread, coalesce(nullif(u.from_name, ''), u.from_address) AS who, u.subject AS what,
       u.received_at AS at
     FROM email_messages u INDEXED BY email_messages_waiting
     WHERE ${waitingEmail("u")} AND ${condition}
       AND NOT EXISTS (SELECT 1 FROM email_messages l WHERE l.thread_id = u.thread_id AND ${waitingEmail("l")}
         AND (l.received_at, l.id) > (u.received_at, u.id))
       AND ${HAS_MAILBOX}
     ORDER BY u.received_at DESC, u.id DESC LIMIT ${limit}`,
  );

/** Also finds unread emails that need no reply, such as automatic ones. */
export const hasUnreadEmails = (db: Db): boolean =>
  db.get(
    `SELECT 1 FROM email_messages u INDEXED BY email_messages_waiting
     WHERE ${unreadEmail("u")} AND ${HAS_MAILBOX} LIMIT 1`,
  ) !== undefined;

const MAX_CALLS = 40;

/** Returns the newest voicemails, and messages that callers have left with Ilvy. */
export function callerMessages(db: Db): CallerMessage[] {
  const preview = (text: string) => `substr(${text}, 1, ${MAX_PREVIEW_LENGTH + 1}) AS what`;
  const contactOf = (call: string) =>
    `LEFT JOIN contacts p ON p.id = ${call}.contact_id AND p.deleted_at IS NULL`;
  return db
    .all<Omit<CallerMessage, "who"> & { name: string; number: string | null }>(
      `SELECT 'voicemail' AS kind, c.id, ${contactName("p")} AS name, c.from_number AS number,
         ${preview("nullif(c.transcription_text, '[UNAVAILABLE]')")}, c.started_at AS at
       FROM calls c INDEXED BY calls_waiting ${contactOf("c")} WHERE c.is_waiting = 1 AND c.deleted_at IS NULL
       UNION ALL
       SELECT 'ilvy', a.id, ${contactName("p")}, a.phone_number, ${preview("a.summary")}, a.started_at
       FROM ai_calls a INDEXED BY ai_calls_waiting ${contactOf("a")} WHERE a.is_waiting = 1 AND a.deleted_at IS NULL
       ORDER BY at DESC LIMIT ${MAX_CALLS}`,
    )
    .map(({ name, number, ...message }) => ({
      ...message,
      who: name || formatPhone(number) || null,
    }));
}
