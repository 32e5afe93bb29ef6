import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { acquireBusy, busyCount, trackBusy } from "./busy.ts";
import { watchBusy } from "./mark-motion.ts";
import { INTRO_SPIN, spinAt } from "./spin.ts";

beforeEach(() => {
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
});

/** Returns when the mark went on and off during these calls, in milliseconds since the start. */
async function changesWhile(...calls: { from: number; to: number }[]) {
  const start = performance.now();
  const changes: number[] = [];
  const stop = watchBusy(() => changes.push(performance.now() - start), 400, 600);
  for (const { from, to } of calls) {
    setTimeout(() => setTimeout(acquireBusy(), to - from), from);
  }
  await vi.advanceTimersByTimeAsync(5000);
  stop();
  return changes;
}

test("the mark ignores short waits and doesn't flicker", async () => {
  expect(await changesWhile({ from: 0, to: 300 })).toEqual([]);
  expect(await changesWhile({ from: 0, to: 450 })).toEqual([400, 1000]);
  // A timer takes at least one millisecond.
  expect(await changesWhile({ from: 0, to: 450 }, { from: 500, to: 2000 })).toEqual([400, 2001]);
});

test("a wait ends once, whether its call succeeds or fails", async () => {
  const release = acquireBusy();
  const other = acquireBusy();
  release();
  release();
  expect(busyCount()).toBe(1);
  await expect(trackBusy(Promise.reject(new Error("offline")))).rejects.toThrow("offline");
  expect(busyCount()).toBe(1);
  other();
});

test("the first spin makes its turns, fastest and most blurred at its peak", () => {
  expect(spinAt(0)).toEqual({ angle: 0, blur: 0, turnsPerSecond: 0 });
  expect(spinAt(INTRO_SPIN.peak).blur).toBeCloseTo(INTRO_SPIN.blurPx, 3);
  expect(spinAt(1).angle).toBeCloseTo(7200);
  expect(spinAt(1).blur).toBe(0);
});
