/** Copies the figures that the staff console lists to the directory, at most once a minute for each account in use. */

import { MINUTE_MS } from "../../domain/durations.ts";
import { addToAdminLog, daysAgo } from "../core/identity/admin-log.ts";
import type { Service } from "../core/service.ts";
import type { Account } from "../core/store/account.ts";
import type { Db } from "../core/store/sqlite.ts";
import { countQueued, failedByDay } from "./sends.ts";

const recordedAt = new WeakMap<Account, number>();

export function recordFigures(service: Service, account: Account): void {
  const time = service.now().getTime();
  if (Math.abs(time - (recordedAt.get(account) ?? 0)) >= MINUTE_MS)
    recordFiguresNow(service, account);
}

export function recordFiguresNow(service: Service, account: Account): void {
  recordedAt.set(account, service.now().getTime());
  try {
    storeFigures(service.directory, account);
    storeFailedSends(service, account);
  } catch (error) {
    // The account works without its figures.
    console.warn(`[admin] Figures of account ${account.id}:`, error);
  }
}

/** Records why the service can't open an account. The next successful `recordFigures` clears it. */
export function recordTrouble(service: Service, account: Account, error: unknown): void {
  const { directory, now } = service;
  const userId = account.id;
  const reason = error instanceof Error ? error.message : String(error);
  recordedAt.delete(account);
  try {
    const before = directory.get<{ trouble: string | null }>(
      "SELECT trouble FROM account_figures WHERE user_id = ?",
      userId,
    );
    if (!before?.trouble) {
      addToAdminLog(service, { kind: "migration", text: `Can't be worked at: ${reason}`, userId });
    }
    directory.run(
      `INSERT INTO account_figures (user_id, trouble, trouble_at) SELECT id, ?, ? FROM identities WHERE id = ?
       ON CONFLICT DO UPDATE SET trouble = excluded.trouble, trouble_at = excluded.trouble_at`,
      reason,
      now().toISOString(),
      userId,
    );
  } catch (failure) {
    console.warn(`[admin] Trouble of account ${account.id}:`, failure);
  }
}

/** How many migrations have run on an account. */
export const migrationCount = (db: Db): number =>
  db.get<{ count: number }>("SELECT count(*) AS count FROM schema_steps")?.count ?? 0;

interface Figures {
  display_name: string | null;
  first_name: string | null;
  last_name: string | null;
  suspended: string;
  jobs_failing: number;
}

function storeFigures(directory: Db, account: Account): void {
  const figures = account.get<Figures>(
    `SELECT display_name, first_name, last_name,
       coalesce((SELECT value FROM meta WHERE key = 'suspended'), '') AS suspended,
       (SELECT count(*) FROM jobs WHERE state = 'waiting' AND tries > 0) AS jobs_failing
     FROM users WHERE id = ?`,
    account.id,
  );
  if (!figures) return;
  const row = {
    ...figures,
    sends_queued: countQueued(account, "sms") + countQueued(account, "email"),
    steps: migrationCount(account),
    trouble: null,
    trouble_at: null,
  };
  const names = Object.keys(row);
  directory.run(
    `INSERT INTO account_figures (user_id, ${names.join(", ")})
     SELECT id, ${names.map(() => "?").join(", ")} FROM identities WHERE id = ?
     ON CONFLICT DO UPDATE SET ${names.map((name) => `${name} = excluded.${name}`).join(", ")}
     WHERE ${names.map((name) => `${name} IS NOT excluded.${name}`).join(" OR ")}`,
    ...Object.values(row),
    account.id,
  );
}

function storeFailedSends(service: Service, account: Account): void {
  const { directory, now } = service;
  const yesterday = daysAgo(now(), 1).slice(0, 10);
  for (const { day, count } of failedByDay(account, yesterday)) {
    const isNews = directory.run(
      "INSERT OR IGNORE INTO failed_sends (user_id, day, count) VALUES (?, ?, ?)",
      account.id,
      day,
      count,
    );
    if (isNews) {
      const text = "Messages could not be sent. The account's health tells how many.";
      addToAdminLog(service, { kind: "sends", text, userId: account.id });
    }
    directory.run(
      "UPDATE failed_sends SET count = ? WHERE user_id = ? AND day = ? AND count <> ?",
      count,
      account.id,
      day,
      count,
    );
  }
}
