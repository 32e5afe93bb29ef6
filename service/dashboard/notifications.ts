/** Finds what has come in since a desktop last asked, so that it can show notifications. */
import type { MessageCursor, NewMessages } from "../../domain/api/settings.ts";
import { contactName } from "../../domain/rows/sql.ts";
import type { Account } from "../core/store/account.ts";

const MAX_ROWS = 200;
const PREVIEW_LENGTH = 200;

interface NewText {
  from: string | null;
  body: string;
  thread_key: string;
}

/** `since` is the cursor of the last reply. Without it, only a first cursor is returned. */
export function messagesSince(account: Account, since: Partial<MessageCursor>): NewMessages {
  const until = account.now().toISOString();
  // Leaves out this millisecond, because more may still come in. The next reply begins with it.
  const findNew = <Row>(from: string | undefined, sql: string): Row[] =>
    from ? account.all<Row>(`${sql} LIMIT ${MAX_ROWS}`, from, until) : [];
  const texts = findNew<NewText>(
    since.sms,
    `SELECT coalesce(nullif(${contactName("c")}, ''), m.from_number) AS "from",
       m.body, m.thread_key
     FROM sms_messages m LEFT JOIN contacts c ON c.id = m.contact_id
     WHERE m.direction = 'inbound' AND m.status IS NOT 'read' AND m.deleted_at IS NULL
       AND m.created_at >= ? AND m.created_at < ?
     ORDER BY m.created_at`,
  );
  const emails = findNew<NewMessages["email"][number]>(
    since.email,
    `SELECT coalesce(nullif(${contactName("c")}, ''), m.from_name, m.from_address)
       AS "from", m.subject
     FROM email_messages m LEFT JOIN contacts c ON c.id = m.contact_id
     WHERE m.direction = 'inbound' AND m.folder = 'inbox' AND m.is_read = 0 AND m.deleted_at IS NULL
       AND m.arrived_at >= ? AND m.arrived_at < ?
     ORDER BY m.arrived_at`,
  );
  return {
    cursor: { sms: until, email: until, calls: until },
    sms: texts.map(({ from, body, thread_key }) => ({
      from,
      preview: body.slice(0, PREVIEW_LENGTH),
      thread_key,
    })),
    email: emails,
    calls: findNew(
      since.calls,
      `SELECT coalesce(nullif(${contactName("p")}, ''), c.from_number) AS "from",
         c.status = 'voicemail' AS left_message
       FROM calls c LEFT JOIN contacts p ON p.id = c.contact_id
       WHERE c.direction = 'inbound' AND c.status IN ('missed', 'voicemail') AND c.deleted_at IS NULL
         AND c.voicemail_read_at IS NULL
         AND c.created_at >= ? AND c.created_at < ? ORDER BY c.created_at`,
    ),
    // Leaves out meetings that the user has booked.
    bookings: findNew(
      since.calls,
      `SELECT action, metadata ->> '$.name' AS name FROM activity
       WHERE user_id = (SELECT id FROM users) AND deleted_at IS NULL
         AND action IN ('booked', 'booking_rescheduled', 'booking_cancelled')
         AND (action <> 'booked' OR metadata ->> '$.by' IS NOT NULL)
         AND occurred_at >= ? AND occurred_at < ? ORDER BY occurred_at`,
    ),
    answered: findNew(
      since.calls,
      `SELECT coalesce(nullif(${contactName("p")}, ''), c.phone_number) AS "from",
         c.summary
       FROM ai_calls c LEFT JOIN contacts p ON p.id = c.contact_id
       WHERE c.direction = 'inbound' AND c.deleted_at IS NULL AND c.settled_at >= ? AND c.settled_at < ?
       ORDER BY c.settled_at`,
    ),
  };
}
