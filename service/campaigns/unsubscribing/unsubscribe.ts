/** Unsubscribes an address from all campaigns, at once and for good. */

import type { Tx } from "../../core/store/account.ts";
import type { Db } from "../../core/store/sqlite.ts";
import { suppress } from "../../email/suppressions.ts";
import { isSuppressed, unsubscribe } from "../../sending/do-not-contact.ts";
import { findCampaign } from "../campaigns.ts";
import { logForContact, markRecipientUnsubscribed, recipientById } from "../sending/recipients.ts";

/** The recipient may have been deleted since. Then the address is enough. */
export interface Unsubscriber {
  id: string;
  address: string;
}

/** Does nothing the second time, unless they had subscribed again meanwhile. */
export function unsubscribeAddress(
  tx: Tx,
  { id, address }: Unsubscriber,
  reason?: "spam_complaint",
): void {
  const isNews = !isSuppressed(tx, address);
  suppress(tx, address, "unsubscribed");
  const recipient = recipientById(tx, id);
  if (!recipient || (recipient.unsubscribed_at && !isNews)) return;
  const { contact_id, campaign_id } = recipient;
  if (contact_id) unsubscribe(tx, contact_id, "email");
  markRecipientUnsubscribed(tx, recipient);
  const campaign = findCampaign(tx, campaign_id);
  if (campaign) logForContact(tx, campaign, contact_id, "unsubscribed", { reason });
}

/** Returns the email address of a recipient. If they were added by their phone number, it comes from their contact. */
export const addressOf = (db: Db, recipientId: string): string | undefined =>
  db.get<{ address: string | null }>(
    `SELECT iif(instr(r.address, '@'), r.address, lower(c.email)) AS address
     FROM campaign_recipients r LEFT JOIN contacts c ON c.id = r.contact_id WHERE r.id = ?`,
    recipientId,
  )?.address ?? undefined;
