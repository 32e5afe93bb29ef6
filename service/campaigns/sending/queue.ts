/** When a campaign is looked at next. */
import { schedule } from "../../jobs/jobs.ts";
import type { Tx } from "../../store/account.ts";

export const sendSoon = (tx: Tx, id: string, dueAt: string | number = tx.now): void =>
  schedule(tx, { kind: "campaigns.send", key: id, dueAt, payload: { id } });

/** Something that they waited for has changed. */
export function sendOn(tx: Tx): void {
  const waiting = "SELECT id FROM campaigns WHERE status = 'sending' AND deleted_at IS NULL";
  for (const { id } of tx.all<{ id: string }>(waiting)) sendSoon(tx, id);
}
