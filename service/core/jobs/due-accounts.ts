/**
 * Starts the due jobs of all accounts. Checks an account with an open file only if a job is due, or something was written
 * since the last check. Opens other accounts one after another, if they have due jobs, or might have some.
 */
import { setTimeout as pause, setImmediate } from "node:timers/promises";
import { MINUTE_MS } from "../../../domain/durations.ts";
import { isBusy } from "../../../domain/storage-faults.ts";
import type { Service } from "../service.ts";
import type { Account, Clock } from "../store/account.ts";
import { timeAfter } from "../store/times.ts";
import type { DueTimes } from "./due-times.ts";
import { type Listeners, passOnEvents } from "./events.ts";
import type { JobSlots } from "./job-slots.ts";
import { nextDue } from "./jobs.ts";
import type { JobRunner } from "./runner.ts";

export interface OpenAccount {
  account: Account;
  jobs: JobRunner;
  /** The result of the last check. */
  lastCheck?: {
    writes: number;
    due: string | null;
    /** When to check again in any case, as a time of `performance.now()`. */
    checkAgainAt: number;
  };
}

export interface Watch {
  worked(service: Service, account: Account): void;
  failed(service: Service, account: Account, error: unknown): void;
}

interface Options {
  find(id: string): OpenAccount;
  /** The accounts with an open file, by id. */
  open: ReadonlyMap<string, OpenAccount>;
  closeUnused(id: string): void;
  dueTimes: DueTimes;
  listeners: Listeners;
  slots: JobSlots;
  now: Clock;
  /** Is called after each check of an account. */
  watch?: Watch;
}

/** After opening an account, pauses for this many times as long as that took. */
const PAUSE_FACTOR = 4;
/** Other processes of the service write too, and `writes` doesn't count these. */
const CHECK_AGAIN_MS = 10_000;

export interface Rounds {
  /** Starts what is due in all accounts. After an update of the program, this waits until each was opened. */
  startAll(service: Service, ids: string[]): Promise<void>;
  /** Starts what is due in one account, for a request that has just planned something there. */
  startOf(service: Service, id: string): Promise<void>;
}

export function openRounds(options: Options): Rounds {
  const { find, open, closeUnused, dueTimes, listeners, slots, now, watch } = options;
  /**
   * Accounts that are being checked. A round starts each second, but thousands of events in one account take longer than
   * that.
   */
  const beingChecked = new Set<string>();
  let opening: Promise<void> | undefined;
  let savedAt = 0;
  let isFirst = true;

  function needsNoCheck({ account, lastCheck }: OpenAccount): boolean {
    if (!lastCheck || lastCheck.writes !== account.writes) return false;
    const isDue = lastCheck.due !== null && lastCheck.due <= now().toISOString();
    return !isDue && performance.now() < lastCheck.checkAgainAt;
  }

  async function startOf(service: Service, id: string): Promise<void> {
    if (beingChecked.has(id)) return;
    beingChecked.add(id);
    const openAccount = find(id);
    const { account, jobs } = openAccount;
    const noteCheck = (due: string | null, wait: number) => {
      openAccount.lastCheck = {
        writes: account.writes,
        due,
        checkAgainAt: performance.now() + wait,
      };
    };
    try {
      for (let hasMore = true; hasMore; await setImmediate()) {
        // For example by an import. Don't wait for it, because all requests would wait too.
        if (account.connection.isLocked()) return;
        hasMore = passOnEvents(account, listeners);
      }
      jobs.start(service);
      noteCheck(nextDue(account), CHECK_AGAIN_MS);
      watch?.worked(service, account);
      closeUnused(id);
    } catch (error) {
      if (isBusy(error)) return;
      const later = logAndRetryLater(now, id, error);
      noteCheck(later, MINUTE_MS);
      dueTimes.noteNextDue(id, later);
      watch?.failed(service, account, error);
    } finally {
      beingChecked.delete(id);
    }
  }

  async function openDue(service: Service, ids: string[]): Promise<void> {
    if (isFirst) {
      isFirst = false;
      const due = ids.values().filter((id) => !dueTimes.hasNothingDue(id));
      const updated = service.updates?.begin(due.map((id) => find(id).account));
      updated?.catch((error) => console.error("[jobs]", error));
    }
    for (const id of ids) {
      if (slots.isClosed) return;
      if (open.has(id) || dueTimes.hasNothingDue(id)) continue;
      await service.updates?.finished(find(id).account);
      const start = performance.now();
      await startOf(service, id);
      // After an update of the program, all accounts are opened. The pauses leave most of the time to people who are working.
      await pause(PAUSE_FACTOR * (performance.now() - start));
    }
    if (performance.now() - savedAt < MINUTE_MS) return;
    savedAt = performance.now();
    dueTimes.save();
  }

  return {
    startOf,
    async startAll(service, ids) {
      for (const [id, account] of [...open]) {
        if (slots.isClosed) return;
        if (needsNoCheck(account)) continue;
        await startOf(service, id);
        await setImmediate();
      }
      opening ??= openDue(service, ids).finally(() => {
        opening = undefined;
      });
      await opening;
    },
  };
}

/** Logs why an account can't be read, and returns when to try again. */
export function logAndRetryLater(now: Clock, id: string, error: unknown): string {
  console.error(`[jobs] Account ${id}:`, error);
  return timeAfter(now().toISOString(), MINUTE_MS);
}
