/** Steps that write to somebody. The messages wait for their hours, and go out like all others (`sending/gate.ts`). */
import { escapeHtml, firstRecipientAddress } from "../../../domain/email-text.ts";
import { fillLetter } from "../../../domain/letter/merge.ts";
import { formatPhone, smsPhoneOf } from "../../../domain/phone.ts";
import { htmlIn } from "../../../domain/workflows/actions.ts";
import { act } from "../../actions.ts";
import { htmlToText } from "../../email/html.ts";
import { Refusal, refuse } from "../../ground/refusal.ts";
import { mayAnswer } from "../../ground/sending/gate.ts";
import type { Tx } from "../../ground/store/account.ts";
import { textById } from "../../texts/texts.ts";
import { isAnswer } from "../runs.ts";
import {
  type Act,
  type Acting,
  clockTime,
  contactOf,
  done,
  ENOUGH,
  fill,
  inWords,
  NO_CONTACT,
  skipped,
} from "./acting.ts";

type PhoneOwner = Parameters<typeof smsPhoneOf>[0];

/** Who wants no messages is no fault of the workflow's. */
const unlessOptedOut =
  (send: Act): Act =>
  (acting) => {
    try {
      return send(acting);
    } catch (error) {
      if (error instanceof Refusal && error.code === "CONTACT_OPTED_OUT") {
        return skipped(error.message);
      }
      throw error;
    }
  };

export const sendText = unlessOptedOut((acting) => {
  const { tx, run, values } = acting;
  const given = acting.text("to");
  const contact_id = given ? null : contactOf(acting);
  if (!given && !contact_id) return skipped(NO_CONTACT);
  const to = given || smsPhoneOf(values.contact as PhoneOwner);
  if (!to) throw refuse("NO_PHONE_ON_CONTACT", "This contact has no phone number.");
  if (isAnswer(run) && !mayAnswer(tx, to)) return skipped(ENOUGH);
  const message_id = act(tx, "text.send", { to, body: acting.words("body"), contact_id });
  const message = textById(tx, message_id);
  if (message.status === "local") {
    throw refuse("NO_PHONE_NUMBER", message.error_message ?? "This text can't be sent.");
  }
  return done(`To ${formatPhone(message.to_number)}${later(tx, message.scheduled_send_at)}`, {
    message_id,
    segments: message.segments,
    status: message.status,
    to: message.to_number,
    contact_id: message.contact_id,
  });
});

export const sendEmail = unlessOptedOut((acting) => {
  const { tx, run, config, values } = acting;
  const given = acting.text("to");
  const contact_id = given ? null : contactOf(acting);
  if (!given && !contact_id) return skipped(NO_CONTACT);
  const to = given || String(values.contact.email ?? "");
  if (!to) throw refuse("INVALID_BODY", "This contact has no email address.");
  if (isAnswer(run) && !mayAnswer(tx, to)) return skipped(ENOUGH);
  const subject = acting.words("subject").replace(/\s+/g, " ");
  const body_html = htmlOf(acting);
  const message_id = act(tx, "email.send", {
    to: to.split(/[,;]/).flatMap((one) => {
      const email = firstRecipientAddress(one) ?? one.trim();
      return email ? [{ email }] : [];
    }),
    subject,
    body_html,
    body_text: htmlToText(body_html),
    from_name: fill(config.from_name ?? "", values) || null,
    contact_id,
  });
  const sent = tx.get<{ header_id: string; scheduled_send_at: string; people: string }>(
    `SELECT header_id, scheduled_send_at,
       (SELECT group_concat(value ->> 'email', ', ') FROM json_each(to_json)) AS people
     FROM email_messages WHERE id = ?`,
    message_id,
  );
  return done(`To ${sent?.people ?? to}${later(tx, sent?.scheduled_send_at)}`, {
    message_id,
    rfc_message_id: sent?.header_id,
    to,
    subject,
    contact_id,
  });
});

/** A text without any tag keeps its lines. */
function htmlOf({ tx, config, values }: Acting): string {
  const typed = htmlIn(config);
  const html = /<\w/.test(typed) ? typed : escapeHtml(typed).replace(/\r?\n/g, "<br>");
  return fillLetter(html, {}, inWords(tx, values));
}

/** Outside the hours of workflows, or above what they may send in a day. */
const later = (tx: Tx, dueAt: string | null | undefined): string =>
  dueAt && dueAt > tx.now ? `, at ${clockTime(tx, dueAt)}` : "";
