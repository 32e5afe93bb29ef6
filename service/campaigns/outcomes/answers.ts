/** What recipients write back: an answer to a campaign, or the wish to get no more. */
import { listen } from "../../jobs/events.ts";
import type { Tx } from "../../store/account.ts";
import { findCampaign } from "../campaigns.ts";
import { note, recipientById } from "../sending/recipients.ts";
import { countAnew } from "../totals.ts";
import { leave } from "../unsubscribing/leaving.ts";
import { recipientIn } from "../unsubscribing/links.ts";

const DAYS = 60 * 24 * 3_600_000;

export const hearingMails = listen(["email.received"], ({ payload }, { service }) => (tx) => {
  const { subject, contact_id, received_at } = payload;
  const leaving = recipientIn(service, tx.userId, subject);
  if (leaving) return leave(tx, leaving);
  // Resend gives its mails names of its own, so an answer is known by what it is about.
  const about = (subject ?? "").replace(/^(\s*[\p{L}]{1,4}\s*(\[\d+\])?:)+/u, "").trim();
  if (contact_id && about !== (subject ?? "").trim()) {
    answered(tx, contact_id, received_at, "m.channel = 'email' AND m.subject = ?", about);
  }
});

export const hearingTexts = listen(
  ["sms.received"],
  ({ payload }) =>
    (tx) => {
      if (payload.contact_id) answered(tx, payload.contact_id, tx.now, "m.channel = ?", "sms");
    },
  // Before the first campaign nobody can answer one.
  { wants: (_, db) => db.get("SELECT 1 FROM campaign_messages LIMIT 1") },
);

function answered(tx: Tx, contact: string, at: string, condition: string, value: string): void {
  const asked = tx.get<{ id: string }>(
    `SELECT r.id FROM campaign_recipients r JOIN campaign_messages m ON m.recipient_id = r.id
     WHERE r.contact_id = ? AND m.sent_at BETWEEN ? AND ? AND ${condition}
     ORDER BY m.sent_at DESC LIMIT 1`,
    contact,
    new Date(Date.parse(at) - DAYS).toISOString(),
    at,
    value,
  );
  const recipient = asked && recipientById(tx, asked.id);
  if (!recipient || recipient.replied_at) return;
  tx.run(
    `UPDATE campaign_recipients SET replied_at = ?, updated_at = ?,
       status = iif(status IN ('sent', 'delivered'), 'replied', status) WHERE id = ?`,
    at,
    tx.now,
    recipient.id,
  );
  countAnew(tx, recipient.campaign_id);
  const campaign = findCampaign(tx, recipient.campaign_id);
  if (campaign) note(tx, campaign, contact, "replied");
}
