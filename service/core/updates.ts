/**
 * Brings the files of all accounts up to date after an update of the program. Separate processes do this in advance,
 * because a large file takes minutes, and so do thousands of small ones. A request for an account moves its file to
 * the front, or tells the user to wait.
 */

import { fork } from "node:child_process";
import { statSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as pause, setImmediate } from "node:timers/promises";
import { DAY_MS } from "../../domain/durations.ts";
import { refuse } from "./refusal.ts";
import type { Account } from "./store/account.ts";
import { isUpToDate, type Migration } from "./store/migrations.ts";
import { startPool, type Worker } from "./workers/pool.ts";

type AccountFile = Pick<Account, "id" | "path" | "isOpen">;

export interface Updates {
  /** Resolves when the file can be opened without a wait. If its update failed, opening the file reports why. */
  finished(account: AccountFile): Promise<void>;
  /** The same for requests, which wait for some seconds only. */
  soonFinished(account: AccountFile): Promise<void>;
  /** Throws while the file is being updated. */
  assertFinished(id: string): void;
  /** Updates all files, a few at a time. */
  begin(accounts: Iterable<AccountFile>): Promise<void>;
  close(): Promise<void>;
}

interface Task {
  account: string;
  path: string;
  resolve(): void;
}

interface Update {
  ended: Promise<void>;
  begunAt?: number;
}

const ENTRY = join(import.meta.dirname, "../updater.ts");
const MAX_UPDATES = 4;
/** Desktops wait three times as long for a reply. */
const REQUEST_TIMEOUT_MS = 10_000;

/** Files of up to `little` bytes are updated when they are opened, which is faster than starting a process. */
export function startUpdates(steps: Migration[], little = 0): Updates {
  /** Each file is tried once, because a failed update would fail again and take long each time. */
  const updates = new Map<string, Update>();
  let isClosed = false;
  const pool = startPool<Task>({
    startWorker,
    fail: ({ resolve }) => resolve(),
    stoppedMessage: "This update was stopped.",
    maxWorkers: MAX_UPDATES,
    maxPerAccount: 1,
    // An interrupted update of a large file would have to begin again.
    guaranteedMs: DAY_MS,
    idleMs: 5_000,
  });

  function needsProcess(path: string): boolean {
    try {
      return !isUpToDate(path, steps) && statSync(path).size > little;
    } catch {
      return false;
    }
  }

  function updateOf({ id, path }: AccountFile): Update {
    const existing = updates.get(id);
    if (existing) return existing;
    const { promise, resolve } = Promise.withResolvers<void>();
    const update: Update = { ended: promise };
    updates.set(id, update);
    const end = () => {
      update.begunAt = undefined;
      resolve();
    };
    if (needsProcess(path)) {
      update.begunAt = performance.now();
      pool.send({ account: id, path, resolve: end });
    } else end();
    return update;
  }

  async function finished(account: AccountFile): Promise<void> {
    if (!account.isOpen && !isClosed) await updateOf(account).ended;
  }

  return {
    finished,
    async soonFinished(account) {
      if (account.isOpen || isClosed) return;
      const { ended, begunAt } = updateOf(account);
      if (begunAt === undefined) return;
      const left = begunAt + REQUEST_TIMEOUT_MS - performance.now();
      await Promise.race([ended, pause(Math.max(0, left), undefined, { ref: false })]);
    },
    assertFinished(id) {
      if (updates.get(id)?.begunAt === undefined) return;
      throw refuse(
        "RECORDS_UNAVAILABLE",
        "Your records are being brought up to date for this version of Halvery. With many records, this takes some minutes.",
      );
    },
    async begin(accounts) {
      const left = Iterator.from(accounts);
      const line = async () => {
        for (let next = left.next(); !next.done && !isClosed; next = left.next()) {
          await finished(next.value);
          await setImmediate();
        }
      };
      await Promise.all(Array.from({ length: MAX_UPDATES }, line));
    },
    close() {
      isClosed = true;
      return pool.close();
    },
  };
}

function startWorker(done: () => void): Worker<Task> {
  let task: Task | undefined;
  const child = fork(ENTRY, { stdio: ["ignore", "inherit", "inherit", "ipc"] });
  child.on("message", () => {
    task?.resolve();
    done();
  });
  return {
    process: child,
    begin(next) {
      task = next;
      // The "close" event of the process reports failures, so ignore them here.
      child.send(next.path, () => {});
    },
    dismiss: () => child.disconnect(),
  };
}
