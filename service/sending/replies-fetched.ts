/**
 * Makes automatic messages wait until new emails and texts were fetched, because the person may have answered, or sent STOP. This
 * matters after a night with the program closed, when both are due at once. Call it before sending:
 *
 *   await assertRepliesFetched(account, "a day");
 *
 * Refuses while a mailbox or Twilio can't be read. The job then waits, and one job tries again for all that wait
 * (`jobs/attempt.ts`). Messages for a certain time, such as reminders, wait half an hour, all others a day. Only time in
 * which the program ran and tried to fetch counts. After that, messages are sent without new replies, until the mailbox can
 * be read again.
 */
import { setTimeout as sleep } from "node:timers/promises";
import { HOUR_MS, MINUTE_MS } from "../../domain/durations.ts";
import { releaseJobs } from "../core/jobs/attempt.ts";
import { refuse } from "../core/refusal.ts";
import type { Account } from "../core/store/account.ts";
import type { Db } from "../core/store/sqlite.ts";
import { timeAfter } from "../core/store/times.ts";

/** The kinds of jobs that fetch messages. */
const SOURCES = { text: "texts.ask", email: "email.sync" };
export type Source = keyof typeof SOURCES;

const MAX_WAIT_MS = { "half an hour": HOUR_MS / 2, "a day": 24 * HOUR_MS };
export type MaxWait = keyof typeof MAX_WAIT_MS;
/**
 * After this time by the calendar, which is longer than a long weekend, half an hour of running time is enough for all
 * messages. If the program runs for an hour a day, a whole day of running time takes weeks, and workflows give up on a
 * message after one week.
 */
const SHORTEN_WAIT_AFTER_MS = 4 * 24 * HOUR_MS;

/** Messages are fetched every few minutes. A job that is due for longer than this was due while the program was closed. */
const OVERDUE_MS = 2 * MINUTE_MS;
/**
 * How long to wait for jobs that are fetching messages right now. Short, because each waiting job takes the place of another
 * one.
 */
const WAIT_MS = 2_000;
const CHECK_EVERY_MS = 50;

export async function assertRepliesFetched(
  account: Account,
  maxWait: MaxWait,
  from: Source[] = ["text", "email"],
): Promise<void> {
  const giveUpAt = performance.now() + WAIT_MS;
  const now = account.now().getTime();
  for (const source of from) {
    const kind = SOURCES[source];
    // Thousands of jobs may be due at once. Only the first ones wait here, because the others see that a try has just failed.
    const hasJustFailed = () => unread(account, kind).some(({ last }) => now - last < MINUTE_MS);
    while (overdue(account, kind).length > 0 && !hasJustFailed() && performance.now() < giveUpAt) {
      await sleep(CHECK_EVERY_MS);
    }
    // Counts a server that never finishes as one that can't be read. Otherwise all messages would wait for ever.
    for (const job of overdue(account, kind)) noteFetch(account, job, false);
    const isTooEarly = ({ waited, since }: Unread) =>
      waited < MAX_WAIT_MS[now - since > SHORTEN_WAIT_AFTER_MS ? "half an hour" : maxWait];
    const blocking = unread(account, kind).filter(isTooEarly);
    if (blocking.length > 0) {
      const since = new Date(Math.max(...blocking.map((source) => source.since))).toISOString();
      // Each source and time has its own name, so that jobs that wait for emails don't hold up those that wait for texts.
      throw refuse("CONFLICT", NOT_FETCHED, { unreached: partyOf(kind, maxWait), since });
    }
  }
}

const partyOf = (kind: string, maxWait: string) => `${kind}, for ${maxWait}`;

const NOT_FETCHED = "It waits until new messages could be fetched, as somebody may have answered.";

const overdue = (account: Account, kind: string): FetchJob[] =>
  account.all(
    "SELECT kind, key FROM jobs WHERE kind = ? AND due_at < ?",
    kind,
    timeAfter(account.now().toISOString(), -OVERDUE_MS),
  );

/** A job that fetches messages. */
interface FetchJob {
  kind: string;
  key: string;
}

/**
 * The beginning of a key in the table `meta`, for a source that can't be read. The value holds the time of the last try, the
 * milliseconds waited so far, and the time of the first try.
 */
const UNREAD_KEY = "not asked since: ";

interface Unread {
  last: number;
  waited: number;
  since: number;
}

const unread = (db: Db, kind: string): Unread[] =>
  db
    .all<{ value: string }>(
      `SELECT value FROM meta
       WHERE key IN (SELECT concat('${UNREAD_KEY}', kind, ' ', key) FROM jobs WHERE kind = ?)`,
      kind,
    )
    .map(({ value }) => read(value));

function read(value: string): Unread {
  const [last = "", waited = "0", since = last] = value.split(" ");
  return { last: Date.parse(last), waited: Number(waited), since: Date.parse(since) };
}

/** True if a source couldn't be read during an hour in which the program ran. */
export const isUnreadForAnHour = (db: Db, source: Source): boolean =>
  unread(db, SOURCES[source]).some(({ waited }) => waited >= HOUR_MS);

/** Every source is tried at least every 40 minutes. So after a longer pause, the program was closed meanwhile. */
const CLOSED_MS = 2 * HOUR_MS;

/** Notes whether a source could be read. The jobs that fetch messages call it. */
export function noteFetch(account: Account, { kind, key }: FetchJob, isReached: boolean): void {
  const name = `${UNREAD_KEY}${kind} ${key}`;
  const known = account.get<{ value: string }>("SELECT value FROM meta WHERE key = ?", name);
  if (isReached) {
    if (!known) return;
    account.write((tx) => {
      tx.run("DELETE FROM meta WHERE key = ?", name);
      for (const maxWait in MAX_WAIT_MS) releaseJobs(tx, partyOf(kind, maxWait));
    });
    return;
  }
  const now = account.now().toISOString();
  const { last, waited, since } = read(known?.value ?? now);
  const pause = Date.parse(now) - last;
  if (known && pause >= 0 && pause < MINUTE_MS) return;
  const more = pause > 0 && pause < CLOSED_MS ? pause : 0;
  const value = `${now} ${waited + more} ${new Date(since).toISOString()}`;
  account.write((tx) => tx.run("INSERT OR REPLACE INTO meta VALUES (?, ?)", name, value));
}
