/** Counts by itself, since the main thread stands still while a statement runs, and a computer may sleep meanwhile. */
import { writeSync } from "node:fs";
import { workerData } from "node:worker_threads";

const { turn, running, seconds } = workerData as {
  turn: Int32Array;
  running: Uint8Array;
  seconds: number;
};
let seen = 0;
let passed = 0;

setInterval(() => {
  const now = Atomics.load(turn, 0);
  passed = now % 2 !== 0 && now === seen ? passed + 1 : 0;
  seen = now;
  if (passed < seconds) return;
  const what = Buffer.from(running).toString().trim();
  writeSync(
    2,
    `[service] A statement ran for more than ${seconds} seconds, so the service ends: ${what}\n`,
  );
  process.kill(process.pid, "SIGKILL");
}, 1_000);
