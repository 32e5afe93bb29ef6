/**
 * Sends the stored batches of emails through Resend. If the connection breaks, a batch is sent again with the same key,
 * and Resend replies as it did the first time.
 */
import { HOUR_MS } from "../../../domain/durations.ts";
import { imageById, imageContent } from "../../billing/setup/images.ts";
import { findContact } from "../../contacts/contacts.ts";
import type { Resend, ResendMail } from "../../core/providers/resend.ts";
import { Refusal } from "../../core/refusal.ts";
import type { Service } from "../../core/service.ts";
import { type Account, insert, type Tx } from "../../core/store/account.ts";
import { recordChange } from "../../core/store/change.ts";
import type { Db } from "../../core/store/sqlite.ts";
import { timeAfter } from "../../core/store/times.ts";
import { writeWhenFree } from "../../core/store/wait-until-free.ts";
import { isSuppressed } from "../../sending/do-not-contact.ts";
import { findCampaign, type SentCampaign } from "../campaigns.ts";
import { pollResendSoon } from "../outcomes/poll-resend.ts";
import { findDomain, openResend, resendAccount } from "../resend/connection.ts";
import { totalsOf } from "../totals.ts";
import type { CampaignEmail } from "./build-email.ts";
import { hasReacted } from "./has-reacted.ts";
import { type Obstacles, whyHeldUp } from "./held-up.ts";
import {
  cancelWaiting,
  markRecipientFailed,
  markRecipientSent,
  pauseWithProblem,
  recipientById,
} from "./recipients.ts";
import { stepsOf } from "./steps.ts";
import {
  type Batch,
  type BatchEmail,
  deleteBatch,
  hasBatches,
  nextBatch,
  storeBatch,
} from "./stored-batches.ts";

/** Resend remembers a key for 24 hours. */
const KEY_VALID_MS = 23 * HOUR_MS;
/** Replies are only checked again if the batch was stored longer ago. */
const REPLIES_CHECKED_MS = 60_000;
/**
 * Older desktops look for "may have been delivered" to show a warning before the email is sent again, so keep these
 * words.
 */
const MAYBE_DELIVERED = "The connection to Resend was cut off, so this may have been delivered.";

/** Sends all stored batches, unless the campaign is paused meanwhile. */
export async function sendBatches(
  service: Service,
  account: Account,
  id: string,
  obstacles: Obstacles,
): Promise<void> {
  for (;;) {
    const campaign = findCampaign(account, id);
    const batch = nextBatch(account, id);
    if (!batch) return;
    const resend = openResend(service, account);
    if (await dropOutdatedBatch(account, resend, batch, campaign, obstacles)) continue;
    try {
      const mails = await withPictures(
        account,
        batch.emails.map(({ mail }) => mail),
      );
      const ids = await resend.send(mails, batch.id);
      await writeWhenFree(account, (tx) => saveSent(service, tx, id, batch, ids));
    } catch (error) {
      if (!(error instanceof Refusal) || error.code !== "RESEND_REFUSED") throw error;
      account.write((tx) => handleRefusal(tx, id, batch, error));
    }
  }
}

/**
 * Returns true if the batch must not be sent any more, for example because a recipient has opted out meanwhile. Then
 * this function asks Resend whether it has the emails. If not, all recipients wait for a new batch.
 */
async function dropOutdatedBatch(
  account: Account,
  resend: Resend,
  batch: Batch,
  campaign: SentCampaign | undefined,
  obstacles: Obstacles,
): Promise<boolean> {
  const { created_at, emails } = batch;
  const age = account.now().getTime() - Date.parse(created_at);
  const isOld = age > KEY_VALID_MS;
  const mustNotGo = (email: BatchEmail) =>
    isSuppressed(account, email.mail.to[0] ?? "") ||
    (age > REPLIES_CHECKED_MS &&
      campaign !== undefined &&
      mayHaveReacted(account, campaign, email, obstacles));
  const isSending = campaign?.status === "sending";
  if (isSending && !isOld && !emails.some(mustNotGo)) return false;
  const isTaken = await isAtResend(resend, batch);
  if (isTaken && !isOld) return false;
  account.write((tx) => (isTaken ? markMaybeSent(tx, batch) : requeue(tx, batch)));
  return true;
}

function mayHaveReacted(
  db: Db,
  campaign: SentCampaign,
  { recipient, step }: BatchEmail,
  obstacles: Obstacles,
): boolean {
  const recipientRow = recipientById(db, recipient);
  const sent = stepsOf(campaign).find(({ id }) => id === step);
  if (!recipientRow || !sent) return false;
  const contact = findContact(db, recipientRow.contact_id);
  return hasReacted(db, recipientRow, sent) || whyHeldUp(obstacles, sent, contact) !== undefined;
}

