/** Finds contacts with the same email address or phone number, who count as one person in a campaign. */
import type { CampaignChannel } from "../../../domain/api/campaigns/campaigns.ts";
import { phoneKey, smsPhoneOf } from "../../../domain/phone.ts";
import { contactById } from "../../contacts/contacts.ts";
import { type Tx, update } from "../../core/store/account.ts";
import type { Db } from "../../core/store/sqlite.ts";
import { contactsByPhone } from "../../texts/texts.ts";
import type { Recipient } from "../sending/recipients.ts";

function contactsWithAddress(db: Db, channel: CampaignChannel, address: string): string[] {
  if (channel === "email") {
    const rows = db.all<{ id: string }>(
      "SELECT id FROM contacts WHERE lower(email) = lower(?) AND deleted_at IS NULL ORDER BY created_at, id",
      address,
    );
    return rows.map(({ id }) => id);
  }
  const isTexted = (id: string) =>
    phoneKey(smsPhoneOf(contactById(db, id)) ?? "") === phoneKey(address);
  return contactsByPhone(db, address).flatMap(({ id }) => (isTexted(id) ? id : []));
}

export function hasDuplicateGotStep(
  db: Db,
  { id, campaign_id }: Recipient,
  step: string,
  channel: CampaignChannel,
  address: string,
): boolean {
  const row = db.get(
    `SELECT 1 FROM campaign_recipients r
     WHERE r.campaign_id = ?1 AND r.id <> ?2 AND r.deleted_at IS NULL
       AND r.contact_id IN (SELECT value FROM json_each(?3))
       AND (EXISTS (SELECT 1 FROM json_each(r.done) WHERE value = ?4)
         OR EXISTS (SELECT 1 FROM campaign_messages m WHERE m.recipient_id = r.id AND m.step_id = ?4))`,
    campaign_id,
    id,
    JSON.stringify(contactsWithAddress(db, channel, address)),
    step,
  );
  return row !== undefined;
}

/** Replaces a deleted contact by another one with the same address. */
export function replaceByDuplicate(tx: Tx, { id, campaign_id }: Recipient): string | undefined {
  const row = tx.get<{ address: string | null }>(
    "SELECT address FROM campaign_recipients WHERE id = ?",
    id,
  );
  const address = row?.address;
  if (!address) return undefined;
  const duplicate = contactsWithAddress(tx, address.includes("@") ? "email" : "sms", address).find(
    (contact) =>
      !tx.get(
        "SELECT 1 FROM campaign_recipients WHERE campaign_id = ? AND contact_id = ?",
        campaign_id,
        contact,
      ),
  );
  if (duplicate) update(tx, "campaign_recipients", id, { contact_id: duplicate });
  return duplicate;
}
