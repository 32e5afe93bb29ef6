/** Whatever names a contact names the one with whom they are merged, but for what a contact has only once. */
import type { Account, Tx } from "../ground/store/account.ts";
import { inParts } from "../ground/store/parts.ts";
import { linksTo, type Tables } from "../ground/store/tables.ts";
import { timeAfter } from "../ground/store/times.ts";

export function moveLinks(tx: Tx, keptId: string, otherIds: string[]): void {
  for (const { table, names, change } of waysToName(tx.tables)) {
    tx.run(`UPDATE ${table} SET ${change} WHERE ${names}`, keptId, JSON.stringify(otherIds));
  }
}

/** What decides nothing any more once it is a month old. Waiting messages and running workflows do. */
const OVER: Record<string, string> = {
  activity: "TRUE",
  calls: "TRUE",
  campaign_recipients: "due_at IS NULL",
  email_messages: "folder IN ('inbox', 'sent', 'archive')",
  sms_messages: "status NOT IN ('scheduled', 'queued', 'sending')",
};
const MONTH = 31 * 24 * 3_600_000;
/** Of one table. Less is sooner done at once. */
const MANY = 250;

/**
 * Goes ahead of a merge, which would else keep others waiting for the thousands of lines of many years. Where it breaks off
 * people merge them once more: they are one person all the same.
 */
export async function movePast(
  account: Account,
  keptId: string,
  otherIds: string[],
): Promise<void> {
  const since = timeAfter(account.now().toISOString(), -MONTH);
  for (const { table, names, change } of waysToName(account.tables)) {
    if (!OVER[table]) continue;
    const past = account.all<{ place: number }>(
      `SELECT rowid AS place FROM ${table} WHERE ${names} AND ${OVER[table]} AND created_at < ?3`,
      keptId,
      JSON.stringify(otherIds),
      since,
    );
    if (past.length < MANY) continue;
    const places = past.map(({ place }) => place);
    await inParts(account, places, (tx, some) =>
      tx.run(
        `UPDATE ${table} SET ${change} WHERE rowid IN (SELECT value FROM json_each(?2))`,
        keptId,
        JSON.stringify(some),
      ),
    );
  }
}

/** In SQL, with the kept one's id as `?1` and those of the others as `?2`. */
function waysToName(tables: Tables): { table: string; names: string; change: string }[] {
  const others = "IN (SELECT value FROM json_each(?2))";
  const links = linksTo(tables, "contacts").filter(({ once }) => !once);
  return [
    ...links.map(({ table, column, kind }) => ({
      table,
      names: `${kind ? `${kind} = 'contact' AND` : ""} ${column} ${others}`,
      change: `${column} = ?1`,
    })),
    {
      table: "sms_messages",
      names: "thread_key IN (SELECT 'c:' || value FROM json_each(?2))",
      change: "thread_key = 'c:' || ?1",
    },
    {
      table: "activity",
      names: `json_extract(metadata, '$.contact_id') ${others}`,
      change: "metadata = json_set(metadata, '$.contact_id', ?1)",
    },
  ];
}
