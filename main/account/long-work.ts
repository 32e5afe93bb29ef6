/**
 * Runs work that must not stop half-way, such as imports, restores, and changes of many records.
 *
 *   await longWork("importing people.csv", async () => { … });
 *
 * Signing out and quitting wait for it. If the program ended nevertheless, the next start tells the user what was
 * interrupted.
 */
import { randomUUID } from "node:crypto";
import { getDb } from "../store/db.ts";
import { setSetting } from "../store/settings.ts";
import { loadSessionToken, resolveUserId } from "./session.ts";

interface RunningWork {
  description: string;
  token: string | null;
  end: Promise<unknown>;
}

/** crm.db has these keys as settings, so that the next start knows what was interrupted. */
const running = new Map<string, RunningWork>();

export async function longWork<T>(description: string, run: () => Promise<T>): Promise<T> {
  const key = `${await keyPrefix()}${randomUUID()}`;
  const work = run();
  running.set(key, { description, token: loadSessionToken(), end: work.catch(() => {}) });
  ignoreErrors(() => setSetting(key, description));
  try {
    return await work;
  } finally {
    running.delete(key);
    ignoreErrors(() => deleteMark(key));
  }
}

export const runningWork = (): string[] =>
  [...running.values()].map(({ description }) => description);

/** Waits for the work of one session, or of all. */
export async function waitForWork(token?: string): Promise<void> {
  const unfinished = [...running.values()].filter((work) => !token || work.token === token);
  if (unfinished.length === 0) return;
  await Promise.all(unfinished.map(({ end }) => end));
  // The end of one import may start the next one.
  await waitForWork(token);
}

/** Returns work of this user that the end of the program interrupted. */
export const cutOffWork = async (): Promise<string[]> =>
  (await leftMarks()).map(({ value }) => value);

export async function forgetCutOffWork(): Promise<void> {
  for (const { key } of await leftMarks()) deleteMark(key);
}

async function leftMarks(): Promise<{ key: string; value: string }[]> {
  const marks = getDb()
    .prepare("SELECT key, value FROM settings WHERE key LIKE ? || '%'")
    .all(await keyPrefix()) as { key: string; value: string }[];
  return marks.filter(({ key }) => !running.has(key));
}

const keyPrefix = async () => `session_work:${await resolveUserId()}:`;

function deleteMark(key: string): void {
  getDb().prepare("DELETE FROM settings WHERE key = ?").run(key);
}

/** Ignores errors, because the work may succeed even if the disk with crm.db is full. */
function ignoreErrors(write: () => void): void {
  try {
    write();
  } catch {}
}
