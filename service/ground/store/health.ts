/**
 * Looks for damage in the files of accounts: a flipped bit can hide records without any failure. It takes a second or
 * more, so each file is read in a thread of its own, one after another, and some time after it was opened.
 */
import { Worker } from "node:worker_threads";

export interface Inspector {
  /** Reports what is wrong with the file, if anything is. */
  inspect(path: string, report: (fault: string) => void): void;
  stop(): void;
}

/** A start has better things to do. */
const WAIT = 15_000;

export function startInspector(wait = WAIT): Inspector {
  let last = Promise.resolve();
  let isStopped = false;
  const waiting = new Set<NodeJS.Timeout>();
  return {
    inspect(path, report) {
      const timer = setTimeout(() => {
        waiting.delete(timer);
        last = last.then(async () => {
          if (isStopped) return;
          const fault = await faultIn(path);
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

/** Answers nothing for a file that is sound, or can't be looked at now. */
function faultIn(path: string): Promise<string | undefined> {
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
