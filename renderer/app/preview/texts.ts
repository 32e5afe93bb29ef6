import type {
  ScheduledSms,
  SmsOptOut,
  SmsTemplate,
  SmsThread,
} from "../../../bridge/contract/texts.ts";
import type { ImportPreview, NumberOffer, TwilioNumber } from "../../../domain/api/phone.ts";
import { type SmsMessage, type TextStatus, TOO_LATE } from "../../../domain/api/texts.ts";
import { MINUTE_MS } from "../../../domain/durations.ts";
import { contacts, daysFromNow, fromNow } from "./records.ts";

const SHOP_NUMBER = "+12895550100";
const stored = { created_at: daysFromNow(-90), updated_at: daysFromNow(-90) };

const number = (id: string, phone_number: string, label: string, position: number) => ({
  ...stored,
  id,
  user_id: "u1",
  phone_number,
  label,
  is_default: position === 1 ? (1 as const) : (0 as const),
  position,
  voice_enabled: 0 as const,
  voice_default: 0 as const,
  ilvy_answers_inbound: 0 as const,
  voicemail_greeting_text: null,
  voicemail_greeting_url: null,
  frontdesk_managed: 0 as const,
  problem: null,
});
export const numbers: TwilioNumber[] = [
  number("n1", SHOP_NUMBER, "Main line", 1),
  number("n2", "+12895550101", "Outreach", 2),
];

type TextRow = [minutesAgo: number, body: string, status?: TextStatus, error?: string];

/** Messages with a status are from the shop, the others from the customer. */
const CONVERSATIONS: [contact: number, texts: TextRow[]][] = [
  [
    1,
    [
      [2880, "Would Thursday at ten suit you for the site visit?", "delivered"],
      [2790, "Let me check with the builder."],
      [15, "Thursday at ten works. See you then!"],
    ],
  ],
  [
    3,
    [
      [5900, "Hi Callum, the oak samples are in. Drop by whenever it suits you.", "delivered"],
      [5700, "Great, is Saturday morning fine?"],
      [5690, "Saturday is fine, we are here from nine to one.", "delivered"],
      [45, "Bringing my partner along, she has opinions about stain colours."],
    ],
  ],
  [5, [[180, "Your shelves are ready. Shall we deliver on Tuesday?", "sent"]]],
  [
    6,
    [
      [1500, "Thanks for calling, Liam. The quote is in your inbox.", "delivered"],
      [1440, "Did it arrive?", "undelivered", "The phone is switched off or out of reach."],
    ],
  ],
];

const toMessage = (
  contact: number,
  index: number,
  [ago, body, status, error]: TextRow,
): SmsMessage => {
  const theirs = contacts[contact]?.phone ?? null;
  const at = fromNow(-ago * MINUTE_MS);
  return {
    id: `m${contact}-${index}`,
    user_id: "u1",
    thread_key: `c:c${contact}`,
    contact_id: `c${contact}`,
    direction: status ? "outbound" : "inbound",
    body,
    from_number: status ? SHOP_NUMBER : theirs,
    to_number: status ? theirs : SHOP_NUMBER,
    twilio_sid: `SM${contact}${index}`,
    status: status ?? "read",
    error_code: error ? "30003" : null,
    error_message: error ?? null,
    segments: 1,
    sent_at: at,
    scheduled_send_at: null,
    media_json: null,
    created_at: at,
    updated_at: at,
  };
};

/** Newest first. */
const texts: SmsMessage[] = CONVERSATIONS.flatMap(([contact, rows]) =>
  rows.map((row, index) => toMessage(contact, index, row)),
).sort((a, b) => b.sent_at.localeCompare(a.sent_at));

export const textsOf = (
  filter?: string | { threadKey?: string; contactId?: string },
): SmsMessage[] => {
  const { threadKey, contactId } =
    typeof filter === "string" ? { threadKey: filter } : (filter ?? {});
  return texts.filter(
    (text) =>
      (!threadKey || text.thread_key === threadKey) &&
      (!contactId || text.contact_id === contactId),
  );
};

export const threads: SmsThread[] = CONVERSATIONS.flatMap(([n]) => {
  const [last, ...earlier] = textsOf({ threadKey: `c:c${n}` });
  const contact = contacts[n];
  if (!last || !contact) return [];
  const isAnswered = [last, ...earlier].some(({ direction }) => direction === "inbound");
  return {
    thread_key: last.thread_key,
    contact_id: contact.id,
    first_name: contact.first_name,
    last_name: contact.last_name,
    avatar_color: contact.avatar_color,
    phone: contact.phone,
    last_body: last.body,
    last_direction: last.direction,
    last_sent_at: last.sent_at,
    last_arrival: last.sent_at,
    unread_count: n === 3 ? 1 : 0,
    has_inbound: isAnswered ? (1 as const) : (0 as const),
    is_mass: 0 as const,
  };
}).sort((a, b) => b.last_sent_at.localeCompare(a.last_sent_at));

export const scheduled: ScheduledSms[] = [
  {
    id: "m-late",
    thread_key: "c:c4",
    to_number: contacts[4]?.phone ?? null,
    body: "See you in an hour!",
    scheduled_send_at: daysFromNow(-1),
    created_at: daysFromNow(-2),
    error_message: TOO_LATE,
  },
  {
    id: "m-later",
    thread_key: "c:c5",
    to_number: contacts[5]?.phone ?? null,
    body: "Hi Isabelle, we arrive tomorrow between eight and nine.",
    scheduled_send_at: daysFromNow(1),
    created_at: daysFromNow(-1),
    error_message: null,
  },
];

export const templates: SmsTemplate[] = [
  ["st1", "On our way", "Hi {{first_name|there}}, we are on our way and with you in half an hour."],
  [
    "st2",
    "Quote sent",
    "Hi {{first_name}}, your quote is in your inbox. Any questions? {{my_name}}",
  ],
].map(([id = "", name = "", body = ""]) => ({ ...stored, id, name, body }));

export const optouts: SmsOptOut[] = [
  {
    phone_number: "+14165550199",
    contact_id: null,
    contact_name: null,
    opted_out_at: daysFromNow(-12),
    source: "stop_keyword",
  },
];

const offer = (phone_number: string, locality: string): NumberOffer => ({
  phone_number,
  locality,
  region: "ON",
  capabilities: { SMS: true, MMS: true, voice: true },
});
export const offers = [offer("+12895550142", "Hamilton"), offer("+12895550143", "Burlington")];

export const importable: ImportPreview = {
  account_friendly_name: "Northfield Joinery",
  subaccounts_found: 0,
  numbers: numbers.map(({ id, phone_number, label }) => ({
    sid: `PN${id}`,
    phone_number,
    friendly_name: label ?? "",
    account_sid: "AC1",
    account_friendly_name: "Northfield Joinery",
    claim_status: "claimed_by_you" as const,
    claimed_by_email: null,
  })),
};
