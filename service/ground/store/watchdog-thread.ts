/** Counts by itself, since the main thread stands still while it works, and a computer may sleep meanwhile. */
import { writeSync } from "node:fs";
import { workerData } from "node:worker_threads";

const { turn, running, ppid } = workerData as {
  turn: Int32Array;
  running: Uint8Array;
  ppid: number;
};
const A_SECOND = 4;

let seen = 0;
let passed = 0;

setInterval(() => {
  const now = Atomics.load(turn, 0);
  const isRunning = now % 2 !== 0;
  passed = isRunning && now === seen ? passed + 1 : 0;
  seen = now;
  if (!isRunning) return;
  if (passed >= Atomics.load(turn, 1) * A_SECOND) end("This took too long");
  const megabytes = process.memoryUsage.rss() / 1024 ** 2;
  if (megabytes > Atomics.load(turn, 2)) end("This took too much memory");
  if (process.ppid !== ppid) end("The service is gone");
}, 1_000 / A_SECOND);

function end(reason: string): void {
  try {
    const what = Buffer.from(running).toString().trim();
    writeSync(2, `[service] ${reason}, so its process ends: ${what}\n`);
  } finally {
    // Also when there is nobody left to write to.
    process.kill(process.pid, "SIGKILL");
  }
}
