/**
 * Where a provider stops in the middle (no credit left, signed out, its limit reached), that is no fault of the people who
 * are left: they wait until it goes on. Only a newsletter asks first after half a day, since "today only" may be over.
 */

import { CAMPAIGN_STOOD } from "../../../domain/api/campaigns/campaigns.ts";
import { openTime } from "../../../domain/due-times.ts";
import { HOUR_MS } from "../../../domain/durations.ts";
import { openDaytimeFor } from "../../../domain/quiet-hours.ts";
import { Refusal, refuse } from "../../ground/refusal.ts";
import { accountZone } from "../../ground/settings/zone.ts";
import type { Account, Tx } from "../../ground/store/account.ts";
import type { About, Again } from "../../ground/store/messages.ts";
import type { Db } from "../../ground/store/sqlite.ts";
import { mainAccount } from "../../phone/connection.ts";
import { hasHeard, type Source } from "../../sending/heard.ts";
import { isTooLate } from "../../sending/late.ts";
import { findCampaign, type SentCampaign } from "../campaigns.ts";
import { sendSoon } from "./queue.ts";
import { halt, recipientById } from "./recipients.ts";

/** Many computers are off at night, and a newsletter may come some hours late. */
const PATIENCE = 12 * HOUR_MS;

interface Stand {
  lookAgain: number;
  /** It is no fault, and nobody needs to be asked. */
  goesTomorrow?: boolean;
}

export function standStill(
  tx: Tx,
  id: string,
  problem: string,
  { lookAgain, goesTomorrow }: Stand,
): void {
  tx.run(
    "UPDATE campaigns SET problem = ?, stands_since = iif(?, NULL, coalesce(stands_since, ?)) WHERE id = ?",
    problem,
    goesTomorrow ? 1n : 0n,
    tx.now,
    id,
  );
  sendSoon(tx, id, lookAgain);
}

/** Returns true only for a newsletter, one message that is sent once. A series is as welcome a day later. */
export const isTooLateToGo = (
  { send_mode, enrolment_mode }: SentCampaign,
  now: Date,
  since: string | null,
): boolean =>
  send_mode !== "drip" &&
  enrolment_mode === "once" &&
  isTooLate({ now: () => now }, since, PATIENCE);

/** Returns false if the newsletter's hours were over meanwhile, because it was to go on the next day anyway. */
export function hasStoodLong(db: Db, now: Date, campaign: SentCampaign): boolean {
  const { sending_window, stands_since } = campaign;
  if (!isTooLateToGo(campaign, now, stands_since)) return false;
  const zone = accountZone(db);
  for (let ago = 0; ago <= PATIENCE; ago += HOUR_MS) {
    const time = now.getTime() - ago;
    if (openTime(sending_window, time, zone) > time) return false;
  }
  return true;
}

export const askFirst = (tx: Tx, id: string): void => halt(tx, id, CAMPAIGN_STOOD, "STOOD_STILL");

/** Why one of its texts isn't taken at the moment, nor would others be. */
export function whyTextsWait(db: Db, id: string): string | undefined {
  const waits = db.get(
    `SELECT 1 FROM campaign_messages m JOIN jobs j ON j.kind = 'texts.send' AND j.key = m.text_id
     WHERE m.campaign_id = ? AND m.sent_at IS NULL AND j.party IS NOT NULL AND j.state = 'waiting' LIMIT 1`,
    id,
  );
  return waits && (mainAccount(db)?.problem ?? "Twilio can't be reached.");
}

/** Returns why nobody may get anything yet, if new answers and opt-outs couldn't be fetched. */
export async function whyNotHeard(
  account: Account,
  { is_confirmed }: SentCampaign,
  from: Source[],
): Promise<Refusal | undefined> {
  try {
    await hasHeard(account, is_confirmed ? "half an hour" : "a day", from);
    return undefined;
  } catch (error) {
    if (!(error instanceof Refusal)) throw error;
    const { code, message, details } = error;
    return refuse(code, mainAccount(account)?.problem ?? message, details);
  }
}

/** Of a campaign that stands still, nothing goes; whoever was to get the text waits with the others. So they do at night. */
export function textAgain(tx: Tx, { id }: About, to: string): Again {
  const campaign = findCampaign(tx, recipientById(tx, id)?.campaign_id ?? "");
  if (campaign?.status !== "sending" || hasStoodLong(tx, new Date(tx.now), campaign)) {
    return { leftOut: "Left out: its campaign was paused or stopped." };
  }
  const time = openDaytimeFor(to, tx.now, accountZone(tx), campaign.sending_window);
  return time === tx.now ? {} : { leftOut: "It was too late in the day for it." };
}
