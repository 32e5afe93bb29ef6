/**
 * Keeps the account's entries and an outside calendar equal: takes in changes from there, then sends changes from here.
 * Each event keeps what both sides last agreed on, so it is known who changed something. If both did, the later change
 * counts.
 */
import { DAY_MS } from "../../../domain/durations.ts";
import { listen } from "../../core/jobs/events.ts";
import type { FinalWrite, JobHandler } from "../../core/jobs/jobs.ts";
import { schedule } from "../../core/jobs/jobs.ts";
import type { OutsideCalendar, Window } from "../../core/providers/calendars.ts";
import { Refusal } from "../../core/refusal.ts";
import type { Service } from "../../core/service.ts";
import { type Account, type Tx, update } from "../../core/store/account.ts";
import type { Db } from "../../core/store/sqlite.ts";
import { type Counts, importEvents } from "./coming-in.ts";
import {
  type Connection,
  connectionTo,
  forgetToken,
  openCalendar,
  openMicrosoft,
  type Provider,
} from "./connections.ts";
import { sendChanges } from "./going-out.ts";
import { findMissing, type ListedEvents } from "./missing.ts";

const BACK_MS = 30 * DAY_MS;
const AHEAD_MS = 365 * DAY_MS;
/** After this time, all events are listed again, because the window has moved on. */
const CURSOR_VALID_MS = 7 * DAY_MS;
const INTERVAL_MS = 90_000;
const SOON_MS = 2_000;

const SIGNED_OUT = ["GOOGLE_SIGNED_OUT", "MICROSOFT_SIGNED_OUT"];

/** One sync at a time for each account and provider, also if the user presses "Sync now". */
const running = new Map<string, Promise<Counts>>();

export function syncCalendar(
  service: Service,
  account: Account,
  provider: Provider,
): Promise<Counts> {
  const key = `${account.id} ${provider}`;
  const current =
    running.get(key) ?? sync(service, account, provider).finally(() => running.delete(key));
  running.set(key, current);
  return current;
}

async function sync(
  service: Service,
  account: Account,
  provider: Provider,
  isSecondTry = false,
): Promise<Counts> {
  const connection = connectionTo(account, provider);
  if (!connection) return { inserted: 0, updated: 0, deleted: 0, ignored: 0 };
  const calendar = openCalendar(service, account, connection);
  const now = service.now().getTime();
  const window = windowAt(now);
  try {
    const news = await listChanges(account, calendar, connection, now);
    const { isWhole, cursor } = news;
    const counts = await importEvents(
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
    storeStatus(account, connection, {
      last_sync_at: service.now().toISOString(),
      last_sync_error: null,
      needs_reconnect: 0,
      has_teams: hasTeams ? 1 : 0,
    });
    return counts;
  } catch (failure) {
    const isOver = failure instanceof Refusal && SIGNED_OUT.includes(failure.code);
    // The access token may have ended early, or the clock was set back, so a new one is tried first.
    if (isOver && forgetToken(connection) && !isSecondTry)
      return sync(service, account, provider, true);
    const message = failure instanceof Refusal ? failure.message : "The calendar can't be reached.";
    storeStatus(account, connection, {
      last_sync_error: message,
      ...(isOver && { needs_reconnect: 1 }),
    });
    throw failure;
  }
}

async function listChanges(
  db: Db,
  calendar: OutsideCalendar,
  connection: Connection,
  now: number,
): Promise<ListedEvents> {
  const cursor = hasEvents(db, connection.provider) ? usableCursor(connection, now) : null;
  if (cursor) {
    // A cursor only works for the window that it began with.
    const window = windowAt(Date.parse(connection.cursor_since ?? ""));
    const changes = await calendar.changes(cursor, window);
    if (changes) return { ...changes, isWhole: false, window };
  }
  const window = windowAt(now);
  const all = await calendar.changes(null, window);
  if (!all) throw new Error("The calendar changed while it was listed.");
  return { ...all, isWhole: true, window };
}

const storeStatus = (account: Account, { id }: Connection, fields: Partial<Connection>) =>
  account.write((tx) => update(tx, "outside_calendars", id, fields));

function windowAt(now: number): Window {
  const day = Math.floor(now / DAY_MS) * DAY_MS;
  return {
    from: new Date(day - BACK_MS).toISOString(),
    to: new Date(day + AHEAD_MS).toISOString(),
  };
}

/** False after a reset or a restored backup. Then all events are read anew. */
const hasEvents = (db: Db, provider: Provider): boolean =>
  db.get("SELECT 1 FROM outside_events WHERE provider = ? LIMIT 1", provider) !== undefined;

function usableCursor({ cursor, cursor_since }: Connection, now: number): string | null {
  const isFresh = cursor_since !== null && now - Date.parse(cursor_since) < CURSOR_VALID_MS;
  return isFresh ? cursor : null;
}

export const SYNC_JOB = "calendar.sync";

/** Runs for as long as the calendar is connected. */
export const syncJob: JobHandler<{ provider: Provider }> = {
  async run({ service, account, payload: { provider } }): Promise<FinalWrite> {
    await syncCalendar(service, account, provider).catch((failure: unknown) => {
      // The settings show the error to the user.
      if (!(failure instanceof Refusal)) console.error("[calendar]", failure);
    });
    return (tx) => {
      const connection = connectionTo(tx, provider);
      if (connection && !connection.needs_reconnect) syncIn(tx, provider, INTERVAL_MS, true);
    };
  },
};

/** If `onlyIfIdle` is true, a job that waits already stays as it is. */
function syncIn(tx: Tx, provider: Provider, wait: number, onlyIfIdle = false): void {
  const waits = tx.get(
    "SELECT id FROM jobs WHERE kind = ? AND key = ? AND state = 'waiting'",
    SYNC_JOB,
    provider,
  );
  if (onlyIfIdle && waits) return;
  schedule(tx, { kind: SYNC_JOB, key: provider, dueAt: wait, payload: { provider } });
}

export const syncSoon = (tx: Tx, provider: Provider): void => syncIn(tx, provider, SOON_MS);

/** Sends changes a moment after they are made. */
export const onTaskChanged = listen(
  ["task.created", "task.updated", "task.completed", "task.deleted"],
  (tx) => {
    for (const provider of connectedProviders(tx)) syncSoon(tx, provider);
  },
  { wants: (_, db) => connectedProviders(db).length > 0 },
);

const connectedProviders = (db: Db): Provider[] =>
  (["google", "microsoft"] as const).filter((provider) => connectionTo(db, provider));
