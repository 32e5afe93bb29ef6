/**
 * After an update of the program each account's file lacks tables. On a shared service they are made in processes of their
 * own, before the account is asked for: thousands take minutes. Whoever comes earlier gets theirs next.
 */
import { fork } from "node:child_process";
import { join } from "node:path";
import { setImmediate } from "node:timers/promises";
import type { Account } from "./store/account.ts";
import { isUpToDate, type Step } from "./store/steps.ts";
import { startCrew, type Worker } from "./workshop/crew.ts";

type Updated = Pick<Account, "id" | "path" | "isOpen">;

export interface Updates {
  /** Resolves when the file can be opened without a wait. What stood in the way of its update shows when it is opened. */
  finished(account: Updated): Promise<void>;
  /** Updates them all, a few at a time. */
  begin(accounts: Iterable<Updated>): Promise<void>;
  close(): Promise<void>;
}

interface Task {
  account: string;
  path: string;
  resolve(): void;
}

const ENTRY = join(import.meta.dirname, "../updater.ts");
const MOST = 4;

export function startUpdates(steps: Step[]): Updates {
  /** Each is tried once. What fails here would fail again, and takes long each time. */
  const begun = new Map<string, Promise<void>>();
  let isClosed = false;
  const crew = startCrew<Task>({
    hire,
    fail: ({ resolve }) => resolve(),
    stopped: "This update was stopped.",
    most: MOST,
    mostForOne: 1,
    // A large one that was cut off would only begin again.
    turn: 24 * 3_600_000,
    endedUnused: 5_000,
  });

  function lacksTables(path: string): boolean {
    try {
      return !isUpToDate(path, steps);
    } catch {
      return false;
    }
  }

  async function finished({ id, path, isOpen }: Updated): Promise<void> {
    if (isOpen || isClosed) return;
    const { promise, resolve } = Promise.withResolvers<void>();
    if (!begun.has(id)) {
      begun.set(id, promise);
      if (lacksTables(path)) crew.send({ account: id, path, resolve });
      else resolve();
    }
    await begun.get(id);
  }

  return {
    finished,
    async begin(accounts) {
      const left = Iterator.from(accounts);
      const line = async () => {
        for (let next = left.next(); !next.done && !isClosed; next = left.next()) {
          await finished(next.value);
          await setImmediate();
        }
      };
      await Promise.all(Array.from({ length: MOST }, line));
    },
    close() {
      isClosed = true;
      return crew.close();
    },
  };
}

function hire(done: () => void): Worker<Task> {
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
      // That the process has ended shows in its end, too.
      child.send(next.path, () => {});
    },
    dismiss: () => child.disconnect(),
  };
}
