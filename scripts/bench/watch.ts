/** Runs in the measured main process, and reports on request what has happened since the last report. */
import { monitorEventLoopDelay, PerformanceObserver } from "node:perf_hooks";

export interface Report {
  /** Milliseconds. */
  longestBlock: number;
  /** The time of each request to the account service in milliseconds, including the transfer. */
  requests: number[];
}

const RESOLUTION = 5;
const loop = monitorEventLoopDelay({ resolution: RESOLUTION });
loop.enable();

let requests: number[] = [];
const observer = new PerformanceObserver((list) => {
  requests.push(...list.getEntries().map((entry) => entry.duration));
});
observer.observe({ type: "resource" });

process.on("message", () => {
  const report: Report = { longestBlock: loop.max / 1e6 - RESOLUTION, requests };
  process.send?.(report);
  loop.reset();
  requests = [];
});
process.channel?.unref();
