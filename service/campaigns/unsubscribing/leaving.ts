/** Somebody leaves: at once, from everything that is sent to many, and for good. */
import { suppress } from "../../email/suppressions.ts";
import type { Tx } from "../../ground/store/account.ts";
import type { Db } from "../../ground/store/sqlite.ts";
import { isSuppressed, unsubscribe } from "../../sending/unwanted.ts";
import { findCampaign } from "../campaigns.ts";
import { note, recipientById, unsubscribed } from "../sending/recipients.ts";

/** Who leaves. The recipient may be gone by then, as after a reset: the address counts. */
export interface Leaver {
  id: string;
  address: string;
}

/** Asked again it is done once, unless they had come back since. */
export function leave(tx: Tx, { id, address }: Leaver, reason?: "spam_complaint"): void {
  const isNews = !isSuppressed(tx, address);
  suppress(tx, address, "unsubscribed");
  const recipient = recipientById(tx, id);
  if (!recipient || (recipient.unsubscribed_at && !isNews)) return;
  const { contact_id, campaign_id } = recipient;
  if (contact_id) unsubscribe(tx, contact_id, "email");
  unsubscribed(tx, recipient);
  const campaign = findCampaign(tx, campaign_id);
  if (campaign) note(tx, campaign, contact_id, "unsubscribed", { reason });
}

/** To which a recipient's mails go. Who joined by their number has it with their contact. */
export const addressOf = (db: Db, recipientId: string): string | undefined =>
  db.get<{ address: string | null }>(
    `SELECT iif(instr(r.address, '@'), r.address, lower(c.email)) AS address
     FROM campaign_recipients r LEFT JOIN contacts c ON c.id = r.contact_id WHERE r.id = ?`,
    recipientId,
  )?.address ?? undefined;
