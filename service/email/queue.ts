/** What waits to be sent. */
import { schedule, unschedule } from "../jobs/jobs.ts";
import type { Account, Tx } from "../store/account.ts";

export const BULK_PER_MINUTE = 120;

export interface Queued {
  id: string;
  /** Somebody waits for it: it isn't tried again by itself. */
  isAwaited?: boolean;
}

interface ToQueue extends Queued {
  dueAt: string;
  isBulk?: boolean;
}

export function queue(tx: Tx, { id, dueAt, isBulk, isAwaited }: ToQueue): void {
  const kind = isBulk ? "email.bulk" : "email.send";
  schedule(tx, { kind, key: id, dueAt, payload: { id, isAwaited } });
}

/** Refuses when it is being sent at this moment. */
export function unqueue(tx: Tx, id: string): void {
  for (const kind of ["email.send", "email.bulk"]) unschedule(tx, kind, id);
}

/**
 * What came back with a backup waits for nobody. It may have been sent since the backup was made, or be sent by the
 * computer that it was made on, so the user decides.
 */
export function giveUpLost(account: Account): void {
  const lost = `folder = 'scheduled' AND deleted_at IS NULL AND NOT EXISTS (
    SELECT 1 FROM jobs WHERE key = email_messages.id AND kind IN ('email.send', 'email.bulk'))`;
  if (!account.get(`SELECT 1 FROM email_messages WHERE ${lost} LIMIT 1`)) return;
  account.write((tx) =>
    tx.run(
      `UPDATE email_messages SET folder = 'outbox-failed', send_error = ? WHERE ${lost}`,
      LOST,
    ),
  );
}

const LOST =
  "This email came back with a backup and won't be sent by itself. Send it again if it is still needed.";
