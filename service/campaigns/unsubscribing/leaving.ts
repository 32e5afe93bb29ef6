/** Somebody leaves: at once, from everything that is sent to many, and for good. */
import { suppress } from "../../email/suppressions.ts";
import { insert, type Tx } from "../../ground/store/account.ts";
import type { Db } from "../../ground/store/sqlite.ts";
import { findCampaign } from "../campaigns.ts";
import { note, recipientById, unsubscribed } from "../sending/recipients.ts";

export function leave(tx: Tx, recipientId: string, reason?: "spam_complaint"): void {
  const recipient = recipientById(tx, recipientId);
  const address = addressOf(tx, recipientId);
  if (!recipient || hasLeft(tx, recipientId)) return;
  const { contact_id, campaign_id } = recipient;
  // The address stays on the list when the contact is deleted or gets another one.
  if (address) suppress(tx, address, "unsubscribed");
  if (contact_id) insert(tx, "campaign_unsubscribes", { contact_id, channel: "email" });
  unsubscribed(tx, recipient);
  const campaign = findCampaign(tx, campaign_id);
  if (campaign) note(tx, campaign, contact_id, "unsubscribed", { reason });
}

/** To which its mails go. Who joined by their number has it with their contact. */
export const addressOf = (db: Db, recipientId: string): string | null =>
  db.get<{ address: string | null }>(
    `SELECT iif(instr(r.address, '@'), r.address, lower(c.email)) AS address
     FROM campaign_recipients r LEFT JOIN contacts c ON c.id = r.contact_id WHERE r.id = ?`,
    recipientId,
  )?.address ?? null;

export const hasLeft = (db: Db, recipientId: string): boolean =>
  db.get(
    "SELECT 1 FROM campaign_recipients WHERE id = ? AND unsubscribed_at IS NOT NULL",
    recipientId,
  ) !== undefined;
