/** The spending caps for the agent's calls. If one is reached, the agent takes no calls until the next day or month. */
import { z } from "zod";
import type { FrontdeskSpending, SpendingCaps } from "../../../domain/api/frontdesk.ts";
import { dateKeyInZone, zonedTimeToInstant } from "../../../domain/zones.ts";
import type { App } from "../../core/area.ts";
import { readBody } from "../../core/http/read.ts";
import { mergeWithStored, withBefore } from "../../core/records/changes.ts";
import { accountZone } from "../../core/settings/zone.ts";
import type { Db } from "../../core/store/sqlite.ts";
import { timeAfter } from "../../core/store/times.ts";
import type { TimeLeft } from "../../phone/answering/function.ts";
import { updateAnsweringSoon } from "../../phone/answering/scheduling.ts";
import { cents, configSchema, saveConfig, savedConfig } from "../scripts/stored.ts";

const caps = z.object({ daily_spend_cap_cents: cents, monthly_spend_cap_cents: cents });

export function spendingRoutes(app: App): void {
  app.get("/frontdesk-spending", (c) => c.json(spendingOf(c.var.account, c.var.account.now())));

  app.put("/frontdesk-spending", async (c) => {
    const wanted = await readBody(c, withBefore(caps));
    const { account } = c.var;
    account.write((tx) => {
      const config = savedConfig(tx) ?? { ...configSchema.parse({}), enabled: true };
      saveConfig(tx, { ...config, ...mergeWithStored(capsOf(tx), wanted) });
      updateAnsweringSoon(tx);
    });
    return c.json(spendingOf(account, account.now()));
  });
}

function capsOf(db: Db): SpendingCaps {
  const { daily_spend_cap_cents, monthly_spend_cap_cents } =
    savedConfig(db) ?? configSchema.parse({});
  return { daily_spend_cap_cents, monthly_spend_cap_cents };
}

function periodsOf(db: Db, now: Date) {
  const zone = accountZone(db);
  const today = Temporal.PlainDate.from(dateKeyInZone(now.getTime(), zone));
  const timeOf = (day: Temporal.PlainDate) =>
    new Date(zonedTimeToInstant(day.toString(), "00:00", zone)).toISOString();
  return { today, month: today.with({ day: 1 }), timeOf };
}

/** About what ElevenLabs charges. Used until there are calls with a price. */
const USUAL_CENTS_PER_SECOND = 12 / 60;

/**
 * Conversations since a time. `cents` is null until the call is finished. If ElevenLabs gives no price, the length
 * counts.
 */
const CONVERSATIONS = `SELECT started_at, duration_seconds AS seconds,
    coalesce(cost_cents, iif(settled_at IS NULL, NULL, round(duration_seconds * ${USUAL_CENTS_PER_SECOND}))) AS cents
  FROM ai_calls WHERE started_at >= ? AND conversation_id IS NOT NULL`;

function spendingOf(db: Db, now: Date): FrontdeskSpending {
  const { today, month, timeOf } = periodsOf(db, now);
  const since = (day: Temporal.PlainDate) =>
    db.get<{ cents: number }>(
      `SELECT CAST(coalesce(sum(cents), 0) AS INTEGER) AS cents FROM (${CONVERSATIONS})`,
      timeOf(day),
    )?.cents ?? 0;
  const spending = { ...capsOf(db), today_cents: since(today), month_cents: since(month) };
  const isOver = (name: "daily" | "monthly", spent: number) =>
    spent >= spending[`${name}_spend_cap_cents`];
  const next = isOver("monthly", spending.month_cents)
    ? month.add({ months: 1 })
    : isOver("daily", spending.today_cents) && today.add({ days: 1 });
  return { ...spending, off_until: next ? timeOf(next) : null };
}

/** Returns until when the agent takes no calls because a cap is reached, or null. */
export const spentUntil = (db: Db, now: Date): string | null => spendingOf(db, now).off_until;

export const SPENT = "The spending cap for Ilvy's calls is reached.";

/** Keeps the remaining time finite if calls cost next to nothing. */
const MIN_CENTS_PER_SECOND = 0.01;
const MIN_SECONDS = 60;

/** Converts the caps to seconds, for the function at Twilio, which also works while this computer is off. */
export function timeLeft(db: Db, now: Date): TimeLeft {
  const { today, month, timeOf } = periodsOf(db, now);
  const talks = db.all<{ started_at: string; cents: number | null; seconds: number }>(
    `${CONVERSATIONS} ORDER BY started_at`,
    timeOf(month),
  );
  // From the first conversation without a price on, the function subtracts the time itself.
  const firstUnpriced = talks.findIndex(({ cents }) => cents === null);
  const priced = firstUnpriced < 0 ? talks : talks.slice(0, firstUnpriced);
  const last = priced.at(-1)?.started_at;
  const centsSince = (time: string) =>
    priced.reduce((sum, { started_at, cents }) => sum + (started_at < time ? 0 : (cents ?? 0)), 0);
  const spent = centsSince(timeOf(month));
  const seconds = priced.reduce((sum, talk) => sum + talk.seconds, 0);
  const price = seconds < MIN_SECONDS ? USUAL_CENTS_PER_SECOND : spent / seconds;
  const timeFor = (cents: number) => Math.floor(cents / Math.max(price, MIN_CENTS_PER_SECOND));
  const { daily_spend_cap_cents: daily, monthly_spend_cap_cents: monthly } = capsOf(db);
  return {
    since: talks[firstUnpriced]?.started_at ?? (last ? timeAfter(last, 1_000) : timeOf(month)),
    day: today.toString(),
    today: timeFor(daily - centsSince(timeOf(today))),
    month: timeFor(monthly - spent),
    daily: timeFor(daily),
    monthly: timeFor(monthly),
  };
}
