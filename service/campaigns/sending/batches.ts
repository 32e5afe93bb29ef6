/**
 * Handing mails to Resend. What is handed over is stored first, word for word: whatever cuts it off, it is asked again
 * under the same key, and Resend answers what it did the first time.
 */

import { zstdCompressSync, zstdDecompressSync } from "node:zlib";
import { HOUR_MS } from "../../../domain/durations.ts";
import { imageById, imageContent } from "../../billing/setup/images.ts";
import type { Resend, ResendMail } from "../../ground/providers/resend.ts";
import { Refusal } from "../../ground/refusal.ts";
import type { Service } from "../../ground/service.ts";
import { type Account, insert, type Tx } from "../../ground/store/account.ts";
import { change } from "../../ground/store/change.ts";
import type { Db } from "../../ground/store/sqlite.ts";
import { timeAfter } from "../../ground/store/times.ts";
import { writeUnlocked } from "../../ground/store/unlocked.ts";
import { isSuppressed } from "../../sending/unwanted.ts";
import { findCampaign, type SentCampaign } from "../campaigns.ts";
import { askSoon } from "../outcomes/asked.ts";
import { domainNamed, openResend, resendAccount } from "../resend/connection.ts";
import { totalsOf } from "../totals.ts";
import { dropWaiting, failed, halt, recipientById, went } from "./recipients.ts";
import { hasAnswered } from "./skipping.ts";
import { stepsOf } from "./steps.ts";
import type { WrittenMail } from "./writing.ts";

export interface Departure {
  recipient: string;
  step: string;
  domain: string;
  mail: WrittenMail;
}

interface Batch {
  id: string;
  departures: Departure[];
  created_at: string;
}

/** Resend knows a key for a day. */
const REMEMBERED = 23 * HOUR_MS;
/** Whoever puts mails down has just asked whether their readers have answered. */
const JUST_ASKED = 60_000;
/** Older desktops look for "may have been delivered" to warn before it is sent again, so keep these words. */
const MAYBE_DELIVERED = "The connection to Resend was cut off, so this may have been delivered.";

/** Of one domain: each has a limit of its own. */
export function storeBatch(tx: Tx, campaign: string, departures: Departure[]): void {
  const recipients = departures.map(({ recipient }) => recipient);
  tx.run(
    `INSERT INTO campaign_batches (id, campaign_id, domain, recipients, packed, created_at)
     VALUES (?, ?, ?, ?, ?, ?)`,
    crypto.randomUUID(),
    campaign,
    departures[0]?.domain,
    JSON.stringify(recipients),
    zstdCompressSync(JSON.stringify(departures)),
    tx.now,
  );
  tx.run(
    "UPDATE campaign_recipients SET due_at = NULL WHERE id IN (SELECT value FROM json_each(?))",
    JSON.stringify(recipients),
  );
}

function nextBatch(account: Account, campaign: string): Batch | undefined {
  const row = account.get<{ id: string; packed: Uint8Array; created_at: string }>(
    "SELECT id, packed, created_at FROM campaign_batches WHERE campaign_id = ? ORDER BY created_at, rowid LIMIT 1",
    campaign,
  );
  return row && { ...row, departures: JSON.parse(zstdDecompressSync(row.packed).toString()) };
}

/** All that is stored, unless the campaign is paused in between. */
export async function handOver(service: Service, account: Account, id: string): Promise<void> {
  for (;;) {
    const campaign = findCampaign(account, id);
    const batch = nextBatch(account, id);
    if (!batch) return;
    const resend = openResend(service, account);
    if (await isToBeForgotten(account, resend, batch, campaign)) continue;
    try {
      const mails = await withPictures(
        account,
        batch.departures.map(({ mail }) => mail),
      );
      const ids = await resend.send(mails, batch.id);
      await writeUnlocked(account, (tx) => accepted(service, tx, id, batch, ids));
    } catch (error) {
      if (!(error instanceof Refusal) || error.code !== "RESEND_REFUSED") throw error;
      account.write((tx) => refused(tx, id, batch, error));
    }
  }
}

/**
 * Where somebody in it has left or answered meanwhile, or the campaign was paused, it is handed over only to learn what became
 * of it: if Resend never took it, everybody waits anew. So do they where its key is forgotten.
 */
async function isToBeForgotten(
  account: Account,
  resend: Resend,
  batch: Batch,
  campaign: SentCampaign | undefined,
): Promise<boolean> {
  const { created_at, departures } = batch;
  const age = account.now().getTime() - Date.parse(created_at);
  const isOld = age > REMEMBERED;
  const isUnwanted = (one: Departure) =>
    isSuppressed(account, one.mail.to[0] ?? "") ||
    (age > JUST_ASKED && campaign !== undefined && answeredSince(account, campaign, one));
  const isSending = campaign?.status === "sending";
  if (isSending && !isOld && !departures.some(isUnwanted)) return false;
  const isTaken = await isAtResend(resend, batch);
  if (isTaken && !isOld) return false;
  account.write((tx) => (isTaken ? giveUp(tx, batch) : release(tx, batch)));
  return true;
}

