/** Counts how many recipients of a campaign got it, opened it, and so on. */
import type { CampaignTotals } from "../../domain/api/campaigns/campaigns.ts";
import type { CampaignAnalytics, CampaignCounts } from "../../domain/api/campaigns/recipients.ts";
import type { Account, Tx } from "../core/store/account.ts";
import { writeInChunks } from "../core/store/chunks.ts";
import type { Db } from "../core/store/sqlite.ts";

interface Counted extends CampaignCounts {
  opened: number;
  clicked: number;
}

const count = (what: string) => `count(${what}_at)`;

/** Delivered messages aren't counted as sent, because screens add the two. */
function countsOf(db: Db, id: string): Counted {
  return db.get<Counted>(
    `SELECT count(*) AS recipients, count(iif(delivered_at IS NULL, sent_at, NULL)) AS sent,
       ${count("delivered")} AS delivered, ${count("opened")} AS opened_unique, ${count("clicked")} AS clicked_unique,
       ${count("bounced")} AS bounced, ${count("unsubscribed")} AS unsubscribed, ${count("replied")} AS replied,
       ${count("failed")} AS failed, coalesce(sum(open_count), 0) AS opened, coalesce(sum(click_count), 0) AS clicked
     FROM campaign_recipients WHERE campaign_id = ? AND status <> 'cancelled' AND deleted_at IS NULL`,
    id,
  ) as Counted;
}

export function totalsOf(db: Db, id: string): CampaignTotals {
  const { recipients, sent, delivered, opened, opened_unique, clicked, clicked_unique } = countsOf(
    db,
    id,
  );
  return { recipients, sent, delivered, opened, opened_unique, clicked, clicked_unique };
}

export function analyticsOf(db: Db, id: string): CampaignAnalytics {
  const { opened: _, clicked: __, ...analytics } = countsOf(db, id);
  const variants = db.all<CampaignAnalytics["variants"][number]>(
    `SELECT variant_id, count(sent_at) AS sent, ${count("opened")} AS opened, ${count("clicked")} AS clicked,
       ${count("replied")} AS replied
     FROM campaign_recipients WHERE campaign_id = ? AND variant_id IS NOT NULL AND deleted_at IS NULL
     GROUP BY variant_id HAVING count(sent_at) > 0 ORDER BY min(rowid)`,
    id,
  );
  return { analytics, variants };
}

/**
 * Call this after each change of a recipient. Lists show the stored counts, so these are deleted here and counted again
 * later.
 */
export const resetTotals = (tx: Tx, id: string): void => {
  tx.run("UPDATE campaigns SET totals = NULL WHERE id = ? AND totals IS NOT NULL", id);
};

/** Keeps lists fast. After a restore, all totals are missing. */
export async function storeMissingTotals(account: Account): Promise<void> {
  const uncounted = account.all<{ id: string }>(
    "SELECT id FROM campaigns WHERE totals IS NULL AND status <> 'sending' AND deleted_at IS NULL",
  );
  const count = (tx: Tx, [campaign]: typeof uncounted) => {
    const totals = campaign && JSON.stringify(totalsOf(tx, campaign.id));
    tx.run("UPDATE campaigns SET totals = ? WHERE id = ?", totals, campaign?.id);
  };
  // One at a time, because each campaign may have 50,000 recipients.
  await writeInChunks(account, uncounted, count, 1);
}
