/** Handles what recipients write back: a reply to a campaign, or the wish to unsubscribe. */

import type { CampaignChannel } from "../../../domain/api/campaigns/campaigns.ts";
import { DAY_MS } from "../../../domain/durations.ts";
import { listen } from "../../core/jobs/events.ts";
import type { Tx } from "../../core/store/account.ts";
import { timeAfter } from "../../core/store/times.ts";
import { patchThread } from "../../email/conversation.ts";
import { isNumberOptedOut } from "../../sending/do-not-contact.ts";
import { findCampaign } from "../campaigns.ts";
import {
  logForContact,
  markRecipientUnsubscribed,
  type Recipient,
  recipientById,
} from "../sending/recipients.ts";
import { resetTotals } from "../totals.ts";
import { unsubscriberIn } from "../unsubscribing/links.ts";
import { unsubscribeAddress } from "../unsubscribing/unsubscribe.ts";

const MAX_REPLY_AGE_MS = 60 * DAY_MS;

export const onEmailReceived = listen(
  ["email.received"],
  (tx, { payload }, { service }) => {
    const { id, subject, contact_id, received_at, thread_id } = payload;
    const unsubscriber = unsubscriberIn(service, tx.userId, payload);
    if (unsubscriber) {
      unsubscribeAddress(tx, unsubscriber);
      // A mail program wrote this email, so nobody expects a reply. The contact's history already shows that they
      // unsubscribed.
      patchThread(tx, thread_id, { is_read: true, folder: "archive" });
      tx.run("DELETE FROM activity WHERE entity_type = 'email' AND entity_id = ?", id);
      return;
    }
    // Automatic replies such as "I am away until Monday" don't count.
    if (tx.get("SELECT 1 FROM email_messages WHERE id = ? AND is_automatic", id)) return;
    // Replies are recognised by their subject, because Resend gives emails message ids of its own.
    const about = (subject ?? "").replace(/^(\s*[\p{L}]{1,4}\s*(\[\d+\])?:)+/u, "").trim();
    if (contact_id && about !== (subject ?? "").trim()) {
      const condition = "m.channel = 'email' AND m.subject = ?";
      const recipient = findRecipient(tx, contact_id, received_at, condition, about);
      if (recipient) markReplied(tx, recipient, received_at, "email");
    }
  },
  { hearsAgain: true },
);

export const onTextReceived = listen(
  ["sms.received"],
  (tx, { payload }) => {
    const { contact_id, from_number } = payload;
    const recipient = contact_id && findRecipient(tx, contact_id, tx.now, "m.channel = ?", "sms");
    if (!recipient) return;
    // If the text said STOP, the number is on the opt-out list by now.
    if (!isNumberOptedOut(tx, from_number)) return markReplied(tx, recipient, tx.now, "sms");
    markRecipientUnsubscribed(tx, recipient);
    logRecipientEvent(tx, recipient, "unsubscribed", "sms");
  },
  // Without any campaign there can be no reply to one.
  { wants: (_, db) => db.get("SELECT 1 FROM campaign_messages LIMIT 1") },
);

function findRecipient(
  tx: Tx,
  contact: string,
  at: string,
  condition: string,
  value: string,
): Recipient | undefined {
  const recipient = tx.get<{ id: string }>(
    `SELECT r.id FROM campaign_recipients r JOIN campaign_messages m ON m.recipient_id = r.id
     WHERE r.contact_id = ? AND m.sent_at BETWEEN ? AND ? AND ${condition} AND r.unsubscribed_at IS NULL
     ORDER BY m.sent_at DESC LIMIT 1`,
    contact,
    timeAfter(at, -MAX_REPLY_AGE_MS),
    at,
    value,
  );
  return recipient && recipientById(tx, recipient.id);
}

function markReplied(tx: Tx, recipient: Recipient, at: string, channel: CampaignChannel): void {
  if (recipient.replied_at) return;
  tx.run(
    `UPDATE campaign_recipients SET replied_at = ?, updated_at = ?,
       status = iif(status IN ('sent', 'delivered'), 'replied', status) WHERE id = ?`,
    at,
    tx.now,
    recipient.id,
  );
  resetTotals(tx, recipient.campaign_id);
  logRecipientEvent(tx, recipient, "replied", channel);
}

function logRecipientEvent(
  tx: Tx,
  { campaign_id, contact_id }: Recipient,
  what: "replied" | "unsubscribed",
  channel: CampaignChannel,
): void {
  const campaign = findCampaign(tx, campaign_id);
  if (campaign) logForContact(tx, campaign, contact_id, what, { channel });
}