function answeredSince(db: Db, campaign: SentCampaign, { recipient, step }: Departure): boolean {
  const known = recipientById(db, recipient);
  const sent = stepsOf(campaign).find(({ id }) => id === step);
  return known !== undefined && sent !== undefined && hasAnswered(db, known, sent);
}

async function isAtResend(resend: Resend, { created_at, departures }: Batch): Promise<boolean> {
  const [first] = departures;
  // The two clocks may differ.
  const since = timeAfter(created_at, -60_000);
  for await (const { to, subject } of resend.mailsSince(since)) {
    if (to.includes(first?.mail.to[0] ?? "") && subject === first?.mail.subject) return true;
  }
  return false;
}

function giveUp(tx: Tx, batch: Batch): void {
  for (const { recipient, step } of batch.departures) {
    const known = recipientById(tx, recipient);
    if (known) failed(tx, known, step, MAYBE_DELIVERED, "MAYBE_SENT");
  }
  forget(tx, batch);
}

export async function withPictures(account: Account, mails: WrittenMail[]): Promise<ResendMail[]> {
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

function accepted(service: Service, tx: Tx, id: string, batch: Batch, ids: string[]): void {
  const campaign = findCampaign(tx, id);
  const steps = campaign && stepsOf(campaign);
  for (const [place, { recipient, step, domain, mail }] of batch.departures.entries()) {
    const known = recipientById(tx, recipient);
    if (!known) continue;
    insert(tx, "campaign_messages", {
      recipient_id: recipient,
      campaign_id: id,
      step_id: step,
      channel: "email",
      domain,
      subject: mail.subject,
      outside_id: ids[place],
      sent_at: tx.now,
    });
    const sent = steps?.find((one) => one.id === step);
    if (campaign && sent) went(tx, campaign, known, sent, mail.subject);
  }
  if (campaign) begun(tx, campaign);
  askSoon(service, tx);
  forget(tx, batch);
}

export function begun(tx: Tx, { id, name, content, send_started_at }: SentCampaign): void {
  const own = resendAccount(tx);
  const domain = own && domainNamed(own.domains, content.from_email?.trim() || own.from_email);
  tx.run(
    `UPDATE campaigns SET send_started_at = coalesce(send_started_at, ?), is_tracked = max(is_tracked, ?),
       problem = iif(status = 'paused', problem, NULL), stands_since = NULL
     WHERE id = ?`,
    tx.now,
    domain?.open_tracking ? 1n : 0n,
    id,
  );
  if (send_started_at) return;
  const { recipients } = totalsOf(tx, id);
  const metadata = { campaign_name: name, newsletter: content.kind === "newsletter", recipients };
  change(tx, { entity: "campaign", id, action: "campaign_started", metadata });
}

/** Resend's names for what each mail of a campaign has in common. */
const FAULTS_OF_ALL = ["invalid_from_address", "invalid_attachment"];

/** One bad mail refuses all of a batch, so each goes by itself then. What holds for all stops the campaign. */
function refused(tx: Tx, id: string, batch: Batch, { message, details }: Refusal): void {
  const { status = 0, name = "" } = details as { status?: number; name?: string };
  const isAboutMails = [400, 422].includes(status) && !FAULTS_OF_ALL.includes(name);
  const [only, ...others] = batch.departures;
  const recipient = only && recipientById(tx, only.recipient);
  if (!isAboutMails) {
    release(tx, batch);
    halt(tx, id, message);
    return;
  }
  forget(tx, batch);
  if (others.length > 0) for (const one of batch.departures) storeBatch(tx, id, [one]);
  else if (recipient) failed(tx, recipient, only.step, message);
}

function release(tx: Tx, batch: Batch): void {
  const recipients = batch.departures.map(({ recipient }) => recipient);
  tx.run(
    `UPDATE campaign_recipients SET due_at = ? WHERE id IN (SELECT value FROM json_each(?))
       AND (ended_at IS NULL OR status = 'queued')`,
    tx.now,
    JSON.stringify(recipients),
  );
  // Of one that was stopped meanwhile, nobody waits any more.
  const campaign = recipientById(tx, recipients[0] ?? "")?.campaign_id ?? "";
  if (findCampaign(tx, campaign)?.status === "sent") dropWaiting(tx, campaign);
  forget(tx, batch);
}

const forget = (tx: Tx, { id }: Batch) => tx.run("DELETE FROM campaign_batches WHERE id = ?", id);
