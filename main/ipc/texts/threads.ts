/** The list of conversations by text. */
import type { SmsThread } from "../../../bridge/contract/texts.ts";
import { phoneKey, smsPhoneOf } from "../../../domain/phone.ts";
import { cloudDb } from "../../account/cloud-db.ts";

interface ThreadRow extends Omit<SmsThread, "phone"> {
  other_party: string | null;
  phone: string | null;
  phone_secondary: string | null;
  primary_phone: string | null;
}

/** Neither from a campaign nor from a bulk send, whose texts were all written at one moment. */
const IS_PERSONAL = `NOT EXISTS (SELECT 1 FROM campaign_messages WHERE outside_id = s.twilio_sid AND +channel = 'sms')
  AND NOT EXISTS (
    SELECT 1 FROM sms_messages o
    WHERE o.direction = 'outbound' AND o.created_at = s.created_at AND o.thread_key <> s.thread_key)`;

/**
 * Counted from an index alone; only the last text of each conversation is looked up. Whoever has answered is in a personal
 * one, whatever was sent.
 */
const threadsSql = (isPersonal: string) => `
  SELECT t.thread_key, m.contact_id, c.first_name, c.last_name, c.avatar_color, c.phone, c.phone_secondary,
    c.primary_phone, m.body AS last_body, m.direction AS last_direction, t.last_sent_at, t.unread_count,
    t.inbound > 0 AS has_inbound, t.inbound = 0 AND NOT EXISTS (
      SELECT 1 FROM sms_messages s WHERE s.thread_key = t.thread_key AND s.deleted_at IS NULL AND (${isPersonal})
    ) AS is_mass,
    iif(m.direction = 'inbound', m.from_number, m.to_number) AS other_party
  FROM (
    SELECT thread_key, max(sent_at) AS last_sent_at,
      sum(direction = 'inbound' AND status IS NOT 'read') AS unread_count,
      sum(direction = 'inbound') AS inbound
    FROM sms_messages WHERE deleted_at IS NULL GROUP BY thread_key) t
  JOIN sms_messages m ON m.rowid = (
    SELECT rowid FROM sms_messages
    WHERE thread_key = t.thread_key AND sent_at IS t.last_sent_at AND deleted_at IS NULL
    ORDER BY created_at DESC LIMIT 1)
  LEFT JOIN contacts c ON c.id = m.contact_id AND c.deleted_at IS NULL
  ORDER BY t.last_sent_at DESC`;

export async function listThreads(): Promise<SmsThread[]> {
  const read = (isPersonal: string) => cloudDb.raw<ThreadRow>(threadsSql(isPersonal));
  const rows = await read(IS_PERSONAL).catch((error) => {
    console.warn(
      "[sms] campaign/Bulk detection failed; listing every thread as a conversation:",
      error.message,
    );
    return read("1");
  });
  return rows.map(toSmsThread);
}

/** A contact may write from either number: the one of the conversation is shown, where it is one of theirs. */
function toSmsThread({
  other_party,
  phone,
  phone_secondary,
  primary_phone,
  ...thread
}: ThreadRow): SmsThread {
  const other = other_party?.trim();
  const isTheirs = [phone, phone_secondary].some(
    (own) => own && other && phoneKey(own) === phoneKey(other),
  );
  const usual = smsPhoneOf({ phone, phone_secondary, primary_phone });
  return { ...thread, phone: (isTheirs ? other : usual || other) || null };
}
