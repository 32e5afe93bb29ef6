/** A copy of an account's file from before something that changes much at once; kept for a month, or until the next. */

import { renameSync, rmSync } from "node:fs";
import { DAY_MS } from "../../domain/durations.ts";
import {
  type CountedDay,
  countedBefore,
  passedSince,
  withToday,
} from "../ground/jobs/counted-days.ts";
import { type JobHandler, type JobHandlers, schedule } from "../ground/jobs/jobs.ts";
import { refuse } from "../ground/refusal.ts";
import type { Account, Tx } from "../ground/store/account.ts";
import { copyDatabase, copyWithin, makeRoomForCopy, SNAPSHOT_END } from "../ground/store/copies.ts";
import { inMegabytes } from "../ground/store/disk.ts";
import { writeUnlocked } from "../ground/store/unlocked.ts";

const FORGET = "data.forget-snapshot";
const DAYS_KEPT = 30;

/** Copies under way, by path. */
const copies = new Map<string, Promise<void>>();

/** Two at a time share one copy. */
export async function keepSnapshot(account: Account): Promise<void> {
  const { path } = account;
  const copy = copies.get(path) ?? copyOf(path).finally(() => copies.delete(path));
  copies.set(path, copy);
  await copy;
  // That took its time.
  await writeUnlocked(account, forgetLater);
}

/** The same for one change: whatever comes in meanwhile waits for its end. Where it fails, the copy from before the last stays. */
export function writeWithSnapshot<T>(account: Account, change: (tx: Tx) => T): T {
  const snapshot = account.path + SNAPSHOT_END;
  const next = `${snapshot}-next.new`;
  try {
    const result = account.write((tx) => {
      assertRoomForCopy(account.path);
      copyWithin(account.path, next);
      forgetLater(tx);
      return change(tx);
    });
    renameSync(next, snapshot);
    return result;
  } finally {
    rmSync(next, { force: true });
  }
}

const forgetLater = (tx: Tx): void => lookTomorrow(tx, withToday([], new Date(tx.now), {}));

const lookTomorrow = (tx: Tx, passed: CountedDay[]): void =>
  schedule(tx, { kind: FORGET, key: FORGET, dueAt: DAY_MS, payload: { passed } });

async function copyOf(path: string): Promise<void> {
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
  [FORGET]: {
    run({ account, payload: { passed, days: left = 0 } }) {
      const now = account.now();
      // Older versions kept how many were left.
      const before = passed ?? [0, DAYS_KEPT - 1 - left].map((days) => countedBefore(now, days));
      const days = withToday(before, now, {});
      if (passedSince(days, 0) < DAYS_KEPT) return (tx) => lookTomorrow(tx, days);
      rmSync(`${account.path}${SNAPSHOT_END}`, { force: true });
    },
  } satisfies JobHandler<{ passed?: CountedDay[]; days?: number }>,
};
