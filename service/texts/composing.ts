/** What the user writes: a text to one person, now or later, and one to many. */
import { z } from "zod";
import type { BulkSmsResult, SentTextReply } from "../../domain/api/texts.ts";
import { phoneKey, smsPhoneOf } from "../../domain/phone.ts";
import { daytimeFor } from "../../domain/quiet-hours.ts";
import { contactById, findContact } from "../contacts/contacts.ts";
import type { App } from "../ground/area.ts";
import { idList, readBody, text } from "../ground/http/read.ts";
import { schedule } from "../ground/jobs/jobs.ts";
import { faulty, refuse } from "../ground/refusal.ts";
import type { About } from "../ground/sending/again.ts";
import { admit, admitBulk } from "../ground/sending/gate.ts";
import { wantsNoTexts } from "../ground/sending/unwanted.ts";
import type { Service } from "../ground/service.ts";
import { typedPhone } from "../ground/settings/country.ts";
import { accountZone } from "../ground/settings/zone.ts";
import type { Account, Tx } from "../ground/store/account.ts";
import { once } from "../ground/store/once.ts";
import type { Db } from "../ground/store/sqlite.ts";
import { examplePeople } from "../onboarding/example-people.ts";
import { mainAccount } from "../phone/connection.ts";
import { NO_NUMBER, numbersOf, senderFor } from "../phone/numbers.ts";
import { watchOver } from "./outcome.ts";
import { attachPictures, uploadedPictures } from "./pictures.ts";
import { sendNow } from "./sending.ts";
import { addText, contactByPhone, markRead, textById } from "./texts.ts";
import { sendAtTime } from "./waiting.ts";
import { filled, withOptOutWords } from "./wording.ts";

/** The most that the provider takes, less the words by which to opt out. */
const body = text(1_530);
const id = text(100).nullish();
const time = z.iso
  .datetime({ offset: true })
  .transform((value) => new Date(value).toISOString())
  .nullish();

const toOne = z.object({
  // Chosen by who sends it, to look for the text when no reply comes.
  id: z.uuid().optional(),
  to: text(100),
  body: body.default(""),
  contact_id: id,
  from_number_id: id,
  scheduled_send_at: time,
  media_ids: z.array(text(100)).max(20).default([]),
});
type ToOne = z.output<typeof toOne>;

const MOST_RECIPIENTS = 500;
const toMany = z.object({
  contact_ids: idList.max(MOST_RECIPIENTS, `takes at most ${MOST_RECIPIENTS} contacts`),
  body: body.refine((typed) => typed.trim(), "is missing"),
  from_number_id: id,
  scheduled_send_at: time,
  request_id: text(100).optional(),
});
type ToMany = z.output<typeof toMany>;

export function composingRoutes(app: App, service: Service): void {
  app.post("/sms-messages", async (c) => {
    const reply = await textOne(service, c.var.account, await readBody(c, toOne));
    return c.json(reply satisfies SentTextReply, 201);
  });

  app.post("/sms-messages/bulk", async (c) => {
    const request = await readBody(c, toMany);
    const reply = c.var.account.write((tx) =>
      once(tx, request.request_id, () => textMany(tx, request)),
    );
    return c.json(reply satisfies BulkSmsResult, 201);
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
  const from = admit(tx, { channel: "text", to, at, until: draft.about?.until });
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

/** Each gets a text of their own, filled in for them, by daylight. */
function textMany(tx: Tx, request: ToMany): BulkSmsResult {
  const problem = senderProblem(tx);
  if (problem) throw refuse("NO_PHONE_NUMBER", problem);
  admitBulk(tx, "text");
  const zone = accountZone(tx);
  // By this one moment they are known to belong together.
  const created_at = ownMoment(tx);
  const result: BulkSmsResult = { queued: 0, skipped: [], waiting_for_morning: 0 };
  const taken = new Set<string>();
  const examples = examplePeople(tx);

  for (const contactId of new Set(request.contact_ids)) {
    const skip = (reason: string) => result.skipped.push({ contact_id: contactId, reason });
    const contact = findContact(tx, contactId);
    if (!contact) {
      skip("No longer there");
      continue;
    }
    const to = typedPhone(tx, smsPhoneOf(contact) ?? "");
    const key = phoneKey(to);
    const body = filled(tx, request.body, contactId);
    if (!to) skip("No phone number that can get texts");
    else if (examples.has(contactId)) skip("An example, and no real person");
    else if (wantsNoTexts(tx, contactId)) skip("Asked to get no texts");
    else if (taken.has(key)) skip("Same number as another recipient");
    else if (!body.trim()) skip("Nothing to say once it is filled in");
    else {
      taken.add(key);
      const wanted = request.scheduled_send_at ?? tx.now;
      const dueAt = daytimeFor(to, wanted, zone);
      const waits = dueAt !== wanted;
      const sender = senderFor(tx, request.from_number_id, contact.preferred_twilio_number_id);
      const id = addText(tx, {
        contact_id: contactId,
        direction: "outbound",
        body,
        template: request.body,
        from_number: sender?.phone_number ?? null,
        to_number: to,
        status: waits || request.scheduled_send_at ? "scheduled" : "queued",
        scheduled_send_at: waits || request.scheduled_send_at ? dueAt : null,
        created_at,
      });
      schedule(tx, { kind: "texts.bulk", key: id, dueAt, payload: { id, isPlanned: true } });
      result.queued++;
      if (waits) result.waiting_for_morning++;
    }
  }
  return result;
}

/** Why no text could go out; null when one can. */
function senderProblem(db: Db): string | null {
  if (!senderFor(db)) return NO_NUMBER;
  if (mainAccount(db)) return null;
  return "Connect your Twilio account in Settings → Phone numbers first.";
}

/** A moment that no other conversation's text has: equal ones mean a bulk send. */
function ownMoment(tx: Tx): string {
  const isTaken = (time: string) =>
    tx.get("SELECT id FROM sms_messages WHERE created_at = ? AND direction = 'outbound'", time);
  let moment = Date.parse(tx.now);
  while (isTaken(new Date(moment).toISOString())) moment++;
  return new Date(moment).toISOString();
}
