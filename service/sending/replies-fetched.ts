/**
 * After a night with the program closed, messages fall due before new mails and texts are fetched. Jobs that depend on an
 * answer, or on a STOP, ask first:
 *
 *   await assertRepliesFetched(account, "a day");
 *
 * Refuses while a mailbox or Twilio can't be read. The job waits then, and one job asks for all that wait (`jobs/attempt.ts`).
 * What belongs to a day or an hour, such as a reminder, waits half an hour, everything else a day. Only time in which the
 * program ran and asked in vain counts. After that messages go by what is known, until the mailbox can be read again.
 */

import { setTimeout as sleep } from "node:timers/promises";
import { HOUR_MS, MINUTE_MS } from "../../domain/durations.ts";
import { releaseJobs } from "../ground/jobs/attempt.ts";
import { refuse } from "../ground/refusal.ts";
import type { Account } from "../ground/store/account.ts";
import type { Db } from "../ground/store/sqlite.ts";
import { timeAfter } from "../ground/store/times.ts";

/** The kinds of jobs that fetch messages. */
const SOURCES = { text: "texts.ask", email: "email.sync" };
export type Source = keyof typeof SOURCES;

const LONGEST = { "half an hour": HOUR_MS / 2, "a day": 24 * HOUR_MS };
/**
 * By the clock, longer than a long weekend. Where the program runs for an hour a day, a day of running time takes weeks, but a
 * workflow ends what has waited for one. So half an hour is enough from then on.
 */
const LONG_BY_THE_CLOCK = 4 * 24 * HOUR_MS;

/** They are asked every few minutes. What is due for longer than this was due while the program was closed. */
const OVERDUE = 2 * MINUTE_MS;
/** Real time: the jobs that fetch them began a moment ago. Whoever waits here keeps others from beginning theirs. */
const A_MOMENT = 2_000;
const LOOK_AGAIN = 50;

export async function assertRepliesFetched(
  account: Account,
  patience: keyof typeof LONGEST,
  from: Source[] = ["text", "email"],
): Promise<void> {
  const giveUpAt = performance.now() + A_MOMENT;
  const now = account.now().getTime();
  for (const source of from) {
    const kind = SOURCES[source];
    // Thousands of jobs may be due at once: only the first ones wait here.
    const hasJustFailed = () => unread(account, kind).some(({ last }) => now - last < MINUTE_MS);
    while (overdue(account, kind).length > 0 && !hasJustFailed() && performance.now() < giveUpAt) {
      await sleep(LOOK_AGAIN);
    }
    // Count a server that never finishes as one that can't be read, or everything would wait for it for good.
    for (const job of overdue(account, kind)) noteFetch(account, job, false);
    const isTooEarly = ({ waited, since }: Unread) =>
      waited < LONGEST[now - since > LONG_BY_THE_CLOCK ? "half an hour" : patience];
    if (unread(account, kind).some(isTooEarly)) {
      // Use a name for each source and time, so that jobs that wait for mails hold up none that wait for texts.
      throw refuse("CONFLICT", NOT_HEARD, { unreached: partyOf(kind, patience) });
    }
  }
}

const partyOf = (kind: string, patience: string) => `${kind}, for ${patience}`;

const NOT_HEARD = "It waits until new messages could be fetched, as somebody may have answered.";

const overdue = (account: Account, kind: string): Asking[] =>
  account.all(
    "SELECT kind, key FROM jobs WHERE kind = ? AND due_at < ?",
    kind,
    timeAfter(account.now().toISOString(), -OVERDUE),
  );

/** A job that fetches messages. */
interface Asking {
  kind: string;
  key: string;
}

/**
 * Begins the key of a source that can't be read. The value holds the time of the last try, the milliseconds waited so far, and
 * the time of the first try.
 */
const IN_VAIN = "not asked since: ";

interface Unread {
  last: number;
  waited: number;
  since: number;
}

const unread = (db: Db, kind: string): Unread[] =>
  db
    .all<{ value: string }>(
      `SELECT value FROM meta
       WHERE key IN (SELECT concat('${IN_VAIN}', kind, ' ', key) FROM jobs WHERE kind = ?)`,
      kind,
    )
    .map(({ value }) => read(value));

function read(value: string): Unread {
  const [last = "", waited = "0", since = last] = value.split(" ");
  return { last: Date.parse(last), waited: Number(waited), since: Date.parse(since) };
}

/** Every source is tried at least every 40 minutes. After a longer pause the program was closed. */
const CLOSED = 2 * HOUR_MS;

/** Notes whether a source could be read, by the job that fetches its messages. */
export function noteFetch(account: Account, { kind, key }: Asking, isReached: boolean): void {
  const name = `${IN_VAIN}${kind} ${key}`;
  const known = account.get<{ value: string }>("SELECT value FROM meta WHERE key = ?", name);
  if (isReached) {
    if (!known) return;
    account.write((tx) => {
      tx.run("DELETE FROM meta WHERE key = ?", name);
      for (const patience in LONGEST) releaseJobs(tx, partyOf(kind, patience));
    });
    return;
  }
  const now = account.now().toISOString();
  const { last, waited, since } = read(known?.value ?? now);
  const pause = Date.parse(now) - last;
  if (known && pause >= 0 && pause < MINUTE_MS) return;
  const more = pause > 0 && pause < CLOSED ? pause : 0;
  const value = `${now} ${waited + more} ${new Date(since).toISOString()}`;
  account.write((tx) => tx.run("INSERT OR REPLACE INTO meta VALUES (?, ?)", name, value));
}
