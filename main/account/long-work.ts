/**
 * Work that would be left half done when the program ends: imports, restores, changes of many records.
 *
 *   await longWork("importing people.csv", async () => { … });
 *
 * Signing out and quitting let it finish. What was cut off all the same is told to its user at the next start.
 */
import { randomUUID } from "node:crypto";
import { getDb } from "../store/db.ts";
import { setSetting } from "../store/settings.ts";
import { loadSessionToken, resolveUserId } from "./session.ts";

interface Work {
  what: string;
  token: string | null;
  end: Promise<unknown>;
}

/** By the key of its mark in crm.db. */
const underWay = new Map<string, Work>();

export async function longWork<T>(what: string, run: () => Promise<T>): Promise<T> {
  const key = `${await marksOfUser()}${randomUUID()}`;
  const work = run();
  underWay.set(key, { what, token: loadSessionToken(), end: work.catch(() => {}) });
  mark(() => setSetting(key, what));
  try {
    return await work;
  } finally {
    underWay.delete(key);
    mark(() => forget(key));
  }
}

export const workUnderWay = (): string[] => [...underWay.values()].map(({ what }) => what);

/** Of one session, or of all. */
export async function workFinished(token?: string): Promise<void> {
  const own = [...underWay.values()].filter((work) => !token || work.token === token);
  if (own.length === 0) return;
  await Promise.all(own.map(({ end }) => end));
  // What follows at once belongs to it, such as the next of several files.
  await workFinished(token);
}

/** What an earlier run of the program left undone for this user, until it is forgotten. */
export const cutOffWork = async (): Promise<string[]> =>
  (await marksLeft()).map(({ value }) => value);

export async function forgetCutOffWork(): Promise<void> {
  for (const { key } of await marksLeft()) forget(key);
}

async function marksLeft(): Promise<{ key: string; value: string }[]> {
  const marks = getDb()
    .prepare("SELECT key, value FROM settings WHERE key LIKE ? || '%'")
    .all(await marksOfUser()) as { key: string; value: string }[];
  return marks.filter(({ key }) => !underWay.has(key));
}

const marksOfUser = async () => `session_work:${await resolveUserId()}:`;

function forget(key: string): void {
  getDb().prepare("DELETE FROM settings WHERE key = ?").run(key);
}

/** On a full disk the work itself may still succeed, since its records lie elsewhere. */
function mark(write: () => void): void {
  try {
    write();
  } catch {}
}
