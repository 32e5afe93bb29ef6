/**
 * Handles large files in a thread, so that the window doesn't wait. If one needs too much time or memory, only the
 * thread ends.
 */
import { Worker } from "node:worker_threads";
import type { ThreadFunctions } from "./thread-functions.ts";

const MAX_MEMORY_MB = 3_000;
const TIMEOUT_MS = 180_000;

export function runInThread<Name extends keyof ThreadFunctions>(
  name: Name,
  ...args: Parameters<ThreadFunctions[Name]>
): Promise<Awaited<ReturnType<ThreadFunctions[Name]>>> {
  return new Promise((resolve, reject) => {
    const worker = new Worker(new URL("./thread-functions.ts", import.meta.url), {
      workerData: { name, args },
      transferList: findBuffers(args),
      resourceLimits: { maxOldGenerationSizeMb: MAX_MEMORY_MB },
    });
    const timer = setTimeout(() => {
      reject(new Error("This file takes too long. Split it into smaller ones."));
      void worker.terminate();
    }, TIMEOUT_MS);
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
      clearTimeout(timer);
      reject(new Error("The file could not be handled."));
    });
  });
}

/** Buffers are moved, because copying is slow. Afterwards they are empty here. */
export function findBuffers(value: unknown): ArrayBuffer[] {
  if (value instanceof Uint8Array) {
    // Don't move short buffers, because Node stores several of them in the same memory.
    const isOwn = value.length === value.buffer.byteLength || value.length > Buffer.poolSize;
    return isOwn ? [value.buffer as ArrayBuffer] : [];
  }
  if (typeof value !== "object" || value === null) return [];
  return Object.values(value).flatMap(findBuffers);
}
