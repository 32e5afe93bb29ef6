/**
 * After a night with the program closed, mails and texts are still to be fetched while what waits is due already. Whatever
 * depends on an answer, or on a STOP, asks first:
 *
 *   if (!(await hasHeard(account))) return (tx) => sendSoon(tx, id, ASKED_AGAIN_AFTER);
 *
 * Who fetches them says how it went. What couldn't be asked for a day, such as a mailbox whose password has changed, holds
 * nothing up any more.
 */
import { setTimeout as pause } from "node:timers/promises";
import type { Account } from "../store/account.ts";
import { timeAfter } from "../store/times.ts";

const SOURCES = { text: ["texts.ask"], email: ["email.sync"] };
type Source = keyof typeof SOURCES;

const MINUTE = 60_000;
const DAY = 24 * 60 * MINUTE;
/** They are asked every few minutes. What is due for longer than this was due while the program was closed. */
const OVERDUE = 2 * MINUTE;
/** Real time: the jobs that fetch them began a moment ago. Whoever waits here keeps others from beginning theirs. */
const PATIENCE = 2_000;
const LOOK_AGAIN = 50;

export const ASKED_AGAIN_AFTER = MINUTE;

export async function hasHeard(account: Account, from: Source[] = ["text", "email"]) {
  const kinds = JSON.stringify(from.flatMap((source) => SOURCES[source]));
  const isOpen = () =>
    account.get(
      "SELECT 1 FROM jobs WHERE kind IN (SELECT value FROM json_each(?)) AND due_at < ? LIMIT 1",
      kinds,
      timeAfter(account.now().toISOString(), -OVERDUE),
    ) !== undefined;
  const giveUpAt = performance.now() + PATIENCE;
  while (isOpen()) {
    if (performance.now() > giveUpAt) return false;
    await pause(LOOK_AGAIN);
  }
  const failing = account.get(
    `SELECT 1 FROM meta WHERE value > ? AND key IN (
       SELECT concat('${FAILING}', kind, ' ', key) FROM jobs WHERE kind IN (SELECT value FROM json_each(?)))`,
    timeAfter(account.now().toISOString(), -DAY),
    kinds,
  );
  return failing === undefined;
}

const FAILING = "not asked since: ";

/** By the job that asks. */
export function noteAsked(
  account: Account,
  { kind, key }: { kind: string; key: string },
  isReached: boolean,
): void {
  const name = `${FAILING}${kind} ${key}`;
  const isKnown = account.get("SELECT 1 FROM meta WHERE key = ?", name) !== undefined;
  if (isKnown !== isReached) return;
  account.write((tx) => {
    if (isReached) tx.run("DELETE FROM meta WHERE key = ?", name);
    else tx.run("INSERT INTO meta VALUES (?, ?)", name, tx.now);
  });
}
