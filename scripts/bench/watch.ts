/** Runs inside the main process while it is measured, and tells the measuring one what happened since it last asked. */
import { monitorEventLoopDelay, PerformanceObserver } from "node:perf_hooks";

export interface Report {
  /** Milliseconds. */
  longestBlock: number;
  /** How long the account service took for each request, the transfer included. */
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
