/**
 * Updates the recipients after the audience was changed. Those who got nothing yet are removed, and others who are only
 * in the former audience get no later steps. Recipients who only lost something that the rules ask for, such as a tag,
 * continue.
 */
import type { Account, Tx } from "../../core/store/account.ts";
import { findCampaign, letsPeopleWait, type SentCampaign } from "../campaigns.ts";
import { forAllRecipients, IN_CHUNK } from "../sending/all-recipients.ts";
import { resetTotals } from "../totals.ts";
import { enrolContacts } from "./enrol.ts";
import { audienceCondition } from "./reach.ts";

/** True for recipients who get no later messages, although they could. */
export const WAS_REMOVED = "ended_at IS NOT NULL AND status IN ('sent', 'delivered', 'replied')";

/** Until all recipients are updated, the campaign remembers its former audience and adds nobody. */
export async function applyAudienceChange(account: Account, id: string): Promise<void> {
  if (!findCampaign(account, id)?.audience_before) return;
  await forAllRecipients(account, id, (tx, rowIds) => {
    const campaign = findCampaign(tx, id);
    // Another request may have finished this meanwhile. Then these recipients belong to the new audience.
    if (campaign?.audience_before) updateChunk(tx, campaign, rowIds);
  });
  account.write((tx) => {
    tx.run("UPDATE campaigns SET audience_before = NULL WHERE id = ?", id);
    resetTotals(tx, id);
    const campaign = findCampaign(tx, id);
    // Those whom a workflow has added wait on, so that Home can say so.
    if (campaign && letsPeopleWait(campaign)) {
      enrolContacts(tx, campaign, campaign.audience_filter?.include_contacts ?? []);
    }
  });
}

function updateChunk(tx: Tx, { id, ...campaign }: SentCampaign, rowIds: string): void {
  tx.run(
    `DELETE FROM campaign_recipients WHERE ${IN_CHUNK} AND status = 'queued' AND due_at IS NOT NULL
       AND done = '[]' AND failed_at IS NULL`,
    id,
    rowIds,
  );
  const before = audienceCondition(campaign.audience_before ?? {});
  const after = audienceCondition(campaign.audience_filter ?? {});
  const isOnlyIn = (inside: typeof before, outside: typeof before) => ({
    sql: `contact_id IN (
      SELECT c.id FROM contacts c WHERE c.id IN (SELECT contact_id FROM campaign_recipients WHERE ${IN_CHUNK})
        AND (${inside.sql}) AND (${outside.sql}) IS NOT TRUE)`,
    values: [...inside.values, ...outside.values],
  });
  const isRemoved = isOnlyIn(before, after);
  tx.run(
    `UPDATE campaign_recipients SET ended_at = ?3, due_at = NULL
     WHERE ${IN_CHUNK} AND ended_at IS NULL AND ${isRemoved.sql}`,
    id,
    rowIds,
    tx.now,
    ...isRemoved.values,
  );
  const isAddedBack = isOnlyIn(after, before);
  tx.run(
    `UPDATE campaign_recipients SET ended_at = NULL
     WHERE ${IN_CHUNK} AND ${WAS_REMOVED} AND ${isAddedBack.sql}`,
    id,
    rowIds,
    ...isAddedBack.values,
  );
}
