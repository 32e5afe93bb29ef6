/** Maintenance that staff starts by hand. */
import { setImmediate } from "node:timers/promises";
import type { PurgeReply } from "../../domain/api/admin.ts";
import { daysAgo } from "../core/identity/admin-log.ts";
import { purge, purgeable } from "../core/records/purge.ts";
import type { Service } from "../core/service.ts";
import type { Account } from "../core/store/account.ts";
import { openInTurn } from "../core/store/opened.ts";
import { tablesWhere } from "../core/store/tables.ts";
import { countUnusedContacts, removeExamples, seedExamples } from "../onboarding/example-data.ts";
import { recordFiguresNow } from "./figures.ts";

const PAST_TIMES = [
  "created_at",
  "updated_at",
  "occurred_at",
  "sent_at",
  "received_at",
  "started_at",
  "ended_at",
];

/** Makes past events older by `days`, and leaves planned ones unchanged. Returns the number of changed rows. */
export async function ageRecords(account: Account, days: number): Promise<number> {
  let rows = 0;
  for (const table of tablesWhere(account.tables, ({ purged }) => purged).concat("activity")) {
    const columns = account
      .all<{ name: string }>("SELECT name FROM pragma_table_info(?)", table)
      .filter(({ name }) => PAST_TIMES.includes(name))
      .map(
        ({ name }) =>
          `${name} = iif(${name} <= ?1, strftime('%Y-%m-%dT%H:%M:%fZ', ${name}, ?2), ${name})`,
      );
    rows += account.write((tx) =>
      tx.run(`UPDATE ${table} SET ${columns.join(", ")}`, tx.now, `-${days} days`),
    );
    await setImmediate();
  }
  return rows;
}

/** Replaces the unused example records with new ones, whose dates fit today. */
export const renewExamples = (account: Account): { removed: number; seeded: number } =>
  account.write((tx) => {
    const removed = removeExamples(tx);
    seedExamples(tx);
    return { removed, seeded: countUnusedContacts(tx) };
  });

/** The limit for one request. The service updates the other accounts in the background. */
const MAX_UPDATED = 200;

export async function updateOutdatedAccounts(
  service: Service,
  target: number,
): Promise<{ updated: number; behind: number }> {
  const behind = service.directory.all<{ id: string }>(
    `SELECT i.id FROM identities i LEFT JOIN account_figures f ON f.user_id = i.id
     WHERE f.steps IS NOT ? OR f.trouble IS NOT NULL LIMIT ${MAX_UPDATED}`,
    target,
  );
  let updated = 0;
  for (const { id } of behind) {
    const account = service.account(id);
    await openInTurn(account, service.updates);
    if (!account.isOpen) continue;
    recordFiguresNow(service, account);
    updated++;
  }
  return { updated, behind: behind.length - updated };
}

/** Counts the records that were deleted at least `days` days ago. Deletes them for good if `isReal` is set. */
export async function purgeAll(
  service: Service,
  days: number,
  isReal: boolean,
): Promise<PurgeReply> {
  const until = daysAgo(service.now(), days);
  const reply: PurgeReply = { accounts: 0, records: 0, failed: 0 };
  for (const { id } of service.directory.all<{ id: string }>("SELECT id FROM identities")) {
    const account = service.account(id);
    await openInTurn(account, service.updates);
    try {
      const records = purgeable(account, until);
      if (isReal && records > 0) await purge(account, until);
      reply.records += records;
      reply.accounts++;
    } catch (error) {
      console.warn(`[admin] Account ${id} could not be purged:`, error);
      reply.failed++;
    }
    // Accounts that are already open don't wait for anything, so other requests need this pause.
    await setImmediate();
  }
  return reply;
}
