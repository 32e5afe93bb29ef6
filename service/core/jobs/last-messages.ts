/**
 * Finds the messages to send before the service ends, when the user closes the program, perhaps for days. These are messages
 * that are due, and those that only wait so that the user can undo something. If a provider can't be reached, its messages
 * wait for the next start.
 */
import type { Account } from "../store/account.ts";
import type { Listeners } from "./events.ts";
import type { JobHandlers } from "./jobs.ts";

/** Returns true while there are such messages. Makes those due that only wait for an undo. */
export function hasLastMessages(
  account: Account,
  handlers: JobHandlers,
  listeners: Listeners,
): boolean {
  // Don't wait, for example for an import in another process.
  if (account.connection.isLocked()) return false;
  const now = account.now().toISOString();
  const kinds = Object.entries(handlers);
  const undoable = kinds.filter(([, { waitsForUndo }]) => waitsForUndo).map(([kind]) => kind);
  const sending = kinds.filter(([, job]) => job.uncertain && !job.perMinute).map(([kind]) => kind);
  const early = `state = 'waiting' AND party IS NULL AND tries = 0 AND due_at > ?1
    AND kind IN (SELECT value FROM json_each(?2))`;
  const names = JSON.stringify(undoable);
  if (account.get(`SELECT 1 FROM jobs WHERE ${early}`, now, names)) {
    account.write((tx) => tx.run(`UPDATE jobs SET due_at = ?1 WHERE ${early}`, now, names));
  }
  const found = account.get(
    `SELECT 1 FROM events WHERE listeners IS NULL
     UNION ALL
     SELECT 1 FROM jobs WHERE due_at <= ? AND party IS NULL AND kind IN (SELECT value FROM json_each(?))`,
    now,
    // Includes listeners, because these may write messages.
    JSON.stringify([...undoable, ...sending, ...Object.keys(listeners)]),
  );
  return found !== undefined;
}
