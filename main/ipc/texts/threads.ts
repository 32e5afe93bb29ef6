import type { SmsThread } from "../../../bridge/contract/texts.ts";
import { JsonText } from "../../../bridge/json-text.ts";
import { lastTenDigits } from "../../../domain/rows/sql.ts";
import { readList } from "../records/read.ts";

/** The last text of each conversation. SQLite finds it by an index alone. */
const LAST_TEXTS = `
  SELECT (
    SELECT rowid FROM sms_messages WHERE thread_key = t.thread_key AND deleted_at IS NULL
    ORDER BY sent_at DESC, created_at DESC LIMIT 1) AS place
  FROM (SELECT DISTINCT thread_key FROM sms_messages WHERE deleted_at IS NULL) t
  ORDER BY (
    SELECT max(sent_at) FROM sms_messages WHERE thread_key = t.thread_key AND deleted_at IS NULL) DESC`;

const inSameThread = (as: string) => `${as}.thread_key = m.thread_key AND ${as}.deleted_at IS NULL`;
const RECEIVED = `FROM sms_messages i WHERE ${inSameThread("i")} AND i.direction = 'inbound'`;

/**
 * Received texts, and those that come neither from a campaign nor from a bulk send, whose texts all have the
 * same `created_at`.
 */
const PERSONAL = `FROM sms_messages s WHERE ${inSameThread("s")} AND (s.direction = 'inbound' OR (
  NOT EXISTS (SELECT 1 FROM campaign_messages WHERE outside_id = s.twilio_sid AND +channel = 'sms')
  AND NOT EXISTS (
    SELECT 1 FROM sms_messages o
    WHERE o.direction = 'outbound' AND o.created_at = s.created_at AND o.thread_key <> s.thread_key)))`;

const OTHER_NUMBER = "nullif(trim(iif(m.direction = 'inbound', m.from_number, m.to_number)), '')";
const CONTACT_NUMBERS = "substr(c.phone_digits, -10), substr(c.phone_secondary_digits, -10)";

const THREAD: { [Name in keyof SmsThread]: string } = {
  thread_key: "m.thread_key",
  contact_id: "m.contact_id",
  first_name: "c.first_name",
  last_name: "c.last_name",
  avatar_color: "c.avatar_color",
  // Contacts may have two numbers. Show the one of the conversation if it belongs to the contact.
  phone: `CASE WHEN ${lastTenDigits(OTHER_NUMBER)} IN (${CONTACT_NUMBERS}) THEN ${OTHER_NUMBER} ELSE coalesce(
    iif(c.primary_phone = 'phone_secondary', nullif(c.phone_secondary, ''), NULL),
    nullif(c.phone, ''), nullif(c.phone_secondary, ''), ${OTHER_NUMBER}) END`,
  last_body: "m.body",
  last_direction: "m.direction",
  last_sent_at: "m.sent_at",
  last_arrival: `(SELECT max(a.created_at) FROM sms_messages a WHERE ${inSameThread("a")})`,
  unread_count: `(SELECT count(*) ${RECEIVED} AND i.status IS NOT 'read')`,
  // Often the last text already tells, so the others needn't be searched.
  has_inbound: `m.direction = 'inbound' OR EXISTS (SELECT 1 ${RECEIVED})`,
  // A reply makes the conversation personal, even if all sent texts are from bulk sends.
  is_mass: `m.direction <> 'inbound' AND NOT EXISTS (SELECT 1 ${PERSONAL})`,
};

export async function listThreads(): Promise<JsonText<SmsThread[]>> {
  const [threads, threadsWithoutMass] = await Promise.all([
    readThreads(THREAD),
    readThreads({ ...THREAD, is_mass: "0" }),
  ]);
  return new JsonText(async (take, unneeded) => {
    try {
      await threads.read(take, unneeded);
    } catch (error) {
      if (unneeded?.aborted) throw error;
      console.warn(
        "[sms] campaign/Bulk detection failed; listing every thread as a conversation:",
        (error as Error).message,
      );
      await threadsWithoutMass.read(take, unneeded);
    }
  }, threads.names);
}

const readThreads = (fields: typeof THREAD) =>
  readList<SmsThread>(
    {
      table: "sms_messages",
      as: "m",
      joins: "LEFT JOIN contacts c ON c.id = m.contact_id AND c.deleted_at IS NULL",
      fields,
    },
    { sql: LAST_TEXTS, args: [] },
  );
