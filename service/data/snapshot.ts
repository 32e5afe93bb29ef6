/**
 * Copies an account's file before something changes much of it at once. The copy is kept for 30 days, or until the next
 * one.
 */

import { renameSync, rmSync } from "node:fs";
import { DAY_MS } from "../../domain/durations.ts";
import {
  type CountedDay,
  fromOldCount,
  passedSince,
  withToday,
} from "../core/jobs/counted-days.ts";
import { type JobHandler, type JobHandlers, schedule } from "../core/jobs/jobs.ts";
import { refuse } from "../core/refusal.ts";
import type { Account, Tx } from "../core/store/account.ts";
import { copyDatabase, copyWithin, makeRoomForCopy, SNAPSHOT_END } from "../core/store/copies.ts";
import { inMegabytes } from "../core/store/disk.ts";
import { writeWhenFree } from "../core/store/wait-until-free.ts";

const DELETE_SNAPSHOT = "data.forget-snapshot";
const DAYS_KEPT = 30;

/** Unfinished copies, by path. */
const copies = new Map<string, Promise<void>>();

/** If two calls come at the same time, both wait for one copy. */
export async function keepSnapshot(account: Account): Promise<void> {
  const { path } = account;
  const copy = copies.get(path) ?? createSnapshot(path).finally(() => copies.delete(path));
  copies.set(path, copy);
  await copy;
  // Another process may be writing by now.
  await writeWhenFree(account, scheduleDeletion);
}

/**
 * Makes the copy within the transaction of `change`, so that nothing is written in between. If `change` fails, the
 * former copy stays.
 */
export function writeWithSnapshot<T>(account: Account, change: (tx: Tx) => T): T {
  const snapshot = account.path + SNAPSHOT_END;
  const next = `${snapshot}-next.new`;
  try {
    const result = account.write((tx) => {
      assertRoomForCopy(account.path);
      copyWithin(account.path, next);
      scheduleDeletion(tx);
      return change(tx);
    });
    renameSync(next, snapshot);
    return result;
  } finally {
    rmSync(next, { force: true });
  }
}

const scheduleDeletion = (tx: Tx): void => checkTomorrow(tx, withToday([], new Date(tx.now), {}));

const checkTomorrow = (tx: Tx, passed: CountedDay[]): void =>
  schedule(tx, { kind: DELETE_SNAPSHOT, key: DELETE_SNAPSHOT, dueAt: DAY_MS, payload: { passed } });

async function createSnapshot(path: string): Promise<void> {
  assertRoomForCopy(path);
  await copyDatabase(path, path + SNAPSHOT_END);
}

function assertRoomForCopy(path: string): void {
  const missing = makeRoomForCopy(path);
  if (missing > 0) {
    throw refuse(
      "STORAGE_FULL",
      `Your records are copied before so much changes at once, and the disk lacks ${inMegabytes(missing)} for that. Nothing was changed. Free some space and try again.`,
    );
  }
}

export const snapshotJobs: JobHandlers = {
  [DELETE_SNAPSHOT]: {
    run({ account, payload: { passed, days: daysLeft = 0 } }) {
      const now = account.now();
      // Older versions stored how many days were left.
      const before = passed ?? [0, DAYS_KEPT - 1 - daysLeft].map((days) => fromOldCount(now, days));
      const days = withToday(before, now, {});
      if (passedSince(days, 0) < DAYS_KEPT) return (tx) => checkTomorrow(tx, days);
      rmSync(`${account.path}${SNAPSHOT_END}`, { force: true });
    },
  } satisfies JobHandler<{ passed?: CountedDay[]; days?: number }>,
};
