/**
 * Ends the process when its work takes too long (`watchdog.ts`). Counts its own checks in place of reading the clock, because the
 * computer may sleep meanwhile.
 */
import { writeSync } from "node:fs";
import { workerData } from "node:worker_threads";
import { Slot } from "./watchdog.ts";

const { state, running, ppid } = workerData as {
  state: Int32Array;
  running: Uint8Array;
  ppid: number;
};
const CHECKS_PER_SECOND = 4;

let lastCounter = 0;
let checks = 0;

setInterval(() => {
  const counter = Atomics.load(state, Slot.counter);
  const isRunning = counter % 2 !== 0;
  checks = isRunning && counter === lastCounter ? checks + 1 : 0;
  lastCounter = counter;
  if (!isRunning) return;
  if (checks >= Atomics.load(state, Slot.seconds) * CHECKS_PER_SECOND) end("This took too long");
  const megabytes = process.memoryUsage.rss() / 1024 ** 2;
  if (megabytes > Atomics.load(state, Slot.megabytes)) end("This took too much memory");
  if (process.ppid !== ppid) end("The service is gone");
}, 1_000 / CHECKS_PER_SECOND);

function end(reason: string): void {
  try {
    const what = Buffer.from(running).toString().trim();
    writeSync(2, `[service] ${reason}, so its process ends: ${what}\n`);
  } finally {
    // Writing fails when nobody is left to read the log. The process has to end all the same.
    process.kill(process.pid, "SIGKILL");
  }
}
