/** Logs events of all accounts for the admin console. */

import type { ActivityKind, AdminActivityEvent } from "../../../domain/api/admin.ts";
import { DAY_MS } from "../../../domain/durations.ts";
import type { Service } from "../service.ts";
import type { Db } from "../store/sqlite.ts";
import { timeAfter } from "../store/times.ts";

export const DAYS_KEPT = 90;

interface AdminLogEntry {
  kind: ActivityKind;
  text: string;
  userId?: string;
}

export const daysAgo = (now: Date, days: number): string =>
  timeAfter(now.toISOString(), -days * DAY_MS);

export function addToAdminLog(
  { directory, now }: Pick<Service, "directory" | "now">,
  { kind, text, userId }: AdminLogEntry,
): void {
  directory.run("DELETE FROM happenings WHERE at < ?", daysAgo(now(), DAYS_KEPT));
  directory.run(
    "INSERT INTO happenings (at, kind, text, user_id) VALUES (?, ?, ?, ?)",
    now().toISOString(),
    kind,
    text,
    userId,
  );
}

/** Removes the entries of an account before it is deleted. Entries about actions of staff stay. */
export const deleteFromAdminLog = (db: Db, userId: string): number =>
  db.run("DELETE FROM happenings WHERE user_id = ? AND kind <> 'admin'", userId);

export const readAdminLog = (db: Db, limit: number, userId?: string): AdminActivityEvent[] =>
  db.all(
    `SELECT h.id, h.at, h.kind, h.text, i.email FROM happenings h LEFT JOIN identities i ON i.id = h.user_id
     WHERE ${userId ? "h.user_id = ?" : "TRUE"}
     ORDER BY h.at DESC, h.id DESC LIMIT ?`,
    ...(userId ? [userId] : []),
    limit,
  );
