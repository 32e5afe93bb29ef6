/**
 * Manages the accounts of the service: opens their files when they are needed, closes unused ones, and runs their
 * jobs.
 */
import { setTimeout as pause } from "node:timers/promises";
import { isDamaged } from "../../domain/storage-faults.ts";
import { accountFiles, makeTables, maxOpenFiles, openUpToDate } from "./account-files.ts";
import type { Area } from "./area.ts";
import { handleRestoredCopy } from "./jobs/brought-back.ts";
import {
  logAndRetryLater,
  type OpenAccount,
  openRounds,
  type Rounds,
  type Watch,
} from "./jobs/due-accounts.ts";
import { openDueTimes } from "./jobs/due-times.ts";
import { type Listeners, listenerJobs } from "./jobs/events.ts";
import { openJobSlots } from "./jobs/job-slots.ts";
import { type JobHandlers, nextDue } from "./jobs/jobs.ts";
import { hasLastMessages } from "./jobs/last-messages.ts";
import { jobRunner } from "./jobs/runner.ts";
import type { Refusal } from "./refusal.ts";
import type { Service } from "./service.ts";
import { type Account, type Clock, openAccount } from "./store/account.ts";
import { startInspector } from "./store/health.ts";
import { isNewer, type Migration } from "./store/migrations.ts";
import { ownComputerSizes } from "./store/own-computer-sizes.ts";
import type { Sizes, Use } from "./store/sizes.ts";
import type { Connection } from "./store/sqlite.ts";
import type { Tables } from "./store/tables.ts";

export interface Accounts {
  /** The migrations of account files. */
  steps: Migration[];
  /** Returns the account. Its file is opened on first use. `use` decides how far a full account may still grow. */
  get(id: string, use?: Use): Account;
  create(id: string): void;
  remove(id: string): void;
  rounds: Rounds;
  /** Resolves when no job is under way. */
  idle(): Promise<void>;
  /** Sends messages that would otherwise wait for the next start, for at most `timeoutMs` milliseconds. */
  sendLastMessages(service: Service, timeoutMs: number): Promise<void>;
  /** Starts no more jobs. Resolves when the running ones are done. */
  finishJobs(): Promise<void>;
  close(): void;
}

export interface AccountsOptions {
  folder: string;
  /** Stores when each account's next job is due. */
  directory: Connection;
  areas: Area[];
  watch?: Watch;
  now: Clock;
  sizes?: Sizes;
  ownComputer: boolean;
  /** Throws if there is no account with this id. Old sessions may still name a deleted account. */
  assertExists(id: string): void;
  /** Throws while another process updates the account's file. */
  assertUpdated?(id: string): void;
  maxOpen?: number;
  /** Milliseconds that a write waits while another process writes. */
  patience?: number;
  /** Milliseconds from the first use of an account until its file is checked for damage. */
  inspectAfter?: number;
}

interface AccountEntry extends OpenAccount {
  /** The same account without a size limit. */
  unlimited: Account;
  usedAt: number;
}

/**
 * On the user's own computer, a write may wait for an import, even though this stops all other requests. It may hold
 * a provider's reply that can't be fetched again.
 */
const OWN_COMPUTER_TIMEOUT_MS = 2_000;
const CLOSE_AFTER_IDLE_MS = 10 * 60_000;
const POLL_MS = 50;

