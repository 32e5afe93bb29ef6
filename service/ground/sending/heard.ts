/**
 * After a night with the program closed, mails and texts are still to be fetched while what waits is due already. Whatever
 * depends on an answer, or on a STOP, asks first:
 *
 *   await hasHeard(account, "a day");
 *
 * Refuses while some can't be fetched, so that the job waits, and one asks for all that do (`jobs/attempt.ts`). What belongs
 * to a day or an hour, such as a reminder, waits half an hour for them, everything else a day. Only the time counts in which
 * the program ran and asked in vain. Then messages go by what is known, until that mailbox can be read again.
 */
import { setTimeout as pause } from "node:timers/promises";
import { refuse } from "../refusal.ts";
import type { Account } from "../store/account.ts";
import type { Db } from "../store/sqlite.ts";
import { timeAfter } from "../store/times.ts";

/** The jobs that fetch them. */
const SOURCES = { text: "texts.ask", email: "email.sync" };
export type Source = keyof typeof SOURCES;

const MINUTE = 60_000;
const HOUR = 60 * MINUTE;
const LONGEST = { "half an hour": HOUR / 2, "a day": 24 * HOUR };

/** They are asked every few minutes. What is due for longer than this was due while the program was closed. */
const OVERDUE = 2 * MINUTE;
/** Real time: the jobs that fetch them began a moment ago. Whoever waits here keeps others from beginning theirs. */
const A_MOMENT = 2_000;
const LOOK_AGAIN = 50;

export async function hasHeard(
  account: Account,
  patience: keyof typeof LONGEST,
  from: Source[] = ["text", "email"],
): Promise<void> {
  const giveUpAt = performance.now() + A_MOMENT;
  for (const source of from) {
    const kind = SOURCES[source];
    while (overdue(account, kind).length > 0 && performance.now() < giveUpAt) {
      await pause(LOOK_AGAIN);
    }
    // A server that never comes to an end is asked in vain, too.
    for (const job of overdue(account, kind)) noteAsked(account, job, false);
    if (isMissing(account, kind, LONGEST[patience])) {
      // One name for each source and time: who waits for mails mustn't hold up who waits for texts.
      throw refuse("CONFLICT", NOT_HEARD, { unreached: `new ${source}s, for ${patience}` });
    }
  }
}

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

/** Holds when it was asked last, and for how many milliseconds nothing but that has happened. */
const IN_VAIN = "not asked since: ";

function isMissing(db: Db, kind: string, longest: number): boolean {
  const failing = db.all<{ value: string }>(
    `SELECT value FROM meta
     WHERE key IN (SELECT concat('${IN_VAIN}', kind, ' ', key) FROM jobs WHERE kind = ?)`,
    kind,
  );
  return failing.some(({ value }) => read(value).waited < longest);
}

function read(value: string): { last: number; waited: number } {
  const [last = "", waited = "0"] = value.split(" ");
  return { last: Date.parse(last), waited: Number(waited) };
}

/** They are asked at least every 40 minutes, also where a password is wrong. After a longer time the program was closed. */
const CLOSED = 2 * HOUR;

/** By the job that asks. */
export function noteAsked(account: Account, { kind, key }: Asking, isReached: boolean): void {
  const name = `${IN_VAIN}${kind} ${key}`;
  const known = account.get<{ value: string }>("SELECT value FROM meta WHERE key = ?", name);
  if (isReached && !known) return;
  account.write((tx) => {
    tx.run("DELETE FROM meta WHERE key = ?", name);
    if (isReached) return;
    const { last, waited } = read(known?.value ?? tx.now);
    const since = Date.parse(tx.now) - last;
    const more = since > 0 && since < CLOSED ? since : 0;
    tx.run("INSERT INTO meta VALUES (?, ?)", name, `${tx.now} ${waited + more}`);
  });
}
