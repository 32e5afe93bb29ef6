/** Steps were changed while a series stood still: those who wait follow the new ones. */
import { type Account, type Tx, update } from "../../ground/store/account.ts";
import { campaignById, type SentCampaign } from "../campaigns.ts";
import { AMONG, everybody } from "./everybody.ts";
import { nextStep, stepsOf } from "./steps.ts";

/** What is on its way isn't due a second time. */
const ON_THE_WAY = `SELECT recipient_id FROM campaign_messages WHERE campaign_id = ?1 AND sent_at IS NULL
  UNION ALL SELECT value FROM campaign_batches b, json_each(b.recipients) WHERE b.campaign_id = ?1`;

/** Before it goes on. */
export async function planAnew(account: Account, id: string): Promise<void> {
  const campaign = campaignById(account, id);
  if (campaign.is_over) return;
  await everybody(account, id, (tx, some) => planSome(tx, campaign, some));
  const known_steps = JSON.stringify(stepsOf(campaign).map((step) => step.id));
  const isDone = account.write((tx) => {
    const isSame = campaignById(tx, id).updated_at === campaign.updated_at;
    return isSame && update(tx, "campaigns", id, { known_steps });
  });
  // Somebody has written on.
  if (!isDone) await planAnew(account, id);
}

function planSome(tx: Tx, campaign: SentCampaign, some: string): void {
  const steps = stepsOf(campaign);
  // What is tried again goes at once.
  const waiting = `${AMONG} AND ended_at IS NULL AND status <> 'queued'`;
  const stands = tx.all<{ done: string }>(
    `SELECT DISTINCT done FROM campaign_recipients WHERE ${waiting} AND done <> '[]'`,
    campaign.id,
    some,
  );
  for (const { done } of stands) {
    const passed = withPassed(campaign, JSON.parse(done));
    const next = nextStep(steps, passed);
    const due = `iif(?5 IS NULL, NULL, strftime('%Y-%m-%dT%H:%M:%fZ', last_at, '+' || ?5 || ' seconds'))`;
    tx.run(
      `UPDATE campaign_recipients SET done = ?4, due_at = ${due}
       WHERE ${waiting} AND done = ?3 AND (?3 <> ?4 OR due_at IS NOT ${due}) AND id NOT IN (${ON_THE_WAY})`,
      campaign.id,
      some,
      done,
      JSON.stringify(passed),
      next?.delay,
    );
  }
}

/** "Welcome to our list", put before what somebody has got long ago, is for those who join from now on. */
function withPassed(campaign: SentCampaign, done: string[]): string[] {
  const steps = stepsOf(campaign).map(({ id }) => id);
  const known = campaign.known_steps ?? steps;
  const last = steps.findLastIndex((id) => done.includes(id));
  return [...done, ...steps.slice(0, last).filter((id) => ![...known, ...done].includes(id))];
}
