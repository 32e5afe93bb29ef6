/**
 * After an older copy of the account was restored, a campaign doesn't know whom it has reached since that copy. This
 * file asks Resend and Twilio, so that nobody gets a message twice.
 */
import { phoneKey } from "../../../domain/phone.ts";
import { fillTemplateVariables } from "../../../domain/placeholders.ts";
import type { Service } from "../../core/service.ts";
import { type Account, insert, type Tx } from "../../core/store/account.ts";
import { asOf } from "../../core/store/acting.ts";
import { replyTo, runOnce } from "../../core/store/once.ts";
import { restoredAt } from "../../core/store/restored.ts";
import type { Db } from "../../core/store/sqlite.ts";
import { twilioFor } from "../../phone/connection.ts";
import { lineOf } from "../../phone/lines.ts";
import { numbersOf } from "../../phone/numbers.ts";
import type { SentCampaign } from "../campaigns.ts";
import { domainOf, openResend, resendAccount } from "../resend/connection.ts";
import { markCampaignStarted } from "./batches.ts";
import { contactToFill, senderValues } from "./build-email.ts";
import { dueRecipients, markRecipientSent, recipientById } from "./recipients.ts";
import { everyMessage, nextStep, type Step, stepsOf } from "./steps.ts";

interface SentMessage {
  id: string;
  channel: Step["channel"];
  to: string;
  /** The subject of an email, or the whole text message. */
  words: string;
  at: string;
}

export async function markAlreadyReached(
  service: Service,
  account: Account,
  campaign: SentCampaign,
): Promise<void> {
  const restored = restoredAt(account);
  const key = `recalled ${campaign.id} ${restored}`;
  if (!restored || replyTo(account, key)) return;
  const since = lastSent(account, campaign, restored);
  const isDue = dueRecipients(account, campaign.id, account.now().toISOString(), 1).length > 0;
  if (since >= restored || !isDue) return;
  const channels = new Set(stepsOf(campaign).map(({ channel }) => channel));
  const sent = [
    ...(channels.has("email") ? await emailsSince(service, account, since) : []),
    ...(channels.has("sms") ? await textsSince(service, account, since) : []),
  ];
  const missing = sent
    // Twilio's times have no milliseconds.
    .filter(({ at }) => at.slice(0, 19) >= since.slice(0, 19) && at < restored)
    .sort((message, other) => message.at.localeCompare(other.at));
  account.write((tx) =>
    runOnce(tx, key, () => {
      const waiting = waitingByAddress(tx, campaign.id);
      const noted = missing.filter((message) =>
        saveIfNextMessage(tx, campaign, waiting.get(message.to), message),
      );
      if (noted.length > 0) markCampaignStarted(tx, campaign);
      return { noted: noted.length };
    }),
  );
}

/** Returns when the last known message was sent, or the campaign was created. */
const lastSent = (db: Db, { id }: SentCampaign, before: string): string =>
  db.get<{ at: string }>(
    `SELECT coalesce((SELECT max(sent_at) FROM campaign_messages
       WHERE campaign_id = c.id AND sent_at < ?), created_at) AS at
     FROM campaigns c WHERE id = ?`,
    before,
    id,
  )?.at ?? "";

async function emailsSince(
  service: Service,
  account: Account,
  since: string,
): Promise<SentMessage[]> {
  const mails = await Array.fromAsync(openResend(service, account).mailsSince(since));
  return mails.flatMap(({ id, to, subject, created_at }) =>
    to.map((address) => ({
      id,
      channel: "email",
      to: address.toLowerCase(),
      words: subject,
      at: new Date(created_at).toISOString(),
    })),
  );
}

async function textsSince(
  service: Service,
  account: Account,
  since: string,
): Promise<SentMessage[]> {
  const twilio = twilioFor(service, account);
  const texts = await Promise.all(
    numbersOf(account).map(({ phone_number: from }) => {
      const sid = lineOf(account, from)?.account_sid ?? twilio.login.accountSid;
      return twilio.messages(sid, { from }, new Date(since));
    }),
  );
  return texts.flat().map(({ sid, to, body, date_created }) => ({
    id: sid,
    channel: "sms",
    to: phoneKey(to),
    words: body,
    at: new Date(date_created).toISOString(),
  }));
}

function waitingByAddress(db: Db, campaign: string): Map<string, string> {
  type Row = Record<"email" | "phone" | "phone_secondary", string | null> & { id: string };
  const rows = db.all<Row>(
    `SELECT r.id, lower(trim(c.email)) AS email, c.phone, c.phone_secondary
     FROM campaign_recipients r JOIN contacts c ON c.id = r.contact_id
     WHERE r.campaign_id = ? AND r.due_at IS NOT NULL AND r.deleted_at IS NULL`,
    campaign,
  );
  const entries = rows.flatMap(({ id, email, phone, phone_secondary }) =>
    [email, phoneKey(phone), phoneKey(phone_secondary)].flatMap((address): [string, string][] =>
      address ? [[address, id]] : [],
    ),
  );
  return new Map(entries);
}

/** Older versions wrote other punctuation beside missing values, so messages are compared without any. */
const withoutPunctuation = (text: string) => text.replace(/[\s\p{P}]+/gu, "").toLowerCase();

/** Saves a message as sent if it was the recipient's next one. Returns whether it was. */
function saveIfNextMessage(
  tx: Tx,
  campaign: SentCampaign,
  id = "",
  { id: outside_id, channel, words, at }: SentMessage,
): boolean {
  const recipient = recipientById(tx, id);
  const step = recipient && nextStep(stepsOf(campaign), recipient.done);
  if (!recipient?.contact_id || step?.channel !== channel) return false;
  if (tx.get("SELECT 1 FROM campaign_messages WHERE outside_id = ?", outside_id)) return false;
  const contact = contactToFill(tx, recipient.contact_id);
  const values = senderValues(tx);
  // Older versions also wrote days and first names as they are stored.
  const forms = [values, { ...values, isData: true }];
  const sent = withoutPunctuation(words);
  const isSame = (written = "") =>
    forms.some((options) => {
      const filled = withoutPunctuation(fillTemplateVariables(written, contact, options));
      if (filled === "") return false;
      return channel === "sms" ? sent.includes(filled) : sent === filled;
    });
  // It isn't known which version they got, so all are compared.
  const message = [...everyMessage(campaign)].find(
    (candidate) =>
      candidate.step.id === step.id &&
      isSame(channel === "sms" ? candidate.content.body : candidate.content.subject),
  );
  if (!message) return false;
  const sender = message.content.from_email?.trim() || resendAccount(tx)?.from_email;
  const subject = channel === "email" ? words : undefined;
  insert(tx, "campaign_messages", {
    recipient_id: recipient.id,
    campaign_id: campaign.id,
    step_id: step.id,
    channel,
    domain: channel === "email" && sender ? domainOf(sender) : null,
    subject,
    outside_id,
    sent_at: at,
  });
  markRecipientSent(asOf(tx, at), campaign, recipient, step, subject);
  return true;
}
