/**
 * Work on all recipients of a campaign, who may be 50,000: others are served in between (`store/parts.ts`).
 *
 *   await everybody(account, id, (tx, some) => tx.run(`UPDATE … WHERE ${AMONG} AND status = 'queued'`, id, some));
 */
import type { Account, Tx } from "../../ground/store/account.ts";
import { inParts } from "../../ground/store/parts.ts";

/** Of the campaign `?1`, those in `?2`: the place of one who has gone since may be another campaign's by now. */
export const AMONG = "rowid IN (SELECT value FROM json_each(?2)) AND +campaign_id = ?1";

export function everybody<Reply>(
  account: Account,
  campaign: string,
  body: (tx: Tx, some: string) => Reply,
): Promise<Reply[]> {
  // Neighbours in the file are written together.
  const all = account.all<{ place: number }>(
    "SELECT rowid AS place FROM campaign_recipients WHERE campaign_id = ? ORDER BY rowid",
    campaign,
  );
  const places = all.map(({ place }) => place);
  return inParts(account, places, (tx, some) => body(tx, JSON.stringify(some)));
}
