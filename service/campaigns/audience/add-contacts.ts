/** Adds single contacts to a campaign, besides its rules, and takes that back. */
import type { RecipientsAdded } from "../../../domain/api/campaigns/audience.ts";
import { EDITABLE_STATUSES } from "../../../domain/api/campaigns/campaigns.ts";
import { refuse } from "../../core/refusal.ts";
import { type Tx, update } from "../../core/store/account.ts";
import type { Db } from "../../core/store/sqlite.ts";
import { campaignById, findCampaign, letsPeopleWait } from "../campaigns.ts";
import { sendSoon } from "../sending/queue.ts";
import {
  continueRecipient,
  markRecipientCancelled,
  type Recipient,
  recipientById,
} from "../sending/recipients.ts";
import { resetTotals } from "../totals.ts";
import { WAS_REMOVED } from "./audience-change.ts";
import { enrolContacts } from "./enrol.ts";

export function addContacts(tx: Tx, id: string, contactIds: string[]): RecipientsAdded {
  const campaign = campaignById(tx, id);
  const { status, enrolment_mode, audience_filter, enrolled_at, is_over } = campaign;
  const isOngoing = status === "sending" && enrolment_mode === "ongoing";
  if (is_over || (!EDITABLE_STATUSES.includes(status) && !isOngoing)) {
    throw refuse(
      "CONFLICT",
      "This campaign has gone out and takes nobody in. Duplicate it instead.",
    );
  }
  const found = tx.all<{ id: string }>(
    "SELECT id FROM contacts WHERE id IN (SELECT value FROM json_each(?)) AND deleted_at IS NULL",
    JSON.stringify(contactIds),
  );
  const ids = found.map((contact) => contact.id);
  const include_contacts = [...new Set([...(audience_filter?.include_contacts ?? []), ...ids])];
  const filter = { all: [], ...audience_filter, include_contacts };
  update(tx, "campaigns", id, { audience_filter: JSON.stringify(filter) });
  if (enrolled_at || letsPeopleWait(campaign)) {
    for (const recipient of recipientsOf(tx, id, ids, WAS_REMOVED)) {
      continueRecipient(tx, campaign, recipient);
    }
    enrolContacts(tx, campaign, ids);
  }
  if (isOngoing) sendSoon(tx, id);
  return { added: ids.length, skipped: new Set(contactIds).size - ids.length };
}

function recipientsOf(db: Db, campaign: string, contacts: string[], condition: string) {
  const rows = db.all<{ id: string }>(
    `SELECT id FROM campaign_recipients
     WHERE campaign_id = ? AND contact_id IN (SELECT value FROM json_each(?)) AND deleted_at IS NULL AND ${condition}`,
    campaign,
    JSON.stringify(contacts),
  );
  return rows.map(({ id }) => recipientById(db, id) as Recipient);
}

/** Returns the contact's place in the campaign, unless they were removed from it. */
export const findRecipient = (db: Db, campaign: string, contact: string): Recipient | undefined =>
  recipientsOf(db, campaign, [contact], `NOT (${WAS_REMOVED})`)[0];

/** Removes contacts who were added by mistake. Who has got a message already gets no further one. */
export function removeAdded(tx: Tx, recipientIds: string[], why: string): void {
  const recipients = recipientIds.flatMap((id) => recipientById(tx, id) ?? []);
  for (const [id, removed] of Map.groupBy(recipients, ({ campaign_id }) => campaign_id)) {
    const { include_contacts, ...rules } = findCampaign(tx, id)?.audience_filter ?? {};
    if (include_contacts) {
      const others = new Set(include_contacts).difference(
        new Set(removed.map(({ contact_id }) => contact_id)),
      );
      const filter = { ...rules, include_contacts: [...others] };
      update(tx, "campaigns", id, { audience_filter: JSON.stringify(filter) });
    }
    for (const recipient of removed) {
      // The first message may be on its way, and then nothing is due.
      const isWaiting = recipient.due_at && recipient.done.length === 0;
      if (isWaiting) tx.run("DELETE FROM campaign_recipients WHERE id = ?", recipient.id);
      else markRecipientCancelled(tx, recipient, why);
    }
    resetTotals(tx, id);
  }
}
