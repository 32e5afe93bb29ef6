/** What recipients write back: an answer to a campaign, or the wish to get no more. */

import type { CampaignChannel } from "../../../domain/api/campaigns/campaigns.ts";
import { DAY_MS } from "../../../domain/durations.ts";
import { patchThread } from "../../email/reading.ts";
import { listen } from "../../ground/jobs/events.ts";
import type { Tx } from "../../ground/store/account.ts";
import { timeAfter } from "../../ground/store/times.ts";
import { isStopped } from "../../sending/unwanted.ts";
import { findCampaign } from "../campaigns.ts";
import { note, type Recipient, recipientById, unsubscribed } from "../sending/recipients.ts";
import { countAnew } from "../totals.ts";
import { leave } from "../unsubscribing/leaving.ts";
import { leaverIn } from "../unsubscribing/links.ts";

const DAYS = 60 * DAY_MS;

export const hearingMails = listen(
  ["email.received"],
  (tx, { payload }, { service }) => {
    const { id, subject, contact_id, received_at, thread_id } = payload;
    const leaving = leaverIn(service, tx.userId, payload);
    if (leaving) {
      leave(tx, leaving);
      // A mail program wrote it: nobody waits for a reply, and the goodbye stands in the history in plain words.
      patchThread(tx, thread_id, { is_read: true, folder: "archive" });
      tx.run("DELETE FROM activity WHERE entity_type = 'email' AND entity_id = ?", id);
      return;
    }
    // "I am away until Monday" is no answer.
    if (tx.get("SELECT 1 FROM email_messages WHERE id = ? AND is_automatic", id)) return;
    // Resend gives its mails names of its own, so an answer is known by what it is about.
    const about = (subject ?? "").replace(/^(\s*[\p{L}]{1,4}\s*(\[\d+\])?:)+/u, "").trim();
    if (contact_id && about !== (subject ?? "").trim()) {
      const condition = "m.channel = 'email' AND m.subject = ?";
      const recipient = whoWasAsked(tx, contact_id, received_at, condition, about);
      if (recipient) answered(tx, recipient, received_at, "email");
    }
  },
  { hearsAgain: true },
);

export const hearingTexts = listen(
  ["sms.received"],
  (tx, { payload }) => {
    const { contact_id, from_number } = payload;
    const recipient = contact_id && whoWasAsked(tx, contact_id, tx.now, "m.channel = ?", "sms");
    if (!recipient) return;
    // By now the number stands on the list, if it said STOP.
    if (!isStopped(tx, from_number)) return answered(tx, recipient, tx.now, "sms");
    unsubscribed(tx, recipient);
    tell(tx, recipient, "unsubscribed", "sms");
  },
  // Before the first campaign nobody can answer one.
  { wants: (_, db) => db.get("SELECT 1 FROM campaign_messages LIMIT 1") },
);

/** The latest campaign of the last weeks that it can be about. */
function whoWasAsked(
  tx: Tx,
  contact: string,
  at: string,
  condition: string,
  value: string,
): Recipient | undefined {
  const asked = tx.get<{ id: string }>(
    `SELECT r.id FROM campaign_recipients r JOIN campaign_messages m ON m.recipient_id = r.id
     WHERE r.contact_id = ? AND m.sent_at BETWEEN ? AND ? AND ${condition} AND r.unsubscribed_at IS NULL
     ORDER BY m.sent_at DESC LIMIT 1`,
    contact,
    timeAfter(at, -DAYS),
    at,
    value,
  );
  return asked && recipientById(tx, asked.id);
}

function answered(tx: Tx, recipient: Recipient, at: string, channel: CampaignChannel): void {
  if (recipient.replied_at) return;
  tx.run(
    `UPDATE campaign_recipients SET replied_at = ?, updated_at = ?,
       status = iif(status IN ('sent', 'delivered'), 'replied', status) WHERE id = ?`,
    at,
    tx.now,
    recipient.id,
  );
  countAnew(tx, recipient.campaign_id);
  tell(tx, recipient, "replied", channel);
}

function tell(
  tx: Tx,
  { campaign_id, contact_id }: Recipient,
  what: "replied" | "unsubscribed",
  channel: CampaignChannel,
): void {
  const campaign = findCampaign(tx, campaign_id);
  if (campaign) note(tx, campaign, contact_id, what, { channel });
}
