/**
 * Runs a function for all recipients of a campaign. There may be 50,000, so other requests run in between
 * (`store/chunks.ts`).
 *
 *   await forAllRecipients(account, id, (tx, rowIds) =>
 *     tx.run(`UPDATE … WHERE ${IN_CHUNK} AND status = 'queued'`, id, rowIds));
 */
import type { Account, Tx } from "../../core/store/account.ts";
import { writeInChunks } from "../../core/store/chunks.ts";

/**
 * SQL for the recipients with the row ids `?2`. It also checks the campaign `?1`, because SQLite may have given the row
 * id of a deleted recipient to another campaign's.
 */
export const IN_CHUNK = "rowid IN (SELECT value FROM json_each(?2)) AND +campaign_id = ?1";

export function forAllRecipients<Reply>(
  account: Account,
  campaign: string,
  body: (tx: Tx, rowIds: string) => Reply,
): Promise<Reply[]> {
  // In the order of the file, which makes writing faster.
  const rows = account.all<{ place: number }>(
    "SELECT rowid AS place FROM campaign_recipients WHERE campaign_id = ? ORDER BY rowid",
    campaign,
  );
  const allRowIds = rows.map(({ place }) => place);
  return writeInChunks(account, allRowIds, (tx, rowIds) => body(tx, JSON.stringify(rowIds)));
}
