/** Steps that send texts and emails. These pass the same checks as all messages (`sending/gate.ts`). */
import type { StepConfig } from "../../../domain/api/workflows.ts";
import { typedToHtml } from "../../../domain/email-design/html/typed-lines.ts";
import { fillEmailHtml } from "../../../domain/email-design/merge.ts";
import { firstRecipientAddress } from "../../../domain/email-text.ts";
import { hasOwnFirstName } from "../../../domain/names.ts";
import { formatPhone } from "../../../domain/phone.ts";
import type { TemplateOptions } from "../../../domain/placeholders.ts";
import { htmlIn } from "../../../domain/workflows/actions.ts";
import type { RunValues } from "../../../domain/workflows/variables.ts";
import { emailToSend, textToSend } from "../../actions.ts";
import { zoneOfGuest } from "../../calendar/guests.ts";
import { check } from "../../core/http/read.ts";
import { Refusal, refuse } from "../../core/refusal.ts";
import type { Tx } from "../../core/store/account.ts";
import type { About } from "../../core/store/messages.ts";
import { htmlToText } from "../../email/html.ts";
import { writeEmail } from "../../email/write.ts";
import { mayAnswer } from "../../sending/gate.ts";
import { optOutRefusal } from "../../sending/recheck.ts";
import { forStranger } from "../../sending/strangers.ts";
import { writeText } from "../../texts/composing.ts";
import { textById } from "../../texts/texts.ts";
import { answersSender, isByStranger, startedByAutomaticEmail } from "../causes.ts";
import { hasMissedDay, messageDeadline, TOO_LATE } from "../deadlines.ts";
import { nameTooLate } from "../left-out.ts";
import type { Outcome } from "../runs.ts";
import { aboutRun } from "../sent-messages.ts";
import {
  ANSWERED_ENOUGH,
  clockTime,
  done,
  fill,
  inWords,
  type StepAction,
  type StepContext,
  skipped,
} from "./context.ts";
import { type Recipient, recipientFor } from "./recipient.ts";

const ANSWERS_PROGRAM =
  "Left out: their email was written by a program, such as an automatic reply.";

interface MessageContext extends StepContext, Recipient {
  about: About;
  templateOptions: TemplateOptions;
}

/** If somebody can't or mustn't get the message, the step is skipped, and the workflow hasn't failed. */
const messageStep =
  (channel: "text" | "email", write: (writing: MessageContext) => Outcome): StepAction =>
  (context) => {
    const { run, values } = context;
    const recipient = recipientFor(context, channel);
    if (typeof recipient === "string") return skipped(recipient);
    const isForStranger = isByStranger(context.tx, run, recipient.isGiven ? {} : values.contact);
    const tx = isForStranger ? forStranger(context.tx) : context.tx;
    const isAnswer = answersSender(tx, run, values.contact, recipient.to);
    const until = messageDeadline(tx, run, isAnswer);
    const isForYesterday = channel === "text" && hasMissedDay(tx, run, recipient.to, run.due_at);
    if (until <= tx.now || isForYesterday) {
      const refusal = optOutRefusal(tx, { channel, to: recipient.to, isByWorkflow: true });
      if (refusal) return skipped(refusal.message);
      nameTooLate(context.tx, run, context.step);
      return skipped(TOO_LATE);
    }
    if (isAnswer && startedByAutomaticEmail(tx, run)) return skipped(ANSWERS_PROGRAM);
    if (isAnswer && !mayAnswer(tx, recipient.to)) return skipped(ANSWERED_ENOUGH);
    try {
      const named = recipient.contact_id ? withoutFalseFirstName(values) : values;
      const templateOptions = inWords(tx, named, zoneOf(context, recipient));
      const words = (name: keyof StepConfig) =>
        fill(`${context.config[name] ?? ""}`, values, templateOptions);
      return write({
        ...context,
        ...recipient,
        tx,
        about: aboutRun(context, recipient, until),
        templateOptions,
        words,
      });
    } catch (error) {
      const { code, message } = error as Refusal;
      const isLeftOut = code === "CONTACT_OPTED_OUT" || code === "RATE_LIMITED";
      if (error instanceof Refusal && isLeftOut) return skipped(message);
      throw error;
    }
  };

/**
 * Contacts without a name are called by the first part of their address, and lists call some "Mrs". Messages don't greet
 * them by it.
 */
function withoutFalseFirstName(values: RunValues): RunValues {
  if (hasOwnFirstName(values.contact)) return values;
  const full_name = values.contact.last_name ? values.contact.full_name : "";
  const contact = { ...values.contact, first_name: "", full_name };
  return { ...values, contact, entity: values.entity === values.contact ? contact : values.entity };
}

const zoneOf = ({ tx, run }: StepContext, { contact_id }: Recipient): string | undefined =>
  run.entity_type === "task" && run.entity_id && contact_id
    ? zoneOfGuest(tx, run.entity_id, contact_id)
    : undefined;

export const sendText = messageStep("text", ({ tx, to, contact_id, about, words }) => {
  const draft = check(textToSend, { to, body: words("body"), contact_id }, "INVALID_BODY");
  const message_id = writeText(tx, { ...draft, about }, tx.now);
  const message = textById(tx, message_id);
  if (message.status === "local") {
    throw refuse("NO_PHONE_NUMBER", message.error_message ?? "This text can't be sent.");
  }
  return done(
    `To ${formatPhone(message.to_number)}${sendTimeNote(tx, message.scheduled_send_at, about)}`,
    {
      message_id,
      segments: message.segments,
      status: message.status,
      to: message.to_number,
      contact_id: message.contact_id,
    },
  );
});

export const sendEmail = messageStep("email", (context) => {
  const { tx, config, values, to, contact_id, about } = context;
  const subject = context.words("subject").replace(/\s+/g, " ");
  const body_html = htmlOf(context);
  const given = {
    to: to.split(/[,;]/).flatMap((address) => {
      const email = firstRecipientAddress(address) ?? address.trim();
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
  return done(`To ${sent?.people ?? to}${sendTimeNote(tx, sent?.scheduled_send_at, about)}`, {
    message_id,
    rfc_message_id: sent?.header_id,
    to,
    subject,
    contact_id,
  });
});

const htmlOf = ({ config, templateOptions }: MessageContext): string =>
  fillEmailHtml(typedToHtml(htmlIn(config)), {}, templateOptions);

function sendTimeNote(tx: Tx, dueAt: string | null | undefined, { until }: About): string {
  if (!dueAt || dueAt <= tx.now) return "";
  const time = clockTime(tx, dueAt);
  return dueAt === until ? `, if your hours and limits allow it before ${time}` : `, at ${time}`;
}
