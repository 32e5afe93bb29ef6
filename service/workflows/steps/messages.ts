/** Steps that write to somebody. The messages wait for their hours, and go out like all others (`sending/gate.ts`). */
import type { StepConfig } from "../../../domain/api/workflows.ts";
import { escapeHtml, firstRecipientAddress } from "../../../domain/email-text.ts";
import { fillLetter } from "../../../domain/letter/merge.ts";
import { formatPhone } from "../../../domain/phone.ts";
import type { TemplateOptions } from "../../../domain/placeholders.ts";
import { htmlIn } from "../../../domain/workflows/actions.ts";
import { emailToSend, textToSend } from "../../actions.ts";
import { zoneOfGuest } from "../../calendar/guests.ts";
import { htmlToText } from "../../email/html.ts";
import { writeEmail } from "../../email/write.ts";
import { check } from "../../ground/http/read.ts";
import { Refusal, refuse } from "../../ground/refusal.ts";
import type { Tx } from "../../ground/store/account.ts";
import type { About } from "../../ground/store/messages.ts";
import { mayAnswer } from "../../sending/gate.ts";
import { forStranger } from "../../sending/strangers.ts";
import { writeText } from "../../texts/composing.ts";
import { textById } from "../../texts/texts.ts";
import { goesBack, isByStranger } from "../causes.ts";
import { TOO_LATE, untilFor } from "../late.ts";
import type { Outcome } from "../runs.ts";
import { aboutRun } from "../sent.ts";
import {
  type Act,
  type Acting,
  clockTime,
  done,
  ENOUGH,
  fill,
  inWords,
  skipped,
} from "./acting.ts";
import { type Whom, whomFor } from "./whom.ts";

interface Writing extends Acting, Whom {
  about: About;
  /** What is filled in, in words for who gets it. */
  reading: TemplateOptions;
}

/** Who can't or shan't get a message is no fault of the workflow's. */
const writing =
  (channel: "text" | "email", write: (writing: Writing) => Outcome): Act =>
  (acting) => {
    const { run, values } = acting;
    const whom = whomFor(acting, channel);
    if (typeof whom === "string") return skipped(whom);
    const isForStranger = isByStranger(acting.tx, run, whom.isGiven ? {} : values.contact);
    const tx = isForStranger ? forStranger(acting.tx) : acting.tx;
    const isAnswer = goesBack(tx, run, values.contact, whom.to);
    const until = untilFor(tx, run, isAnswer);
    if (until <= tx.now) return skipped(TOO_LATE);
    if (isAnswer && !mayAnswer(tx, whom.to)) return skipped(ENOUGH);
    try {
      const reading = inWords(tx, values, zoneOf(acting, whom));
      const words = (name: keyof StepConfig) =>
        fill(`${acting.config[name] ?? ""}`, values, reading);
      return write({
        ...acting,
        ...whom,
        tx,
        about: aboutRun(acting, whom, until),
        reading,
        words,
      });
    } catch (error) {
      const { code, message } = error as Refusal;
      const isLeftOut = code === "CONTACT_OPTED_OUT" || code === "RATE_LIMITED";
      if (error instanceof Refusal && isLeftOut) return skipped(message);
      throw error;
    }
  };

/** Of who is expected at the appointment that the run is about. */
const zoneOf = ({ tx, run }: Acting, { contact_id }: Whom): string | undefined =>
  run.entity_type === "task" && run.entity_id && contact_id
    ? zoneOfGuest(tx, run.entity_id, contact_id)
    : undefined;

export const sendText = writing("text", ({ tx, to, contact_id, about, words }) => {
  const draft = check(textToSend, { to, body: words("body"), contact_id }, "INVALID_BODY");
  const message_id = writeText(tx, { ...draft, about }, tx.now);
  const message = textById(tx, message_id);
  if (message.status === "local") {
    throw refuse("NO_PHONE_NUMBER", message.error_message ?? "This text can't be sent.");
  }
  return done(
    `To ${formatPhone(message.to_number)}${later(tx, message.scheduled_send_at, about)}`,
    {
      message_id,
      segments: message.segments,
      status: message.status,
      to: message.to_number,
      contact_id: message.contact_id,
    },
  );
});

export const sendEmail = writing("email", (acting) => {
  const { tx, config, values, to, contact_id, about } = acting;
  const subject = acting.words("subject").replace(/\s+/g, " ");
  const body_html = htmlOf(acting);
  const given = {
    to: to.split(/[,;]/).flatMap((one) => {
      const email = firstRecipientAddress(one) ?? one.trim();
      return email ? [{ email }] : [];
    }),
    subject,
    body_html,
    body_text: htmlToText(body_html),
    from_name: fill(config.from_name ?? "", values).replace(/\s+/g, " ") || null,
    contact_id,
  };
  const message_id = writeEmail(tx, { ...check(emailToSend, given, "INVALID_BODY"), about });
  const sent = tx.get<{ header_id: string; scheduled_send_at: string; people: string }>(
    `SELECT header_id, scheduled_send_at,
       (SELECT group_concat(value ->> 'email', ', ') FROM json_each(to_json)) AS people
     FROM email_messages WHERE id = ?`,
    message_id,
  );
  return done(`To ${sent?.people ?? to}${later(tx, sent?.scheduled_send_at, about)}`, {
    message_id,
    rfc_message_id: sent?.header_id,
    to,
    subject,
    contact_id,
  });
});

/** A text without any tag keeps its lines. */
function htmlOf({ config, reading }: Writing): string {
  const typed = htmlIn(config);
  const html = /<\w/.test(typed) ? typed : escapeHtml(typed).replace(/\r?\n/g, "<br>");
  return fillLetter(html, {}, reading);
}

/** Outside the hours of workflows, or above what they may send in a day. */
function later(tx: Tx, dueAt: string | null | undefined, { until }: About): string {
  if (!dueAt || dueAt <= tx.now) return "";
  const time = clockTime(tx, dueAt);
  return dueAt === until ? `, if your hours and limits allow it before ${time}` : `, at ${time}`;
}
