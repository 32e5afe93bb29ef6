/**
 * Large files are read and written in a thread of their own: the window never waits for them, and one that needs too
 * much time or memory is given up without harm.
 *
 *   const preview = await inThread("previewTable", source, 0);
 */
import { Worker } from "node:worker_threads";
import type { Work } from "./work.ts";

const MOST_MEMORY_MB = 3_000;
const PATIENCE = 180_000;

export function inThread<Name extends keyof Work>(
  name: Name,
  ...args: Parameters<Work[Name]>
): Promise<Awaited<ReturnType<Work[Name]>>> {
  return new Promise((resolve, reject) => {
    const worker = new Worker(new URL("./work.ts", import.meta.url), {
      workerData: { name, args },
      transferList: buffersIn(args),
      resourceLimits: { maxOldGenerationSizeMb: MOST_MEMORY_MB },
    });
    const giveUp = setTimeout(() => {
      reject(new Error("This file takes too long. Split it into smaller ones."));
      void worker.terminate();
    }, PATIENCE);
    worker.on("message", ({ value, error }) =>
      error ? reject(Object.assign(new Error(error.message), error)) : resolve(value),
    );
    worker.on("error", (error: NodeJS.ErrnoException) =>
      reject(
        error.code === "ERR_WORKER_OUT_OF_MEMORY"
          ? new Error("This file holds too much at once. Split it into smaller ones.")
          : error,
      ),
    );
    worker.on("exit", () => {
      clearTimeout(giveUp);
      reject(new Error("The file could not be handled."));
    });
  });
}

/** Bytes are handed over, not copied; whoever had them finds them empty afterwards. */
export function buffersIn(value: unknown): ArrayBuffer[] {
  if (value instanceof Uint8Array) {
    // Short buffers share their memory with others.
    const isOwn = value.length === value.buffer.byteLength || value.length > Buffer.poolSize;
    return isOwn ? [value.buffer as ArrayBuffer] : [];
  }
  if (typeof value !== "object" || value === null) return [];
  return Object.values(value).flatMap(buffersIn);
}
