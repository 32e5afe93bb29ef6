/**
 * A copy of an account's file from before something that changes much at once; kept for a month, or until the next. To
 * go back, stop the service and put it in the place of the file, without that file's "-wal" and "-shm".
 */
import { renameSync, rmSync } from "node:fs";
import { backup } from "node:sqlite";
import { type JobHandlers, schedule } from "../jobs/jobs.ts";
import type { Account } from "../store/account.ts";

/** What its name ends in, behind that of the account's file. */
export const SNAPSHOT_END = "-snapshot";

const FORGET = "data.forget-snapshot";
const MONTH = 30 * 24 * 3_600_000;

/** Copies under way, by path. */
const copies = new Map<string, Promise<void>>();

/** Two at a time share one copy. */
export async function keepSnapshot(account: Account): Promise<void> {
  const path = pathOf(account);
  const copy = copies.get(path) ?? copyTo(path, account).finally(() => copies.delete(path));
  copies.set(path, copy);
  await copy;
}

async function copyTo(path: string, account: Account): Promise<void> {
  rmSync(`${path}.new`, { force: true });
  await backup(account.connection.raw, `${path}.new`);
  renameSync(`${path}.new`, path);
  const dueAt = new Date(account.now().getTime() + MONTH).toISOString();
  account.write((tx) => schedule(tx, { kind: FORGET, key: FORGET, dueAt }));
}

export function forgetSnapshot(account: Account): void {
  rmSync(pathOf(account), { force: true });
}

export const snapshotJobs: JobHandlers = {
  [FORGET]: { run: ({ account }) => forgetSnapshot(account) },
};

function pathOf({ connection }: Account): string {
  return `${connection.raw.location()}${SNAPSHOT_END}`;
}
