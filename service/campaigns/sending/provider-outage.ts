/**
 * Handles providers that stop accepting messages in the middle of a campaign, for example because a limit is reached.
 * The remaining recipients wait until the provider works again. Only a newsletter is paused after half a day until the
 * user confirms it, because "today only" may be over.
 */

import { CAMPAIGN_STOOD } from "../../../domain/api/campaigns/campaigns.ts";
import { nextOpenTime } from "../../../domain/due-times.ts";
import { HOUR_MS } from "../../../domain/durations.ts";
import { openDaytimeFor } from "../../../domain/quiet-hours.ts";
import { accountZone } from "../../core/settings/zone.ts";
import type { Tx } from "../../core/store/account.ts";
import type { About, Messages, Recheck } from "../../core/store/messages.ts";
import type { Db } from "../../core/store/sqlite.ts";
import { isTooLate } from "../../sending/missed-times.ts";
import { findCampaign, type SentCampaign } from "../campaigns.ts";
import { hasReacted } from "./has-reacted.ts";
import { sendSoon } from "./queue.ts";
import { pauseWithProblem, type Recipient, recipientById } from "./recipients.ts";
import { type Step, stepsOf } from "./steps.ts";

/** Long enough for a night, because many computers are off then, and a newsletter may be some hours late. */
const MAX_OUTAGE_MS = 12 * HOUR_MS;

interface Outage {
  retryIn: number;
  /** The provider's daily limit is reached. This is no failure, so the user needn't confirm anything. */
  isDailyLimit?: boolean;
}

export function waitForProvider(
  tx: Tx,
  id: string,
  problem: string,
  { retryIn, isDailyLimit }: Outage,
): void {
  tx.run(
    "UPDATE campaigns SET problem = ?, stands_since = iif(?, NULL, coalesce(stands_since, ?)) WHERE id = ?",
    problem,
    isDailyLimit ? 1n : 0n,
    tx.now,
    id,
  );
  sendSoon(tx, id, retryIn);
}

/** A series may be a day late, but not a newsletter. */
export const isTooLateToSend = (
  { send_mode, enrolment_mode }: SentCampaign,
  now: Date,
  since: string | null,
): boolean =>
  send_mode !== "drip" &&
  enrolment_mode === "once" &&
  isTooLate({ now: () => now }, since, MAX_OUTAGE_MS);

/** Returns false if the newsletter's hours ended meanwhile, because it would have continued on the next day anyway. */
export function hasWaitedTooLong(db: Db, now: Date, campaign: SentCampaign): boolean {
  const { sending_window, stands_since } = campaign;
  if (!isTooLateToSend(campaign, now, stands_since)) return false;
  const zone = accountZone(db);
  for (let ago = 0; ago <= MAX_OUTAGE_MS; ago += HOUR_MS) {
    const time = now.getTime() - ago;
    if (nextOpenTime(sending_window, time, zone) > time) return false;
  }
  return true;
}

export const pauseUntilConfirmed = (tx: Tx, id: string): void =>
  pauseWithProblem(tx, id, CAMPAIGN_STOOD, "STOOD_STILL");

/**
 * Decides about texts that may have waited for Twilio. If the campaign was paused, it is night or the recipient has answered, the
 * text is left out, and the campaign decides again what they get.
 */
export const textMessages: Messages = { recheck: recheckText, waitsForReplies };

function waitsForReplies(db: Db, { id }: About): "a day" | undefined {
  const recipient = recipientById(db, id);
  const { reply, status } = (recipient && stepOfText(db, recipient)?.skip) ?? {};
  return reply || status ? "a day" : undefined;
}

/** Returns the step whose text is on its way to this recipient. */
function stepOfText(db: Db, { id, campaign_id }: Recipient): Step | undefined {
  const campaign = findCampaign(db, campaign_id);
  const text = db.get<{ step_id: string }>(
    "SELECT step_id FROM campaign_messages WHERE recipient_id = ? AND +channel = 'sms' AND sent_at IS NULL",
    id,
  );
  return campaign && stepsOf(campaign).find((step) => step.id === text?.step_id);
}

function recheckText(tx: Tx, { id }: About, to: string): Recheck {
  const recipient = recipientById(tx, id);
  const campaign = findCampaign(tx, recipient?.campaign_id ?? "");
  if (campaign?.status !== "sending" || hasWaitedTooLong(tx, new Date(tx.now), campaign)) {
    return { leftOut: "Left out: its campaign was paused or stopped." };
  }
  const step = recipient && stepOfText(tx, recipient);
  if (step && hasReacted(tx, recipient, step)) return { leftOut: "They have answered." };
  const time = openDaytimeFor(to, tx.now, accountZone(tx), campaign.sending_window);
  return time === tx.now ? {} : { leftOut: "It was too late in the day for it." };
}
