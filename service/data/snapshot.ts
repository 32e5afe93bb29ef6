/** A copy of an account's file from before something that changes much at once; kept for a month, or until the next. */
import { rmSync } from "node:fs";
import { type JobHandler, type JobHandlers, schedule } from "../ground/jobs/jobs.ts";
import { refuse } from "../ground/refusal.ts";
import type { Account, Tx } from "../ground/store/account.ts";
import { copyDatabase, makeRoomForCopy, SNAPSHOT_END } from "../ground/store/copies.ts";
import { inMegabytes } from "../ground/store/disk.ts";

const FORGET = "data.forget-snapshot";
const DAY = 24 * 3_600_000;
const DAYS_KEPT = 30;

/** Copies under way, by path. */
const copies = new Map<string, Promise<void>>();

/** Two at a time share one copy. */
export async function keepSnapshot(account: Account): Promise<void> {
  const { path } = account;
  const copy = copies.get(path) ?? copyOf(path).finally(() => copies.delete(path));
  copies.set(path, copy);
  await copy;
  account.write((tx) => keepFor(tx, DAYS_KEPT));
}

/** Day by day, so that a clock that is wrong for a moment takes no copy away. */
function keepFor(tx: Tx, days: number): void {
  schedule(tx, { kind: FORGET, key: FORGET, dueAt: DAY, payload: { days: days - 1 } });
}

async function copyOf(path: string): Promise<void> {
  const missing = makeRoomForCopy(path);
  if (missing > 0) {
    throw refuse(
      "STORAGE_FULL",
      `Your records are copied before so much changes at once, and the disk lacks ${inMegabytes(missing)} for that. Nothing was changed. Free some space and try again.`,
    );
  }
  await copyDatabase(path, path + SNAPSHOT_END);
}

export const snapshotJobs: JobHandlers = {
  [FORGET]: {
    run({ account, payload: { days = 0 } }) {
      if (days > 0) return (tx) => keepFor(tx, days);
      rmSync(`${account.path}${SNAPSHOT_END}`, { force: true });
    },
  } satisfies JobHandler<{ days?: number }>,
};
