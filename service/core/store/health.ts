/**
 * Checks the databases of accounts for damage, because a flipped bit can hide records without any error. A check takes a
 * second or more, so it runs in a thread, for one file after another, and some time after the file was opened.
 */
import { Worker } from "node:worker_threads";

export interface Inspector {
  /** Reports what is wrong with the file, if anything is. */
  inspect(path: string, report: (fault: string) => void): void;
  stop(): void;
}

/** The check waits, so that it doesn't slow the start of the program down. */
const WAIT_MS = 15_000;

export function startInspector(wait = WAIT_MS): Inspector {
  let last = Promise.resolve();
  let isStopped = false;
  const waiting = new Set<NodeJS.Timeout>();
  return {
    inspect(path, report) {
      const timer = setTimeout(() => {
        waiting.delete(timer);
        last = last.then(async () => {
          if (isStopped) return;
          const fault = await findFault(path);
          if (fault && !isStopped) report(fault);
        });
      }, wait);
      waiting.add(timer.unref());
    },
    stop() {
      isStopped = true;
      for (const timer of waiting) clearTimeout(timer);
    },
  };
}

/** Returns undefined if the file is sound, or can't be checked now. */
function findFault(path: string): Promise<string | undefined> {
  return new Promise((resolve) => {
    const thread = new Worker(new URL("./health-thread.ts", import.meta.url), { workerData: path });
    thread.unref();
    thread.once("message", resolve);
    thread.once("error", (error) => {
      console.error(`[service] ${path} could not be checked:`, error);
      resolve(undefined);
    });
    thread.once("exit", () => resolve(undefined));
  });
}
