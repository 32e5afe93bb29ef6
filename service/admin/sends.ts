/** Counts the waiting, sent and failed messages of an account. */
import type { SendFigures } from "../../domain/api/admin.ts";
import type { Db } from "../core/store/sqlite.ts";

type Kind = "sms" | "email";

const SEND_JOBS = { sms: "'texts.send', 'texts.bulk'", email: "'email.send', 'email.bulk'" };

/** Texts of campaigns are stored with the other texts. Emails of campaigns have a table of their own. */
const LAST_SENT = {
  sms: `SELECT sent_at AS at FROM sms_messages
    WHERE direction = 'outbound' AND status IN ('queued', 'sent', 'delivered') AND sent_at IS NOT NULL ORDER BY created_at DESC LIMIT 1`,
  email: `SELECT max(at) AS at FROM (
    SELECT * FROM (SELECT sent_at AS at FROM email_messages WHERE folder = 'sent' AND deleted_at IS NULL
      ORDER BY received_at DESC LIMIT 1)
    UNION ALL SELECT max(sent_at) FROM campaign_messages WHERE channel = 'email')`,
};

/** These conditions repeat those of the indexes, so that SQLite uses them. */
const FAILED_SENDS = {
  sms: `SELECT at FROM (
    SELECT id, coalesce(sent_at, created_at) AS at FROM sms_messages
    WHERE direction = 'outbound' AND status = 'failed' AND created_at >= ?1
    UNION SELECT id, sent_at FROM sms_messages
    WHERE user_id = (SELECT id FROM users) AND status = 'failed' AND sent_at >= ?1)`,
  email: `SELECT updated_at AS at FROM email_messages
    WHERE folder IN ('drafts', 'scheduled', 'outbox-failed') AND deleted_at IS NULL
      AND folder = 'outbox-failed' AND updated_at >= ?1`,
};

export function countQueued(db: Db, kind: Kind): number {
  const row = db.get<{ count: number }>(
    `SELECT (SELECT count(*) FROM jobs WHERE kind IN (${SEND_JOBS[kind]})) + (
       SELECT count(*) FROM campaigns c JOIN campaign_recipients r ON r.campaign_id = c.id
       WHERE c.status = 'sending' AND c.channel = ? AND c.deleted_at IS NULL
         AND r.due_at IS NOT NULL AND r.deleted_at IS NULL) AS count`,
    kind,
  );
  return row?.count ?? 0;
}

export const failedByDay = (db: Db, since: string): { day: string; count: number }[] =>
  db.all(
    `SELECT substr(at, 1, 10) AS day, count(*) AS count
     FROM (${FAILED_SENDS.sms} UNION ALL ${FAILED_SENDS.email}) GROUP BY day`,
    since,
  );

export const sendFigures = (db: Db, kind: Kind, since: string): SendFigures => ({
  queued: countQueued(db, kind),
  failed:
    db.get<{ count: number }>(`SELECT count(*) AS count FROM (${FAILED_SENDS[kind]})`, since)
      ?.count ?? 0,
  last_sent_at: db.get<{ at: string | null }>(LAST_SENT[kind])?.at ?? null,
});