export function openAccounts(options: AccountsOptions): Accounts {
  const { folder, directory, areas, watch, now, ownComputer, assertExists } = options;
  const { sizes = ownComputerSizes, maxOpen = maxOpenFiles() } = options;
  const tables = Object.assign({}, ...areas.map((area) => area.tables)) as Tables;
  const steps = areas.flatMap((area) => area.migrations ?? []);
  const listeners = Object.assign({}, ...areas.map((area) => area.listeners)) as Listeners;
  const handlers: JobHandlers = Object.assign(
    listenerJobs(listeners),
    ...areas.map((area) => area.jobs),
  );

  const files = accountFiles({
    folder,
    steps,
    connecting: {
      patience: options.patience ?? (ownComputer ? OWN_COMPUTER_TIMEOUT_MS : undefined),
      // Thousands of files may be open. On a shared service, long reads run in other processes with caches of their
      // own.
      ...(!ownComputer && maxOpen > 1 && { cacheMegabytes: 4 }),
    },
    ownComputer,
    assertExists,
    prepare: (userId, connection) =>
      handleRestoredCopy(connection, { userId, now: now().toISOString(), tables }, handlers),
  });
  const dueTimes = openDueTimes({
    directory,
    pathOf: files.pathOf,
    version: String(steps.length),
    now,
  });
  const inspector = startInspector(options.inspectAfter);
  const damaged = new Map<string, Refusal>();
  const entries = new Map<string, AccountEntry>();
  /** Accounts with an open file, the least recently used first. */
  const open = new Map<string, AccountEntry>();
  const room = openJobSlots();
  let isClosed = false;

  function find(id: string): AccountEntry {
    const existing = entries.get(id);
    if (existing) return existing;
    const unlimited = openAccount({
      id,
      path: files.pathOf(id),
      tables,
      now,
      connect: () => connect(id),
      isNewer: (connection) => isNewer(connection, steps),
      damage: () => damaged.get(id),
      explain: (failure) => (isDamaged(failure) ? damagedFor(id, failure) : failure),
    });
    const account = sizes.within(unlimited, "by itself");
    const jobs = jobRunner(account, handlers, room, () => closeUnused(id));
    const entry = { account, unlimited, jobs, usedAt: Number.NEGATIVE_INFINITY };
    entries.set(id, entry);
    return entry;
  }

  /** Marks the file as damaged. Nothing more is written to it, because that could make the damage worse. */
  function damagedFor(id: string, fault: unknown): Refusal {
    const refusal = damaged.get(id) ?? files.damaged(id, fault);
    damaged.set(id, refusal);
    return refusal;
  }

  function connect(id: string): Connection {
    if (isClosed) throw new Error("The service has ended.");
    options.assertUpdated?.(id);
    const connection = files.open(id);
    const entry = find(id);
    open.set(id, entry);
    dueTimes.forget(id);
    for (const [other, { account }] of open) {
      if (open.size <= maxOpen) break;
      if (other !== id && !account.isWriting) close(other);
    }
    return connection;
  }

  function close(id: string): void {
    const { account } = find(id);
    open.delete(id);
    if (!account.isOpen) return;
    const due = dueIn(account);
    account.close();
    dueTimes.noteNextDue(id, due);
  }

  /**
   * Returns when the next job is due. Damage in this file must not stop the request of another account, for which it
   * is closed.
   */
  function dueIn(account: Account): string | null {
    try {
      return nextDue(account);
    } catch (error) {
      return logAndRetryLater(now, account.id, error);
    }
  }

  function closeUnused(id: string): void {
    const entry = open.get(id);
    if (entry?.jobs.isIdle() && performance.now() - entry.usedAt > CLOSE_AFTER_IDLE_MS) close(id);
  }

  async function idle(): Promise<void> {
    const busy = () => entries.values().filter(({ jobs }) => !jobs.isIdle());
    while (busy().next().value) await Promise.all(busy().map(({ jobs }) => jobs.idle()));
  }

  const rounds = openRounds({
    find,
    open,
    closeUnused,
    dueTimes,
    listeners,
    slots: room,
    now,
    watch,
  });

  return {
    steps,
    get(id, use) {
      const entry = find(id);
      // Check each file once per start, and only when somebody uses the account.
      if (entry.usedAt < 0) {
        inspector.inspect(entry.account.path, (fault) => damagedFor(id, fault));
      }
      entry.usedAt = performance.now();
      if (open.delete(id)) open.set(id, entry);
      return use ? sizes.within(entry.unlimited, use) : entry.account;
    },
    create(id) {
      files.create(id, (path) => {
        makeTables(path, steps);
        const connection = () => openUpToDate(path, steps);
        const account = openAccount({ id, path, tables, now, connect: connection });
        try {
          for (const area of areas) area.seed?.(account);
        } finally {
          account.close();
        }
      });
    },
    remove(id) {
      entries.get(id)?.account.close();
      for (const map of [entries, open, damaged]) map.delete(id);
      dueTimes.forget(id);
      files.remove(id);
    },
    rounds,
    idle,
    async sendLastMessages(service, timeoutMs) {
      const giveUpAt = performance.now() + timeoutMs;
      const sending = () =>
        [...open.values()].filter(({ account }) => hasLastMessages(account, handlers, listeners));
      while (performance.now() < giveUpAt && sending().length > 0) {
        await rounds.startAll(service, []);
        await pause(POLL_MS);
      }
    },
    async finishJobs() {
      room.close();
      await idle();
    },
    close() {
      isClosed = true;
      inspector.stop();
      for (const id of [...open.keys()]) close(id);
      dueTimes.save();
    },
  };
}
