/**
 * The accounts of the service, however many: their files, opened on first use and closed when nobody needs them, and
 * the jobs in them.
 */
import { existsSync, renameSync, rmSync } from "node:fs";
import { join } from "node:path";
import { setImmediate } from "node:timers/promises";
import type { Area } from "./area.ts";
import { SNAPSHOT_END } from "./data/snapshot.ts";
import { type JobHandlers, nextDue, runDueJobs } from "./jobs/jobs.ts";
import { type Account, type Clock, openAccount } from "./store/account.ts";
import type { Tables } from "./store/tables.ts";

export interface Accounts {
  /** The account with its file open. */
  get(id: string): Account;
  /** Deletes the account's file. */
  remove(id: string): void;
  /** Runs the jobs that are due, each account by itself: one that takes long keeps no other waiting. */
  runJobs(ids: string[]): Promise<void>;
  /** Begins no further job; resolves when those under way are done. */
  finishJobs(): Promise<void>;
  close(): void;
}

interface OpenFile {
  account: Account;
  usedAt: number;
}

/** Longer than any request takes, since a request keeps the account that it began with. */
const CLOSED_UNUSED = 30 * 60_000;
const AFTER_TROUBLE = 60_000;

/** `assertExists` throws for an id that has no account: somebody may still hold that of a deleted one. */
export function openAccounts(
  folder: string,
  areas: Area[],
  now: Clock,
  assertExists: (id: string) => void,
): Accounts {
  const schema = {
    steps: areas.flatMap((area) => area.steps ?? []),
    tables: Object.assign({}, ...areas.map((area) => area.tables)) as Tables,
  };
  const handlers = Object.assign({}, ...areas.map((area) => area.jobs)) as JobHandlers;

  const files = new Map<string, OpenFile>();
  const atWork = new Map<string, Promise<void>>();
  /** Until when an account's jobs need no look: it is closed and none is due, or the last look failed. */
  const restsUntil = new Map<string, string>();
  let isStopping = false;

  const fileOf = (id: string) => join(folder, `${id}.db`);

  function open(id: string): OpenFile {
    const known = files.get(id);
    if (known) return known;
    const path = fileOf(id);
    if (!existsSync(path)) create(path, id);
    const file = { account: openAccount(path, id, schema, now), usedAt: Number.NEGATIVE_INFINITY };
    files.set(id, file);
    restsUntil.delete(id);
    return file;
  }

  /** Under another name until it holds all that a new account starts with. */
  function create(path: string, id: string): void {
    assertExists(id);
    deleteDatabase(`${path}.new`);
    const account = openAccount(`${path}.new`, id, schema, now);
    try {
      for (const area of areas) area.seed?.(account);
    } finally {
      account.close();
    }
    renameSync(`${path}.new`, path);
  }

  async function work(id: string): Promise<void> {
    try {
      const file = open(id);
      const { account } = file;
      const due = nextDue(account);
      if (due !== null && due <= now().toISOString())
        await runDueJobs(account, handlers, () => isStopping);
      if (performance.now() - file.usedAt < CLOSED_UNUSED) return;
      restsUntil.set(id, nextDue(account) ?? "never");
      files.delete(id);
      account.close();
    } catch (error) {
      console.error(`[jobs] Account ${id}:`, error);
      restsUntil.set(id, new Date(now().getTime() + AFTER_TROUBLE).toISOString());
    }
  }

  return {
    get(id) {
      const file = open(id);
      file.usedAt = performance.now();
      return file.account;
    },
    remove(id) {
      files.get(id)?.account.close();
      files.delete(id);
      restsUntil.delete(id);
      deleteDatabase(fileOf(id));
    },
    async runJobs(ids) {
      for (const id of ids) {
        if (isStopping) break;
        if (atWork.has(id) || (restsUntil.get(id) ?? "") > now().toISOString()) continue;
        const isOpen = files.has(id);
        atWork.set(
          id,
          work(id).finally(() => atWork.delete(id)),
        );
        // At a start they are opened one after another, and requests are served in between.
        if (!isOpen) await setImmediate();
      }
      await Promise.all(atWork.values());
    },
    async finishJobs() {
      isStopping = true;
      await Promise.all(atWork.values());
    },
    close() {
      for (const { account } of files.values()) account.close();
      files.clear();
    },
  };
}

function deleteDatabase(path: string): void {
  for (const end of ["", "-wal", "-shm", SNAPSHOT_END]) rmSync(path + end, { force: true });
}
