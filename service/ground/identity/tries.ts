/** Slows the guessing of passwords and codes down, then refuses it for a while. */
import { setTimeout as pause } from "node:timers/promises";
import { refuse } from "../refusal.ts";
import type { Service } from "../service.ts";

const WHILE = 15 * 60_000;
const MOST = 10;
const UNHINDERED = 5;
const PAUSE = 400;

/** Runs what checks a secret. Its failures count, until it succeeds. */
export async function limitTries<T>(
  service: Service,
  what: string,
  check: () => T | Promise<T>,
): Promise<T> {
  // Counted before the answer is known, or many tries at once would all be let through.
  await slowDown(service, what);
  const result = await check();
  forgetTries(service, what);
  return result;
}

/** For what takes more than an answer, such as a new account: each counts, and from the sixth on it takes longer. */
export async function slowDown(service: Service, what: string): Promise<void> {
  const count = countTry(service, what, MOST);
  if (count > UNHINDERED) await pause(PAUSE * (count - UNHINDERED));
}

/** Also those that belong to it: "login:maya@shop.test:…" goes with "login:maya@shop.test". */
export function forgetTries({ directory }: Service, what: string): void {
  directory.run(
    "DELETE FROM tries WHERE what = ? OR what >= ? AND what < ?",
    what,
    `${what}:`,
    `${what};`,
  );
}

/** Takes back one that was no guess. */
export function uncountTry({ directory }: Service, what: string): void {
  directory.run("UPDATE tries SET count = count - 1 WHERE what = ? AND count > 0", what);
}

/** For what may be done only so many times in a quarter of an hour. Answers how many these are. */
export function countTry({ directory, now }: Service, what: string, most: number): number {
  const time = now().toISOString();
  const old = new Date(now().getTime() - WHILE).toISOString();
  const past = directory.get<{ count: number }>(
    "SELECT count FROM tries WHERE what = ? AND since > ? AND since <= ?",
    what,
    old,
    time,
  );
  // Nothing is written for those who go on trying: each time would keep everybody waiting.
  if (past && past.count >= most) {
    throw refuse("RATE_LIMITED", "Too many tries. Wait 15 minutes and try again.");
  }
  // Those of the future are from when the computer's clock was wrong.
  directory.run("DELETE FROM tries WHERE since <= ? OR since > ?", old, time);
  directory.run(
    `INSERT INTO tries (what, count, since) VALUES (?, 1, ?)
     ON CONFLICT (what) DO UPDATE SET count = count + 1`,
    what,
    time,
  );
  return (past?.count ?? 0) + 1;
}
