/** Slows down repeated guesses of passwords and codes, then refuses them for a while. */
import { setTimeout as pause } from "node:timers/promises";
import { refuse } from "../refusal.ts";
import type { Service } from "../service.ts";

const WINDOW_MS = 15 * 60_000;
const MAX_TRIES = 10;
const TRIES_WITHOUT_PAUSE = 5;
const PAUSE_MS = 400;

/** Runs a check of a password or code. Failed checks count until one succeeds. */
export async function limitTries<T>(
  service: Service,
  what: string,
  check: () => T | Promise<T>,
): Promise<T> {
  // Count before the check, because otherwise many simultaneous guesses would all be allowed.
  await slowDown(service, what);
  const result = await check();
  resetTries(service, what);
  return result;
}

/** Counts each call, and pauses from the sixth on. Use it for expensive actions, such as creating an account. */
export async function slowDown(service: Service, what: string): Promise<void> {
  const count = countTry(service, what, MAX_TRIES);
  if (count > TRIES_WITHOUT_PAUSE) await pause(PAUSE_MS * (count - TRIES_WITHOUT_PAUSE));
}

/** Resets a count and those below it: "login:maya@shop.test" also resets "login:maya@shop.test:…". */
export function resetTries({ directory }: Service, what: string): void {
  directory.run(
    "DELETE FROM tries WHERE what = ? OR what >= ? AND what < ?",
    what,
    `${what}:`,
    `${what};`,
  );
}

/** Takes one back, because it wasn't a wrong guess. */
export function uncountTry({ directory }: Service, what: string): void {
  directory.run("UPDATE tries SET count = count - 1 WHERE what = ? AND count > 0", what);
}

/** Counts a try, and throws if there were more than `maxTries` within 15 minutes. Returns the number so far. */
export function countTry({ directory, now }: Service, what: string, maxTries: number): number {
  const time = now().toISOString();
  const old = new Date(now().getTime() - WINDOW_MS).toISOString();
  const past = directory.get<{ count: number }>(
    "SELECT count FROM tries WHERE what = ? AND since > ? AND since <= ?",
    what,
    old,
    time,
  );
  // Don't write anything here, because somebody who goes on trying would slow down everybody else.
  if (past && past.count >= maxTries) {
    throw refuse("RATE_LIMITED", "Too many tries. Wait 15 minutes and try again.");
  }
  // Rows from the future were written while the computer's clock was wrong.
  directory.run("DELETE FROM tries WHERE since <= ? OR since > ?", old, time);
  directory.run(
    `INSERT INTO tries (what, count, since) VALUES (?, 1, ?)
     ON CONFLICT (what) DO UPDATE SET count = count + 1`,
    what,
    time,
  );
  return (past?.count ?? 0) + 1;
}
