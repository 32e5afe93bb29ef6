/** Plans the next steps of a series again, after its steps were changed. */
import { type Account, type Tx, update } from "../../core/store/account.ts";
import { campaignById, type SentCampaign } from "../campaigns.ts";
import { forAllRecipients, IN_CHUNK } from "./all-recipients.ts";
import { nextStep, stepsOf } from "./steps.ts";

/** Selects recipients whose message is on its way, because it must not be due a second time. */
const ON_THE_WAY = `SELECT recipient_id FROM campaign_messages WHERE campaign_id = ?1 AND sent_at IS NULL
  UNION ALL SELECT value FROM campaign_batches b, json_each(b.recipients) WHERE b.campaign_id = ?1`;

/** Call this before the campaign continues. */
export async function replanRecipients(account: Account, id: string): Promise<void> {
  const campaign = campaignById(account, id);
  if (campaign.is_over) return;
  await forAllRecipients(account, id, (tx, rowIds) => replanChunk(tx, campaign, rowIds));
  const known_steps = JSON.stringify(stepsOf(campaign).map((step) => step.id));
  const isSaved = account.write((tx) => {
    const isSame = campaignById(tx, id).updated_at === campaign.updated_at;
    return isSame && update(tx, "campaigns", id, { known_steps });
  });
  // The campaign was changed meanwhile.
  if (!isSaved) await replanRecipients(account, id);
}

function replanChunk(tx: Tx, campaign: SentCampaign, rowIds: string): void {
  const steps = stepsOf(campaign);
  // Failed messages that are tried again keep their time, which is now.
  const waiting = `${IN_CHUNK} AND ended_at IS NULL AND status <> 'queued'`;
  const doneSteps = tx.all<{ done: string }>(
    `SELECT DISTINCT done FROM campaign_recipients WHERE ${waiting} AND done <> '[]'`,
    campaign.id,
    rowIds,
  );
  for (const { done } of doneSteps) {
    const doneOrSkipped = withSkippedSteps(campaign, JSON.parse(done));
    const next = nextStep(steps, doneOrSkipped);
    const due = `iif(?5 IS NULL, NULL, strftime('%Y-%m-%dT%H:%M:%fZ', last_at, '+' || ?5 || ' seconds'))`;
    tx.run(
      `UPDATE campaign_recipients SET done = ?4, due_at = ${due}
       WHERE ${waiting} AND done = ?3 AND (?3 <> ?4 OR due_at IS NOT ${due}) AND id NOT IN (${ON_THE_WAY})`,
      campaign.id,
      rowIds,
      done,
      JSON.stringify(doneOrSkipped),
      next?.delay,
    );
  }
}

/**
 * Adds the new steps that come before one that they have already got. For example, a new first step "Welcome to our
 * list" is only for new recipients.
 */
function withSkippedSteps(campaign: SentCampaign, done: string[]): string[] {
  const steps = stepsOf(campaign).map(({ id }) => id);
  const knownSteps = campaign.known_steps ?? steps;
  const last = steps.findLastIndex((id) => done.includes(id));
  return [...done, ...steps.slice(0, last).filter((id) => ![...knownSteps, ...done].includes(id))];
}
