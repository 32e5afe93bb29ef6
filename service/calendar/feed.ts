/**
 * The calendar feed: a private address where other programs read the account's meetings and events. Each date of a
 * series is listed, so that no program has to understand exceptions and time zones.
 */

import { randomUUID } from "node:crypto";
import { setImmediate } from "node:timers/promises";
import type { Hono } from "hono";
import type ICAL from "ical.js";
import { DAY_MS } from "../../domain/durations.ts";
import { openPrivateToken, privateToken } from "../core/guests/private-links.ts";
import { siteAddress } from "../core/guests/shop.ts";
import { refuse } from "../core/refusal.ts";
import type { Service } from "../core/service.ts";
import { accountZone } from "../core/settings/zone.ts";
import type { Account, Tx } from "../core/store/account.ts";
import type { Db } from "../core/store/sqlite.ts";
import { projectWithPauses } from "../tasks/projection.ts";
import { toEntry } from "./outside/entries.ts";

const BACK_MS = 30 * DAY_MS;
const AHEAD_MS = 183 * DAY_MS;
/** The address is made from an id that neither backups nor clients contain. */
const KEY = "calendar_feed";

export function feedAddress(service: Service, account: Account): string | null {
  const id = feedId(account);
  if (!id) return null;
  const token = privateToken(service, "calendar feed", account.id, id);
  return `${siteAddress(service)}/calendar/${token}.ics`;
}

/** Creates a new address. The former one stops working. */
export function createFeed(tx: Tx): void {
  removeFeed(tx);
  tx.run("INSERT INTO meta VALUES (?, ?)", KEY, randomUUID());
}

export function removeFeed(tx: Tx): void {
  tx.run("DELETE FROM meta WHERE key = ?", KEY);
}

export function serveFeed(app: Hono, service: Service): void {
  app.get("/calendar/:file{.+\\.ics}", async (c) => {
    const token = c.req.param("file").replace(/\.ics$/, "");
    const opened = openPrivateToken(service, "calendar feed", token);
    if (!opened || feedId(opened.account) !== opened.id) {
      throw refuse("NOT_FOUND", "This calendar link is no longer in use.");
    }
    return c.body(await readCalendar(opened.account), 200, {
      "content-type": "text/calendar; charset=utf-8",
      "cache-control": "private, no-cache",
    });
  });
}

const feedId = (db: Db): string | undefined =>
  db.get<{ value: string }>("SELECT value FROM meta WHERE key = ?", KEY)?.value;

type Entry = Parameters<typeof toEntry>[0] & {
  uid: string;
  updated_at: string;
};

const running = new WeakMap<Account, Promise<string>>();

/** Runs once for all programs that ask at the same time. */
function readCalendar(account: Account): Promise<string> {
  const current = running.get(account);
  if (current) return current;
  const written = writeCalendar(account).finally(() => running.delete(account));
  running.set(account, written);
  return written;
}

const BATCH_SIZE = 100;
const END = "END:VCALENDAR";

async function writeCalendar(account: Account): Promise<string> {
  const { default: ical } = await import("ical.js");
  const zone = accountZone(account);
  const calendar = new ical.Component("vcalendar");
  calendar.addPropertyWithValue("version", "2.0");
  calendar.addPropertyWithValue("prodid", "-//Halvery//Calendar//EN");
  calendar.addPropertyWithValue("x-wr-calname", "Halvery");
  const events: string[] = [];
  for (const entry of await feedEntries(account)) {
    events.push(`${toEvent(ical, entry, zone)}\r\n`);
    // Thousands of events take a second, so others get a pause.
    if (events.length % BATCH_SIZE === 0) await setImmediate();
  }
  return `${calendar.toString().replace(END, "")}${events.join("")}${END}\r\n`;
}

function toEvent(ical: typeof ICAL, entry: Entry, zone: string): ICAL.Component {
  const event = new ical.Component("vevent");
  const { start, end, isAllDay, title, place } = toEntry(entry, zone);
  const instant = (time: string) => ical.Time.fromJSDate(new Date(time), true);
  const at = isAllDay ? (date: string) => ical.Time.fromDateString(date) : instant;
  event.addPropertyWithValue("uid", `${entry.uid}@halvery`);
  event.addPropertyWithValue("dtstamp", instant(entry.updated_at));
  event.addPropertyWithValue("dtstart", at(start));
  event.addPropertyWithValue("dtend", at(end));
  event.addPropertyWithValue("summary", title);
  if (place) event.addPropertyWithValue("location", place);
  return event;
}

async function feedEntries(account: Account): Promise<Entry[]> {
  const now = account.now().getTime();
  const from = new Date(now - BACK_MS).toISOString();
  const to = new Date(now + AHEAD_MS).toISOString();
  // A date of a series keeps its uid when it is stored as a task.
  const stored = account.all<Entry>(
    `SELECT *, iif(series_date IS NULL, id, recurrence_root || '_' || series_date) AS uid
     FROM tasks WHERE deleted_at IS NULL AND kind <> 'task' AND due_at BETWEEN ? AND ? ORDER BY due_at`,
    from,
    to,
  );
  const repeated = (await projectWithPauses(account, { from, to })).filter(
    ({ kind }) => kind !== "task",
  );
  return [
    ...stored,
    ...repeated.map((date) => ({ ...date, uid: date.id, updated_at: date.created_at })),
  ];
}
