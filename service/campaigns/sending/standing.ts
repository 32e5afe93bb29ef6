/**
 * Where a provider stops in the middle (no credit left, signed out, its limit reached), that is no fault of the people who
 * are left: they wait until it goes on. After half a day the campaign asks first.
 */
import { CAMPAIGN_STOOD } from "../../../domain/api/campaigns/campaigns.ts";
import { openDaytimeFor } from "../../../domain/quiet-hours.ts";
import type { About, Again } from "../../ground/sending/again.ts";
import { isTooLate } from "../../ground/sending/late.ts";
import { accountZone } from "../../ground/settings/zone.ts";
import type { Account, Tx } from "../../ground/store/account.ts";
import type { Db } from "../../ground/store/sqlite.ts";
import { mainAccount } from "../../phone/connection.ts";
import { findCampaign, type SentCampaign } from "../campaigns.ts";
import { sendSoon } from "./queue.ts";
import { halt, recipientById } from "./recipients.ts";

/** Many computers are off at night, and a newsletter may come some hours late. */
export const PATIENCE = 12 * 3_600_000;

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

export const hasStoodLong = (now: Account["now"], { stands_since }: SentCampaign): boolean =>
  isTooLate({ now }, stands_since, PATIENCE);

export const askFirst = (tx: Tx, id: string): void => halt(tx, id, CAMPAIGN_STOOD);

/** Why one of its texts isn't taken at the moment, nor would others be. */
export function whyTextsWait(db: Db, id: string): string | undefined {
  const waits = db.get(
    `SELECT 1 FROM campaign_messages m JOIN jobs j ON j.kind = 'texts.send' AND j.key = m.text_id
     WHERE m.campaign_id = ? AND m.sent_at IS NULL AND j.party IS NOT NULL LIMIT 1`,
    id,
  );
  return waits && (mainAccount(db)?.problem ?? "Twilio can't be reached.");
}

/** Who has answered, or said STOP, isn't known. */
export const whyNotHeard = (db: Db): string =>
  mainAccount(db)?.problem ??
  "It waits until new messages could be fetched, as somebody may have answered.";

/** Of a campaign that stands still, nothing goes; whoever was to get the text waits with the others. So they do at night. */
export function textAgain(tx: Tx, { id }: About, to: string): Again {
  const campaign = findCampaign(tx, recipientById(tx, id)?.campaign_id ?? "");
  const now = () => new Date(tx.now);
  if (campaign?.status !== "sending" || hasStoodLong(now, campaign)) {
    return { leftOut: "Left out: its campaign was paused or stopped." };
  }
  const time = openDaytimeFor(to, tx.now, accountZone(tx), campaign.sending_window);
  return time === tx.now ? {} : { leftOut: "It was too late in the day for it." };
}
