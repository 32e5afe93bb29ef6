/** Plans the jobs of campaigns. */
import { schedule } from "../../core/jobs/jobs.ts";
import type { Tx } from "../../core/store/account.ts";
import { MAY_BE_DONE } from "../../core/store/restored.ts";

export const sendSoon = (tx: Tx, id: string, dueAt: string | number = tx.now): void =>
  schedule(tx, { kind: "campaigns.send", key: id, dueAt, payload: { id } });

export const startAt = (tx: Tx, id: string, dueAt: string): void =>
  schedule(tx, { kind: "campaigns.start", key: id, dueAt, payload: { id } });

/**
 * Pauses campaigns that come from a backup. They may have continued since it was made, or another computer may still
 * send them. Campaigns that were active here continue, because it is still known who got what (`campaignTables`).
 */
export function pauseRestored(tx: Tx): void {
  tx.run(
    `UPDATE campaigns SET status = 'paused', problem = ? WHERE status IN ('sending', 'scheduled')
       AND NOT EXISTS (SELECT 1 FROM jobs WHERE key = campaigns.id
         AND kind = iif(campaigns.status = 'sending', 'campaigns.send', 'campaigns.start'))`,
    "This campaign came back with a backup. Resume it if it is still to go out.",
  );
  tx.run("UPDATE campaigns SET totals = NULL, stopped_in = NULL");
}

export const pauseBroughtBack = (tx: Tx, { id }: { id: string }): void => {
  tx.run(
    "UPDATE campaigns SET status = 'paused', problem = ? WHERE id = ? AND status IN ('sending', 'scheduled')",
    `${MAY_BE_DONE} Resume it if it is still to go out.`,
    id,
  );
};

/** Corrects the due times of recipients who got their last message while the clock was ahead. */
export function correctDueTimes(tx: Tx, { id }: { id: string }): void {
  const from = "coalesce(last_at, created_at)";
  tx.run(
    `UPDATE campaign_recipients SET last_at = iif(last_at IS NULL, NULL, ?2),
       due_at = strftime('%Y-%m-%dT%H:%M:%fZ', due_at, (unixepoch(?2) - unixepoch(${from})) || ' seconds')
     WHERE campaign_id = ?1 AND due_at > ?2 AND ${from} > ?2`,
    id,
    tx.now,
  );
  sendSoon(tx, id);
}

/** Checks all active campaigns at once, because a limit that they waited for has changed. */
export function sendAllSoon(tx: Tx): void {
  const waiting = "SELECT id FROM campaigns WHERE status = 'sending' AND deleted_at IS NULL";
  for (const { id } of tx.all<{ id: string }>(waiting)) sendSoon(tx, id);
}
