/** What the user writes: a text to one person, now or later, and one to many. */
import { z } from "zod";
import type { SentTextReply } from "../../domain/api/texts.ts";
import { contactById } from "../contacts/contacts.ts";
import type { App } from "../ground/area.ts";
import { readBody, text } from "../ground/http/read.ts";
import { faulty } from "../ground/refusal.ts";
import type { Service } from "../ground/service.ts";
import { typedPhone } from "../ground/settings/country.ts";
import type { Account, Tx } from "../ground/store/account.ts";
import type { About } from "../ground/store/messages.ts";
import type { Db } from "../ground/store/sqlite.ts";
import { mainAccount } from "../phone/connection.ts";
import { NO_NUMBER, numbersOf, senderFor } from "../phone/numbers.ts";
import { admit } from "../sending/gate.ts";
import { watchOver } from "./outcome.ts";
import { attachPictures, uploadedPictures } from "./pictures.ts";
import { sendNow } from "./sending.ts";
import { addText, contactByPhone, markRead, textById } from "./texts.ts";
import { sendAtTime } from "./waiting.ts";
import { withOptOutWords } from "./wording.ts";

/** The most that the provider takes, less the words by which to opt out. */
export const textBody = text(1_530);
export const idIfAny = text(100).nullish();
export const timeIfAny = z.iso
  .datetime({ offset: true })
  .transform((value) => new Date(value).toISOString())
  .nullish();

const toOne = z.object({
  // Chosen by who sends it, to look for the text when no reply comes.
  id: z.uuid().optional(),
  to: text(100),
  body: textBody.default(""),
  contact_id: idIfAny,
  from_number_id: idIfAny,
  scheduled_send_at: timeIfAny,
  media_ids: z.array(text(100)).max(20).default([]),
});
type ToOne = z.output<typeof toOne>;

export function composingRoutes(app: App, service: Service): void {
  app.post("/sms-messages", async (c) => {
    const reply = await textOne(service, c.var.account, await readBody(c, toOne));
    return c.json(reply satisfies SentTextReply, 201);
  });
}

async function textOne(
  service: Service,
  account: Account,
  { scheduled_send_at: sendAt, media_ids, ...draft }: ToOne,
): Promise<SentTextReply> {
  const media = uploadedPictures(account, media_ids);
  const id = account.write((tx) => writeText(tx, { ...draft, media, isPlanned: true }, sendAt));
  if (textById(account, id).status === "sending") await sendNow(service, account, id);
  const message = textById(account, id);
  const scheduled = message.status === "scheduled";
  // Whoever answers, from whichever page, has read what they answer.
  if (message.twilio_sid) account.write((tx) => markRead(tx, message.thread_key));
  return {
    message,
    media: media.map(({ content_type }, index) => ({ index, content_type })),
    sent: scheduled || message.twilio_sid !== null || message.status === "sending",
    scheduled,
  };
}

interface Draft {
  id?: string;
  to: string;
  body: string;
  contact_id?: string | null;
  from_number_id?: string | null;
  media?: ReturnType<typeof uploadedPictures>;
  /** A person chose its time, if it has one (`sending/late.ts`). */
  isPlanned?: boolean;
  /** For what goes out by itself (`sending/again.ts`). */
  about?: About;
}

/**
 * Puts down a text to one person, in the transaction that makes it necessary, and answers its id. With a time, such as
 * `tx.now`, it goes out then, however often the service ends in between; without one the caller sends it at once. Where
 * there is nothing to send it with, it stays as "local".
 */
export function writeText(tx: Tx, draft: Draft, at?: string | null): string {
  const to = typedPhone(tx, draft.to);
  if (!to) throw faulty("to", "is no phone number that can be read");
  const from = admit(tx, { channel: "text", to, at, about: draft.about });
  const sendAt = at && from;
  const { media = [] } = draft;
  if (!draft.body.trim() && media.length === 0) throw faulty("body", "is missing");

  const contactId = draft.contact_id ?? contactByPhone(tx, to)?.id ?? null;
  const contact = contactId ? contactById(tx, contactId) : null;
  const thread = contactId ? `c:${contactId}` : `p:${to}`;
  const sender = senderFor(
    tx,
    draft.from_number_id,
    contact?.preferred_twilio_number_id,
    writtenTo(tx, thread),
  );
  const problem = senderProblem(tx);
  const id = addText(tx, {
    ...(draft.id && { id: draft.id }),
    contact_id: contactId,
    direction: "outbound",
    body: withOptOutWords(tx, draft.body, thread),
    from_number: sender?.phone_number ?? null,
    to_number: to,
    status: problem ? "local" : sendAt ? "scheduled" : "sending",
    error_message: problem,
    scheduled_send_at: problem ? null : sendAt,
    created_at: ownMoment(tx),
    about: draft.about ? JSON.stringify(draft.about) : null,
    media,
  });
  attachPictures(tx, id, media);
  if (problem) return id;
  if (tx.by?.kind === "assistant") markRead(tx, textById(tx, id).thread_key);
  const isByWorkflow = tx.by?.kind === "workflow";
  const { isForStranger } = tx;
  const { isPlanned } = draft;
  if (sendAt) sendAtTime(tx, { id, isPlanned, isByWorkflow, isForStranger }, sendAt);
  else watchOver(tx, id);
  return id;
}

/** The number to which they wrote last: the answer comes from there. */
function writtenTo(tx: Tx, thread: string): string | undefined {
  const last = tx.get<{ to_number: string }>(
    `SELECT to_number FROM sms_messages WHERE thread_key = ? AND direction = 'inbound' AND deleted_at IS NULL
     ORDER BY sent_at DESC LIMIT 1`,
    thread,
  );
  return numbersOf(tx).find(({ phone_number }) => phone_number === last?.to_number)?.id;
}

/** Why no text could go out; null when one can. */
export function senderProblem(db: Db): string | null {
  if (!senderFor(db)) return NO_NUMBER;
  if (mainAccount(db)) return null;
  return "Connect your Twilio account in Settings → Phone numbers first.";
}

/** A moment that no other conversation's text has: equal ones mean a bulk send. */
export function ownMoment(tx: Tx): string {
  const isTaken = (time: string) =>
    tx.get("SELECT id FROM sms_messages WHERE created_at = ? AND direction = 'outbound'", time);
  let moment = Date.parse(tx.now);
  while (isTaken(new Date(moment).toISOString())) moment++;
  return new Date(moment).toISOString();
}
