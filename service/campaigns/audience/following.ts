/**
 * Another audience was chosen: whoever has got nothing yet makes room for it, and whom it leaves out gets no later steps.
 * Who has merely lost what the old one asked for, such as a tag, goes on.
 */
import type { Account, Tx } from "../../ground/store/account.ts";
import { findCampaign, type SentCampaign } from "../campaigns.ts";
import { AMONG, everybody } from "../sending/everybody.ts";
import { countAnew } from "../totals.ts";
import { chosenBy } from "./reach.ts";

/** Until all have followed, the campaign knows its audience from before, and takes in nobody. */
export async function followAudience(account: Account, id: string): Promise<void> {
  if (!findCampaign(account, id)?.audience_before) return;
  await everybody(account, id, (tx, some) => {
    const campaign = findCampaign(tx, id);
    // Where somebody else was faster, those who are there have joined since.
    if (campaign?.audience_before) followSome(tx, campaign, some);
  });
  account.write((tx) => {
    tx.run("UPDATE campaigns SET audience_before = NULL WHERE id = ?", id);
    countAnew(tx, id);
  });
}

function followSome(tx: Tx, { id, ...campaign }: SentCampaign, some: string): void {
  tx.run(
    `DELETE FROM campaign_recipients WHERE ${AMONG} AND status = 'queued' AND due_at IS NOT NULL
       AND done = '[]' AND failed_at IS NULL`,
    id,
    some,
  );
  const before = chosenBy(campaign.audience_before ?? {});
  const after = chosenBy(campaign.audience_filter ?? {});
  const isOnlyIn = (one: typeof before, other: typeof before) => ({
    sql: `contact_id IN (
      SELECT c.id FROM contacts c WHERE c.id IN (SELECT contact_id FROM campaign_recipients WHERE ${AMONG})
        AND (${one.sql}) AND (${other.sql}) IS NOT TRUE)`,
    values: [...one.values, ...other.values],
  });
  const out = isOnlyIn(before, after);
  tx.run(
    `UPDATE campaign_recipients SET ended_at = ?3, due_at = NULL
     WHERE ${AMONG} AND ended_at IS NULL AND ${out.sql}`,
    id,
    some,
    tx.now,
    ...out.values,
  );
  const back = isOnlyIn(after, before);
  tx.run(
    `UPDATE campaign_recipients SET ended_at = NULL
     WHERE ${AMONG} AND ended_at IS NOT NULL AND status IN ('sent', 'delivered', 'replied') AND ${back.sql}`,
    id,
    some,
    ...back.values,
  );
}
