/** How many campaign mails may go out a day, in all and from each domain. What is over goes on following days. */
import { z } from "zod";
import type { SendingSettings } from "../../../domain/api/campaigns/sending.ts";
import { nextTime } from "../../../domain/due-times.ts";
import { dateKeyInZone, zonedTimeToInstant } from "../../../domain/zones.ts";
import type { App } from "../../ground/area.ts";
import { readBody, text } from "../../ground/http/read.ts";
import { changing, keepOthersChanges } from "../../ground/records/changes.ts";
import { readStored, store } from "../../ground/settings/stored.ts";
import { accountZone } from "../../ground/settings/zone.ts";
import type { Db } from "../../ground/store/sqlite.ts";
import { sendOn } from "../sending/queue.ts";

const cap = z.number().int().min(0, "is below zero");
const stored = z.object({ all: cap.nullable(), domains: z.record(z.string(), cap) });
/** Of all mails, or of one domain's. */
const change = z.object({
  daily_email_send_cap: cap.nullable(),
  domain: text(300).trim().toLowerCase().min(1, "is missing").optional(),
});
const KEY = "campaign_caps";

const capsOf = (db: Db) => readStored(db, KEY, stored) ?? { all: null, domains: {} };

export function capRoutes(app: App): void {
  app.get("/sending-settings", (c) => c.json(settingsOf(c.var.account, c.var.account.now())));

  app.patch("/sending-settings", async (c) => {
    const { domain, before, ...wanted } = await readBody(c, changing(change));
    const most = wanted.daily_email_send_cap;
    const { account } = c.var;
    account.write((tx) => {
      const { all, domains } = capsOf(tx);
      const present = { daily_email_send_cap: domain ? (domains[domain] ?? null) : all };
      keepOthersChanges(present, wanted, before);
      const others = Object.entries(domains).filter(([name]) => name !== domain);
      const own = domain && most !== null ? [[domain, most] as const] : [];
      store(tx, KEY, {
        all: domain ? all : most,
        domains: Object.fromEntries([...others, ...own]),
      });
      sendOn(tx);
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

/** How many more may go out from there today, besides those that any campaign is handing over. */
export function roomToday(db: Db, now: Date, domain: string): number {
  const { all, domains } = capsOf(db);
  const own = domains[domain];
  const left = (most: number | null | undefined, of?: string) =>
    most == null ? Number.POSITIVE_INFINITY : most - sentToday(db, now, of) - onTheWay(db, of);
  return Math.min(left(all), left(own, domain));
}

const onTheWay = (db: Db, domain?: string): number =>
  db.get<{ count: number }>(
    `SELECT coalesce(sum(json_array_length(recipients)), 0) AS count FROM campaign_batches
     WHERE ?1 IS NULL OR domain = ?1`,
    domain,
  )?.count ?? 0;

/** When the counts begin anew. */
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
