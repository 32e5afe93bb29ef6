/** Finds the texts and emails that wait for a reply. */
import { MAX_PREVIEW_LENGTH, type WaitingReply } from "../../domain/api/dashboard.ts";
import { formatPhone } from "../../domain/phone.ts";
import { contactName } from "../../domain/rows/sql.ts";
import type { Db } from "../core/store/sqlite.ts";
import { isKeyword } from "../texts/opt-outs.ts";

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

/** Ignores texts that were sent since, because they may be automatic reminders. */
function waitingTexts(db: Db): WaitingReply[] {
  const rows = db.all<TextRow>(
    `SELECT m.thread_key AS thread, ${contactName("c")} AS name, m.from_number,
       substr(m.body, 1, ${MAX_PREVIEW_LENGTH + 1}) AS what, m.sent_at AS at
     FROM (SELECT DISTINCT thread_key FROM sms_messages WHERE ${UNREAD}) t
     JOIN sms_messages m ON m.rowid = (
       SELECT rowid FROM sms_messages WHERE thread_key = t.thread_key AND deleted_at IS NULL
         AND direction = 'inbound'
       ORDER BY sent_at DESC, created_at DESC LIMIT 1)
     LEFT JOIN contacts c ON c.id = m.contact_id AND c.deleted_at IS NULL`,
  );
  return rows
    .filter(({ what }) => !isKeyword(what ?? ""))
    .map(({ name, from_number, ...text }) => ({
      ...text,
      kind: "sms",
      who: name || formatPhone(from_number) || null,
    }));
}

const unreadEmail = (u: string) =>
  `${u}.is_read = 0 AND ${u}.folder = 'inbox' AND ${u}.direction = 'inbound' AND ${u}.deleted_at IS NULL
     AND NOT ${u}.is_automatic`;
const FROM_CUSTOMER =
  "EXISTS (SELECT 1 FROM contacts WHERE id = u.contact_id AND deleted_at IS NULL)";

/**
 * Whether the user has replied since. A reply written in Halvery counts only if the email had been fetched by then.
 * Other email programs show all emails, so their replies always count.
 */
const ANSWERED = `EXISTS (
  SELECT 1 FROM email_messages a WHERE a.thread_id = u.thread_id AND a.direction = 'outbound'
    AND a.deleted_at IS NULL AND NOT a.is_automatic
    AND a.received_at >= iif(a.arrived_at IS NULL, coalesce(u.arrived_at, u.received_at), u.received_at))`;

function waitingEmails(db: Db): WaitingReply[] {
  const customers = newestEmails(db, FROM_CUSTOMER, MAX_EMAILS);
  const others = newestEmails(db, `NOT ${FROM_CUSTOMER}`, MAX_EMAILS - customers.length);
  return [...customers, ...others].map((email) => ({ ...email, kind: "email" }));
}

/** Returns the newest unread emails, at most one of each conversation. */
const newestEmails = (db: Db, condition: string, limit: number) =>
  db.all<Omit<WaitingReply, "kind">>(
    `SELECT u.thread_id AS thread, coalesce(nullif(u.from_name, ''), u.from_address) AS who, u.subject AS what,
       u.received_at AS at
     FROM email_messages u INDEXED BY email_messages_waiting
     WHERE ${unreadEmail("u")} AND ${condition} AND NOT ${ANSWERED}
       AND NOT EXISTS (SELECT 1 FROM email_messages l WHERE l.thread_id = u.thread_id AND ${unreadEmail("l")}
         AND (l.received_at, l.id) > (u.received_at, u.id))
       AND EXISTS (SELECT 1 FROM email_accounts WHERE deleted_at IS NULL)
     ORDER BY u.received_at DESC, u.id DESC LIMIT ${limit}`,
  );
