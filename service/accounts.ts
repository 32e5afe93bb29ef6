/**
 * The accounts of the service, however many: their files, opened on first use and closed when nobody needs them, and
 * the jobs in them.
 */
import { existsSync, renameSync, rmSync } from "node:fs";
import { join } from "node:path";
import { setImmediate } from "node:timers/promises";
import type { Area } from "./area.ts";
import { SNAPSHOT_END } from "./data/snapshot.ts";
import { type Listeners, listenerJobs, passOnEvents } from "./jobs/events.ts";
import { type JobHandlers, nextDue } from "./jobs/jobs.ts";
import { type JobRunner, jobRunner } from "./jobs/runner.ts";
import type { Service } from "./service.ts";
import { type Account, type Clock, openAccount } from "./store/account.ts";
import type { Tables } from "./store/tables.ts";

export interface Accounts {
  /** The account with its file open. */
  get(id: string): Account;
  /** Deletes the account's file. */
  remove(id: string): void;
  /** Starts the jobs that are due. */
  startJobs(service: Service, ids: string[]): Promise<void>;
  /** Resolves when no job is under way. */
  idle(): Promise<void>;
  /** Begins no further job; resolves when those under way are done. */
  finishJobs(): Promise<void>;
  close(): void;
}

interface OpenFile {
  account: Account;
  jobs: JobRunner;
  usedAt: number;
}

/** Longer than any request takes, since a request keeps the account that it began with. */
const CLOSED_UNUSED = 30 * 60_000;
const AFTER_TROUBLE = 60_000;
/** Each may hold a connection to the outside. */
const MOST_JOBS = 200;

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
  const listeners = Object.assign({}, ...areas.map((area) => area.listeners)) as Listeners;
  const handlers: JobHandlers = Object.assign(
    listenerJobs(listeners),
    ...areas.map((area) => area.jobs),
  );

  const files = new Map<string, OpenFile>();
  const room = { free: MOST_JOBS, isClosed: false };
  /** Until when an account's jobs need no look: it is closed and none is due, or the last look failed. */
  const restsUntil = new Map<string, string>();
  let lastLook = "";

  const fileOf = (id: string) => join(folder, `${id}.db`);

  function open(id: string): OpenFile {
    const known = files.get(id);
    if (known) return known;
    const path = fileOf(id);
    if (!existsSync(path)) create(path, id);
    const account = openAccount(path, id, schema, now);
    const jobs = jobRunner(account, handlers, room, () => closeUnused(id));
    const file = { account, jobs, usedAt: Number.NEGATIVE_INFINITY };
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

  async function startJobsOf(service: Service, id: string): Promise<void> {
    try {
      const { account, jobs } = open(id);
      while (passOnEvents(account, listeners)) await setImmediate();
      jobs.start(service);
      closeUnused(id);
    } catch (error) {
      console.error(`[jobs] Account ${id}:`, error);
      restsUntil.set(id, new Date(now().getTime() + AFTER_TROUBLE).toISOString());
    }
  }

  function closeUnused(id: string): void {
    const file = files.get(id);
    if (!file?.jobs.isIdle() || performance.now() - file.usedAt < CLOSED_UNUSED) return;
    restsUntil.set(id, nextDue(file.account) ?? "never");
    files.delete(id);
    file.account.close();
  }

  async function idle(): Promise<void> {
    const busy = () => files.values().filter(({ jobs }) => !jobs.isIdle());
    while (busy().next().value) await Promise.all(busy().map(({ jobs }) => jobs.idle()));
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
    async startJobs(service, ids) {
      const time = now().toISOString();
      // The clock was ahead, so what it said of then holds no more.
      if (time < lastLook) restsUntil.clear();
      lastLook = time;
      for (const id of ids) {
        if (room.isClosed) return;
        if ((restsUntil.get(id) ?? "") > time) continue;
        const isOpen = files.has(id);
        await startJobsOf(service, id);
        // At a start they are opened one after another, and requests are served in between.
        if (!isOpen) await setImmediate();
      }
    },
    idle,
    async finishJobs() {
      room.isClosed = true;
      await idle();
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