async function isAtResend(resend: Resend, { created_at, emails }: Batch): Promise<boolean> {
  const [first] = emails;
  // Resend's clock may differ from ours.
  const since = timeAfter(created_at, -60_000);
  for await (const { to, subject } of resend.mailsSince(since)) {
    if (to.includes(first?.mail.to[0] ?? "") && subject === first?.mail.subject) return true;
  }
  return false;
}

function markMaybeSent(tx: Tx, batch: Batch): void {
  for (const { recipient, step } of batch.emails) {
    const recipientRow = recipientById(tx, recipient);
    if (recipientRow) markRecipientFailed(tx, recipientRow, step, MAYBE_DELIVERED, "MAYBE_SENT");
  }
  deleteBatch(tx, batch);
}

export async function withPictures(
  account: Account,
  mails: CampaignEmail[],
): Promise<ResendMail[]> {
  return Promise.all(
    mails.map(async ({ pictures, ...mail }) => {
      if (pictures.length === 0) return mail;
      const attachments = await Promise.all(
        pictures.map(async (id) => {
          const { content_type } = imageById(account, id);
          return {
            filename: content_type.replace("image/", "picture."),
            content_id: id,
            content_type,
            content: Buffer.from((await imageContent(account, id)) ?? "").toString("base64"),
          };
        }),
      );
      return { ...mail, attachments };
    }),
  );
}

function saveSent(service: Service, tx: Tx, id: string, batch: Batch, ids: string[]): void {
  const campaign = findCampaign(tx, id);
  const steps = campaign && stepsOf(campaign);
  for (const [index, { recipient, step, domain, mail }] of batch.emails.entries()) {
    const recipientRow = recipientById(tx, recipient);
    if (!recipientRow) continue;
    insert(tx, "campaign_messages", {
      recipient_id: recipient,
      campaign_id: id,
      step_id: step,
      channel: "email",
      domain,
      subject: mail.subject,
      outside_id: ids[index],
      sent_at: tx.now,
    });
    const sent = steps?.find((email) => email.id === step);
    if (campaign && sent) markRecipientSent(tx, campaign, recipientRow, sent, mail.subject);
  }
  deleteBatch(tx, batch);
  if (campaign) markCampaignStarted(tx, campaign);
  pollResendSoon(service, tx);
}

export function markCampaignStarted(
  tx: Tx,
  { id, name, content, send_started_at }: SentCampaign,
): void {
  const connection = resendAccount(tx);
  const domain =
    connection &&
    findDomain(connection.domains, content.from_email?.trim() || connection.from_email);
  tx.run(
    `UPDATE campaigns SET send_started_at = coalesce(send_started_at, ?1), is_tracked = max(is_tracked, ?2),
       problem = iif(status = 'paused' OR ?3, problem, NULL), stands_since = iif(?3, stands_since, NULL)
     WHERE id = ?4`,
    tx.now,
    domain?.open_tracking ? 1n : 0n,
    // A text may have been sent while emails still wait for Resend.
    hasBatches(tx, id) ? 1n : 0n,
    id,
  );
  if (send_started_at) return;
  const { recipients } = totalsOf(tx, id);
  const metadata = { campaign_name: name, newsletter: content.kind === "newsletter", recipients };
  recordChange(tx, { entity: "campaign", id, action: "campaign_started", metadata });
}

/** Names of Resend's errors about something that all emails of a campaign have in common. */
const CAMPAIGN_ERRORS = ["invalid_from_address", "invalid_attachment"];

/**
 * One bad email makes Resend refuse the whole batch, so each email is tried alone then. Errors that concern all emails
 * pause the campaign.
 */
function handleRefusal(tx: Tx, id: string, batch: Batch, { message, details }: Refusal): void {
  const { status = 0, name = "" } = details as { status?: number; name?: string };
  const isAboutEmail = [400, 422].includes(status) && !CAMPAIGN_ERRORS.includes(name);
  const [only, ...others] = batch.emails;
  const recipient = only && recipientById(tx, only.recipient);
  if (!isAboutEmail) {
    requeue(tx, batch);
    pauseWithProblem(tx, id, message);
    return;
  }
  deleteBatch(tx, batch);
  if (others.length > 0) for (const candidate of batch.emails) storeBatch(tx, id, [candidate]);
  else if (recipient) markRecipientFailed(tx, recipient, only.step, message);
}

function requeue(tx: Tx, batch: Batch): void {
  const recipients = batch.emails.map(({ recipient }) => recipient);
  tx.run(
    `UPDATE campaign_recipients SET due_at = ? WHERE id IN (SELECT value FROM json_each(?))
       AND (ended_at IS NULL OR status = 'queued')`,
    tx.now,
    JSON.stringify(recipients),
  );
  // If the campaign was stopped meanwhile, nobody waits any more.
  const campaign = recipientById(tx, recipients[0] ?? "")?.campaign_id ?? "";
  if (findCampaign(tx, campaign)?.status === "sent") cancelWaiting(tx, campaign);
  deleteBatch(tx, batch);
}
