/**
 * Keeps the account's entries and a calendar elsewhere equal: what changed there comes in first, then what changed here
 * goes out. Each event keeps what both sides last agreed on, so it is known who changed something; where both did, the
 * later change counts.
 */
import { DAY_MS } from "../../../domain/durations.ts";
import { listen } from "../../ground/jobs/events.ts";
import type { Finish, JobHandler } from "../../ground/jobs/jobs.ts";
import { schedule } from "../../ground/jobs/jobs.ts";
import type { OutsideCalendar, Window } from "../../ground/providers/calendars.ts";
import { Refusal } from "../../ground/refusal.ts";
import type { Service } from "../../ground/service.ts";
import { type Account, type Tx, update } from "../../ground/store/account.ts";
import type { Db } from "../../ground/store/sqlite.ts";
import { type Counts, takeIn } from "./coming-in.ts";
import {
  type Connection,
  connectionTo,
  forgetToken,
  openCalendar,
  openMicrosoft,
  type Provider,
} from "./connections.ts";
import { sendChanges } from "./going-out.ts";
import { findMissing, type News } from "./missing.ts";

const BACK = 30 * DAY_MS;
const AHEAD = 365 * DAY_MS;
/** The window moves on with a fresh list. */
const CURSOR_LASTS = 7 * DAY_MS;
const EVERY = 90_000;
const SOON = 2_000;

const ENDED = ["GOOGLE_SIGNED_OUT", "MICROSOFT_SIGNED_OUT"];

/** One at a time for an account and provider: the user's "Sync now" may meet the usual one. */
const underWay = new Map<string, Promise<Counts>>();

export function syncCalendar(
  service: Service,
  account: Account,
  provider: Provider,
): Promise<Counts> {
  const key = `${account.id} ${provider}`;
  const running =
    underWay.get(key) ?? sync(service, account, provider).finally(() => underWay.delete(key));
  underWay.set(key, running);
  return running;
}

async function sync(
  service: Service,
  account: Account,
  provider: Provider,
  isAgain = false,
): Promise<Counts> {
  const connection = connectionTo(account, provider);
  if (!connection) return { inserted: 0, updated: 0, deleted: 0, ignored: 0 };
  const calendar = openCalendar(service, account, connection);
  const now = service.now().getTime();
  const window = windowAt(now);
  try {
    const news = await newsOf(account, calendar, connection, now);
    const { isWhole, cursor } = news;
    const counts = await takeIn(
      account,
      connection,
      await findMissing(account, provider, calendar, news),
    );
    account.write((tx) =>
      update(tx, "outside_calendars", connection.id, {
        cursor: cursor || null,
        ...(isWhole && { cursor_since: new Date(now).toISOString() }),
      }),
    );
    await sendChanges(account, provider, calendar, window);
    const hasTeams =
      provider === "microsoft" && isWhole
        ? await openMicrosoft(service, account, connection).hasTeams()
        : connection.has_teams === 1;
    tell(account, connection, {
      last_sync_at: service.now().toISOString(),
      last_sync_error: null,
      needs_reconnect: 0,
      has_teams: hasTeams ? 1 : 0,
    });
    return counts;
  } catch (failure) {
    const isOver = failure instanceof Refusal && ENDED.includes(failure.code);
    // The passing key may have ended early, or the clock was set back: a fresh one tells.
    if (isOver && forgetToken(connection) && !isAgain)
      return sync(service, account, provider, true);
    const message = failure instanceof Refusal ? failure.message : "The calendar can't be reached.";
    tell(account, connection, { last_sync_error: message, ...(isOver && { needs_reconnect: 1 }) });
    throw failure;
  }
}

async function newsOf(
  db: Db,
  calendar: OutsideCalendar,
  connection: Connection,
  now: number,
): Promise<News> {
  const cursor = isKnown(db, connection.provider) ? usableCursor(connection, now) : null;
  if (cursor) {
    // A cursor keeps to the window that it began with.
    const window = windowAt(Date.parse(connection.cursor_since ?? ""));
    const changes = await calendar.changes(cursor, window);
    if (changes) return { ...changes, isWhole: false, window };
  }
  const window = windowAt(now);
  const all = await calendar.changes(null, window);
  if (!all) throw new Error("The calendar changed while it was listed.");
  return { ...all, isWhole: true, window };
}

const tell = (account: Account, { id }: Connection, fields: Partial<Connection>) =>
  account.write((tx) => update(tx, "outside_calendars", id, fields));

function windowAt(now: number): Window {
  const day = Math.floor(now / DAY_MS) * DAY_MS;
  return { from: new Date(day - BACK).toISOString(), to: new Date(day + AHEAD).toISOString() };
}

/** A reset or a restored backup takes along what was known. */
const isKnown = (db: Db, provider: Provider): boolean =>
  db.get("SELECT 1 FROM outside_events WHERE provider = ? LIMIT 1", provider) !== undefined;

function usableCursor({ cursor, cursor_since }: Connection, now: number): string | null {
  const isFresh = cursor_since !== null && now - Date.parse(cursor_since) < CURSOR_LASTS;
  return isFresh ? cursor : null;
}

export const SYNC_JOB = "calendar.sync";

/** Runs for as long as the calendar is connected. */
export const syncJob: JobHandler<{ provider: Provider }> = {
  async run({ service, account, payload: { provider } }): Promise<Finish> {
    await syncCalendar(service, account, provider).catch((failure: unknown) => {
      // The calendar's card tells the user.
      if (!(failure instanceof Refusal)) console.error("[calendar]", failure);
    });
    return (tx) => {
      const connection = connectionTo(tx, provider);
      if (connection && !connection.needs_reconnect) syncIn(tx, provider, EVERY, true);
    };
  },
};

/** With `later` only where none is waiting already. */
function syncIn(tx: Tx, provider: Provider, wait: number, later = false): void {
  const waits = tx.get(
    "SELECT id FROM jobs WHERE kind = ? AND key = ? AND state = 'waiting'",
    SYNC_JOB,
    provider,
  );
  if (later && waits) return;
  schedule(tx, { kind: SYNC_JOB, key: provider, dueAt: wait, payload: { provider } });
}

export const syncSoon = (tx: Tx, provider: Provider): void => syncIn(tx, provider, SOON);

/** Whatever changes here goes out a moment later. */
export const sendingElsewhere = listen(
  ["task.created", "task.updated", "task.completed", "task.deleted"],
  (tx) => {
    for (const provider of connected(tx)) syncSoon(tx, provider);
  },
  { wants: (_, db) => connected(db).length > 0 },
);

const connected = (db: Db): Provider[] =>
  (["google", "microsoft"] as const).filter((one) => connectionTo(db, one));
