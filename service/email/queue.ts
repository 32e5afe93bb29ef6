/** What waits to be sent. */
import { schedule, unschedule } from "../jobs/jobs.ts";
import type { Tx } from "../store/account.ts";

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
