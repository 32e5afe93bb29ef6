/** What her calls may cost. Above it she takes none, until the next day or month begins. */
import { z } from "zod";
import type { FrontdeskSpending, SpendingCaps } from "../../../domain/api/frontdesk.ts";
import { dateKeyInZone, zonedTimeToInstant } from "../../../domain/zones.ts";
import type { App } from "../../ground/area.ts";
import { readBody } from "../../ground/http/read.ts";
import { changing, withOthersChanges } from "../../ground/records/changes.ts";
import { accountZone } from "../../ground/settings/zone.ts";
import type { Db } from "../../ground/store/sqlite.ts";
import { answerAnew } from "../../phone/answering/renewal.ts";
import { cents, configSchema, saveConfig, savedConfig } from "../scripts/stored.ts";

const caps = z.object({ daily_spend_cap_cents: cents, monthly_spend_cap_cents: cents });

export function spendingRoutes(app: App): void {
  app.get("/frontdesk-spending", (c) => c.json(spendingOf(c.var.account, c.var.account.now())));

  app.put("/frontdesk-spending", async (c) => {
    const wanted = await readBody(c, changing(caps));
    const { account } = c.var;
    account.write((tx) => {
      const config = savedConfig(tx) ?? { ...configSchema.parse({}), enabled: true };
      saveConfig(tx, { ...config, ...withOthersChanges(capsOf(tx), wanted) });
      answerAnew(tx);
    });
    return c.json(spendingOf(account, account.now()));
  });
}

function capsOf(db: Db): SpendingCaps {
  const { daily_spend_cap_cents, monthly_spend_cap_cents } =
    savedConfig(db) ?? configSchema.parse({});
  return { daily_spend_cap_cents, monthly_spend_cap_cents };
}

function spendingOf(db: Db, now: Date): FrontdeskSpending {
  const zone = accountZone(db);
  const today = Temporal.PlainDate.from(dateKeyInZone(now.getTime(), zone));
  const timeOf = (day: Temporal.PlainDate) =>
    new Date(zonedTimeToInstant(day.toString(), "00:00", zone)).toISOString();
  const since = (day: Temporal.PlainDate) =>
    db.get<{ cents: number }>(
      "SELECT coalesce(sum(cost_cents), 0) AS cents FROM ai_calls WHERE started_at >= ?",
      timeOf(day),
    )?.cents ?? 0;
  const month = today.with({ day: 1 });
  const spending = { ...capsOf(db), today_cents: since(today), month_cents: since(month) };
  const isOver = (name: "daily" | "monthly", spent: number) =>
    spent >= spending[`${name}_spend_cap_cents`];
  const next = isOver("monthly", spending.month_cents)
    ? month.add({ months: 1 })
    : isOver("daily", spending.today_cents) && today.add({ days: 1 });
  return { ...spending, off_until: next ? timeOf(next) : null };
}

/** Until when she takes no calls, since a cap is reached; null while she does. */
export const spentUntil = (db: Db, now: Date): string | null => spendingOf(db, now).off_until;

export const SPENT = "The spending cap for Ilvy's calls is reached.";
