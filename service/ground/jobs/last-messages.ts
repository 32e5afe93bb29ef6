/**
 * Finds what the user's own service still has to send before it ends with the program, which may be for days: messages on their
 * way, and those that only wait so that the user can undo something. What can't be reached now waits for the next start.
 */
import type { Account } from "../store/account.ts";
import type { Listeners } from "./events.ts";
import type { JobHandlers } from "./jobs.ts";

/** Answers whether there is anything to wait for, and makes due what would wait longer. */
export function hasLastMessages(
  account: Account,
  handlers: JobHandlers,
  listeners: Listeners,
): boolean {
  // By an import in another process, for one.
  if (account.connection.isLocked()) return false;
  const now = account.now().toISOString();
  const kinds = Object.entries(handlers);
  const undoable = kinds.filter(([, { waitsForUndo }]) => waitsForUndo).map(([kind]) => kind);
  const sending = kinds.filter(([, one]) => one.uncertain && !one.perMinute).map(([kind]) => kind);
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
    // A listener may have a message to write.
    JSON.stringify([...undoable, ...sending, ...Object.keys(listeners)]),
  );
  return found !== undefined;
}
