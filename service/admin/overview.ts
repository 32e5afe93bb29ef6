/** Computes the overview of all accounts for staff. This is fast, because it reads only the directory. */
import type { AdminOverview, TenantSchemaStatus } from "../../domain/api/admin.ts";
import { daysAgo } from "../core/identity/admin-log.ts";
import type { Service } from "../core/service.ts";
import type { Db } from "../core/store/sqlite.ts";
import { failuresSince } from "./failures.ts";

export function overview({ directory, now, lastTick }: Service): AdminOverview {
  const day = daysAgo(now(), 1);
  const sums = directory.get<Omit<AdminOverview, "errors_24h" | "cron_last_tick">>(
    `SELECT count(*) AS users, coalesce(sum(i.email_verified_at IS NULL), 0) AS unverified,
       coalesce(sum(i.is_admin), 0) AS staff, coalesce(sum(i.created_at >= ?), 0) AS signups_7d,
       coalesce(sum(f.sends_queued), 0) AS sends_queued, coalesce(sum(f.jobs_failing), 0) AS jobs_failing,
       (SELECT coalesce(sum(count), 0) FROM failed_sends WHERE day >= ?) AS sends_failed
     FROM identities i LEFT JOIN account_figures f ON f.user_id = i.id`,
    daysAgo(now(), 7),
    day.slice(0, 10),
  );
  return {
    ...(sums as NonNullable<typeof sums>),
    errors_24h: failuresSince(directory, day),
    cron_last_tick: lastTick?.toISOString() ?? null,
  };
}

export const tenantStatuses = (db: Db, target: number): TenantSchemaStatus[] =>
  db
    .all<Omit<TenantSchemaStatus, "schema_current">>(
      `SELECT i.id AS user_id, i.email, f.steps AS schema_version, ? AS current_schema_version,
         f.trouble AS last_migration_error, f.trouble_at AS last_migration_attempt_at
       FROM identities i LEFT JOIN account_figures f ON f.user_id = i.id ORDER BY i.email`,
      target,
    )
    .map((row) => ({ ...row, schema_current: row.schema_version === target }));
