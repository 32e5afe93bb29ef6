/**
 * The daily limits for emails of campaigns, in all and for each domain. Emails above a limit are sent on the following
 * days.
 */
import { z } from "zod";
import type { SendingSettings } from "../../../domain/api/campaigns/sending.ts";
import { nextTime } from "../../../domain/due-times.ts";
import { dateKeyInZone, zonedTimeToInstant } from "../../../domain/zones.ts";
import type { App } from "../../core/area.ts";
import { readBody, text } from "../../core/http/read.ts";
import { assertNoConflict, withBefore } from "../../core/records/changes.ts";
import { readSetting, writeSetting } from "../../core/settings/stored.ts";
import { accountZone } from "../../core/settings/zone.ts";
import type { Db } from "../../core/store/sqlite.ts";
import { sendAllSoon } from "../sending/queue.ts";

const cap = z.number().int().min(0, "is below zero");
const stored = z.object({ all: cap.nullable(), domains: z.record(z.string(), cap) });
/** With a domain, this changes the limit of that domain, otherwise that of all emails. */
const change = z.object({
  daily_email_send_cap: cap.nullable(),
  domain: text(300).trim().toLowerCase().min(1, "is missing").optional(),
});
const KEY = "campaign_caps";

const capsOf = (db: Db) => readSetting(db, KEY, stored) ?? { all: null, domains: {} };

export function capRoutes(app: App): void {
  app.get("/sending-settings", (c) => c.json(settingsOf(c.var.account, c.var.account.now())));

  app.patch("/sending-settings", async (c) => {
    const { domain, before, ...wanted } = await readBody(c, withBefore(change));
    const limit = wanted.daily_email_send_cap;
    const { account } = c.var;
    account.write((tx) => {
      const { all, domains } = capsOf(tx);
      const present = { daily_email_send_cap: domain ? (domains[domain] ?? null) : all };
      assertNoConflict(present, wanted, before);
      const others = Object.entries(domains).filter(([name]) => name !== domain);
      const ownDomain = domain && limit !== null ? [[domain, limit] as const] : [];
      writeSetting(tx, KEY, {
        all: domain ? all : limit,
        domains: Object.fromEntries([...others, ...ownDomain]),
      });
      sendAllSoon(tx);
    });
    return c.json(settingsOf(account, account.now()));
  });
}

function settingsOf(db: Db, now: Date): SendingSettings {
  const { all, domains } = capsOf(db);
  const sent_today = sentToday(db, now);
  return {
    daily_email_send_cap: all,
    sent_today,
    remaining_today: all === null ? null : Math.max(all - sent_today, 0),
    timezone: accountZone(db),
    domain_caps: Object.entries(domains).map(([domain, cap]) => {
      const sent = sentToday(db, now, domain);
      return { domain, cap, sent_today: sent, remaining_today: Math.max(cap - sent, 0) };
    }),
  };
}

/** Emails that are just being sent count, too. */
export function remainingToday(db: Db, now: Date, domain: string): number {
  const { all, domains } = capsOf(db);
  const domainCap = domains[domain];
  const remaining = (limit: number | null | undefined, of?: string) =>
    limit == null
      ? Number.POSITIVE_INFINITY
      : limit - sentToday(db, now, of) - countOnTheWay(db, of);
  return Math.min(remaining(all), remaining(domainCap, domain));
}

const countOnTheWay = (db: Db, domain?: string): number =>
  db.get<{ count: number }>(
    `SELECT coalesce(sum(json_array_length(recipients)), 0) AS count FROM campaign_batches
     WHERE ?1 IS NULL OR domain = ?1`,
    domain,
  )?.count ?? 0;

export function nextMidnight(db: Db, now: Date): string {
  const next = nextTime({ zone: accountZone(db), time: "00:00" }, now.getTime());
  return new Date(next as number).toISOString();
}

function sentToday(db: Db, now: Date, domain?: string): number {
  const zone = accountZone(db);
  const midnight = zonedTimeToInstant(dateKeyInZone(now.getTime(), zone), "00:00", zone);
  const row = db.get<{ count: number }>(
    `SELECT count(*) AS count FROM campaign_messages
     WHERE channel = 'email' AND sent_at >= ?1 AND (?2 IS NULL OR domain = ?2)`,
    new Date(midnight).toISOString(),
    domain,
  );
  return row?.count ?? 0;
}
