import { dateKeyInZone, zonedTimeToInstant } from "../../../domain/zones.ts";
import { accountZone } from "../../ground/settings/zone.ts";
import type { Db } from "../../ground/store/sqlite.ts";
import { savedConfig } from "../scripts/stored.ts";

/** Whether a cap of the day or the month is reached. There are none until somebody saves them. */
export function hasSpentAll(db: Db, now: Date): boolean {
  const config = savedConfig(db);
  if (!config) return false;
  const zone = accountZone(db);
  const today = dateKeyInZone(now.getTime(), zone);
  const since = (day: string) =>
    db.get<{ cents: number }>(
      "SELECT coalesce(sum(cost_cents), 0) AS cents FROM ai_calls WHERE started_at >= ?",
      new Date(zonedTimeToInstant(day, "00:00", zone)).toISOString(),
    )?.cents ?? 0;
  return (
    since(today) >= config.daily_spend_cap_cents ||
    since(`${today.slice(0, 7)}-01`) >= config.monthly_spend_cap_cents
  );
}
