/** Counts by itself, since the main thread stands still while a statement runs, and a computer may sleep meanwhile. */
import { writeSync } from "node:fs";
import { workerData } from "node:worker_threads";

const { turn, running } = workerData as { turn: Int32Array; running: Uint8Array };
/** Caches of a few accounts and the longest reply take half of it. */
const MOST_MEMORY = 1.5 * 1024 ** 3;

let seen = 0;
let passed = 0;

setInterval(() => {
  const now = Atomics.load(turn, 0);
  passed = now % 2 !== 0 && now === seen ? passed + 1 : 0;
  seen = now;
  const seconds = Atomics.load(turn, 1);
  const isTooLarge = now % 2 !== 0 && process.memoryUsage.rss() > MOST_MEMORY;
  if (passed < seconds && !isTooLarge) return;
  const what = Buffer.from(running).toString().trim();
  writeSync(
    2,
    `[service] A statement took too ${isTooLarge ? "much memory" : "long"}, so its process ends: ${what}\n`,
  );
  process.kill(process.pid, "SIGKILL");
}, 1_000);
