/** Steps were changed while a series stood still: those who wait follow the new ones. */
import { type Tx, update } from "../../ground/store/account.ts";
import type { SentCampaign } from "../campaigns.ts";
import { nextStep, stepsOf } from "./steps.ts";

/** What is on its way isn't due a second time. */
const ON_THE_WAY = `SELECT recipient_id FROM campaign_messages WHERE campaign_id = ?1 AND sent_at IS NULL
  UNION ALL SELECT value FROM campaign_batches b, json_each(b.recipients) WHERE b.campaign_id = ?1`;

export function planAnew(tx: Tx, campaign: SentCampaign): void {
  if (campaign.is_over) return;
  const steps = stepsOf(campaign);
  // What is tried again goes at once.
  const waiting = "campaign_id = ?1 AND ended_at IS NULL AND status <> 'queued'";
  const stands = tx.all<{ done: string }>(
    `SELECT DISTINCT done FROM campaign_recipients WHERE ${waiting} AND done <> '[]'`,
    campaign.id,
  );
  for (const { done } of stands) {
    const passed = withPassed(campaign, JSON.parse(done));
    const next = nextStep(steps, passed);
    tx.run(
      `UPDATE campaign_recipients SET done = ?3, due_at = iif(?4 IS NULL, NULL,
         strftime('%Y-%m-%dT%H:%M:%fZ', last_at, '+' || ?4 || ' seconds'))
       WHERE ${waiting} AND done = ?2 AND id NOT IN (${ON_THE_WAY})`,
      campaign.id,
      done,
      JSON.stringify(passed),
      next?.delay,
    );
  }
  const known_steps = JSON.stringify(steps.map(({ id }) => id));
  update(tx, "campaigns", campaign.id, { known_steps });
}

/** "Welcome to our list", put before what somebody has got long ago, is for those who join from now on. */
function withPassed(campaign: SentCampaign, done: string[]): string[] {
  const steps = stepsOf(campaign).map(({ id }) => id);
  const known = campaign.known_steps ?? steps;
  const last = steps.findLastIndex((id) => done.includes(id));
  return [...done, ...steps.slice(0, last).filter((id) => ![...known, ...done].includes(id))];
}
