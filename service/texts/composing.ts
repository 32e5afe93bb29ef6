/** Texts to one person, now or later. */
import { z } from "zod";
import type { SentTextReply } from "../../domain/api/texts.ts";
import { contactById } from "../contacts/contacts.ts";
import type { App } from "../core/area.ts";
import { readBody, text } from "../core/http/read.ts";
import { refuseField } from "../core/refusal.ts";
import type { Service } from "../core/service.ts";
import { typedPhone } from "../core/settings/country.ts";
import type { Account, Tx } from "../core/store/account.ts";
import type { About } from "../core/store/messages.ts";
import type { Db } from "../core/store/sqlite.ts";
import { mainAccount } from "../phone/connection.ts";
import { NO_NUMBER, numbersOf, senderFor } from "../phone/numbers.ts";
import { admit } from "../sending/gate.ts";
import { traceLater } from "./outcome.ts";
import { attachPictures, uploadedPictures } from "./pictures.ts";
import { sendNow } from "./sending.ts";
import { addText, contactByPhone, textById } from "./texts.ts";
import { sendAtTime } from "./waiting.ts";
import { withOptOutWords } from "./wording.ts";

/** The provider's limit, less room for the opt-out words. */
export const textBody = text(1_530);
export const idIfAny = text(100).nullish();
export const timeIfAny = z.iso
  .datetime({ offset: true })
  .transform((value) => new Date(value).toISOString())
  .nullish();

const textRequest = z.object({
  // Chosen by the desktop, which looks for the text by this id if the reply is lost.
  id: z.uuid().optional(),
  to: text(100),
  body: textBody.default(""),
  contact_id: idIfAny,
  from_number_id: idIfAny,
  scheduled_send_at: timeIfAny,
  media_ids: z.array(text(100)).max(20).default([]),
});
type TextRequest = z.output<typeof textRequest>;

export function composingRoutes(app: App, service: Service): void {
  app.post("/sms-messages", async (c) => {
    const reply = await sendText(service, c.var.account, await readBody(c, textRequest));
    return c.json(reply satisfies SentTextReply, 201);
  });
}

async function sendText(
  service: Service,
  account: Account,
  { scheduled_send_at: sendAt, media_ids, ...draft }: TextRequest,
): Promise<SentTextReply> {
  const media = uploadedPictures(account, media_ids);
  const id = account.write((tx) => writeText(tx, { ...draft, media, isPlanned: true }, sendAt));
  if (textById(account, id).status === "sending") await sendNow(service, account, id);
  const message = textById(account, id);
  const scheduled = message.status === "scheduled";
  return {
    message,
    media: media.map(({ content_type }, index) => ({ index, content_type })),
    sent: scheduled || message.twilio_sid !== null || message.status === "sending",
    scheduled,
  };
}

interface OutgoingText {
  id?: string;
  to: string;
  body: string;
  contact_id?: string | null;
  from_number_id?: string | null;
  media?: ReturnType<typeof uploadedPictures>;
  /** A person chose the time (`sending/missed-times.ts`). */
  isPlanned?: boolean;
  /** The record that an automatic text is about (`sending/recheck.ts`). */
  about?: About;
}

/**
 * Writes a text to one person, and returns its id. With a time, such as `tx.now`, a job sends it then. Without one, the
 * caller sends it at once. If there is no number to send it from, its status is "local".
 */
export function writeText(tx: Tx, draft: OutgoingText, at?: string | null): string {
  const to = typedPhone(tx, draft.to);
  if (!to) throw refuseField("to", "is no phone number that can be read");
  const allowedAt = admit(tx, { channel: "text", to, at, about: draft.about });
  const sendAt = at && allowedAt;
  const { media = [] } = draft;
  if (!draft.body.trim() && media.length === 0) throw refuseField("body", "is missing");

  const contactId = draft.contact_id ?? contactByPhone(tx, to)?.id ?? null;
  const contact = contactId ? contactById(tx, contactId) : null;
  const thread = contactId ? `c:${contactId}` : `p:${to}`;
  const sender = senderFor(
    tx,
    draft.from_number_id,
    contact?.preferred_twilio_number_id,
    replyNumber(tx, thread),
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
    created_at: uniqueTime(tx),
    about: draft.about ? JSON.stringify(draft.about) : null,
    media,
  });
  attachPictures(tx, id, media);
  if (problem) return id;
  const isByWorkflow = tx.by?.kind === "workflow";
  const { isForStranger } = tx;
  const { isPlanned } = draft;
  if (sendAt) sendAtTime(tx, { id, isPlanned, isByWorkflow, isForStranger }, sendAt);
  else traceLater(tx, id);
  return id;
}

/** Returns the number to which this person wrote last. */
function replyNumber(tx: Tx, thread: string): string | undefined {
  const last = tx.get<{ to_number: string }>(
    `SELECT to_number FROM sms_messages WHERE thread_key = ? AND direction = 'inbound' AND deleted_at IS NULL
     ORDER BY sent_at DESC LIMIT 1`,
    thread,
  );
  return numbersOf(tx).find(({ phone_number }) => phone_number === last?.to_number)?.id;
}

export function senderProblem(db: Db): string | null {
  if (!senderFor(db)) return NO_NUMBER;
  if (mainAccount(db)) return null;
  return "Connect your Twilio account in Settings → Phone numbers first.";
}

/** Returns a time that no other outgoing text has, because texts with equal times are a bulk send. */
export function uniqueTime(tx: Tx): string {
  const isTaken = (time: string) =>
    tx.get("SELECT id FROM sms_messages WHERE created_at = ? AND direction = 'outbound'", time);
  let moment = Date.parse(tx.now);
  while (isTaken(new Date(moment).toISOString())) moment++;
  return new Date(moment).toISOString();
}
