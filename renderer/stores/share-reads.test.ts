import { expect, test, vi } from "vitest";
import { endThisSession } from "../api/this-session.ts";
import { shareReads } from "./share-reads.ts";

function reads() {
  const answers: (() => void)[] = [];
  const read = vi.fn(() => new Promise<void>((answer) => answers.push(answer)));
  return { read, refresh: shareReads(read), answer: () => answers.shift()?.() };
}

test("five simultaneous callers cause two loads, and nobody gets data from before their call", async () => {
  const { read, refresh, answer } = reads();
  const callers = Array.from({ length: 5 }, () => refresh());
  answer();
  await callers[0];
  await expect.poll(() => read).toHaveBeenCalledTimes(2);
  answer();
  await Promise.all(callers);
  expect(read).toHaveBeenCalledTimes(2);
});

test("callers with `maxAgeMs` accept recent data", async () => {
  vi.useFakeTimers();
  const { read, refresh, answer } = reads();
  const first = refresh();
  const joined = refresh({ maxAgeMs: 30_000 });
  answer();
  await Promise.all([first, joined]);
  vi.advanceTimersByTime(29_999);
  await refresh({ maxAgeMs: 30_000 });
  expect(read).toHaveBeenCalledTimes(1);
  vi.advanceTimersByTime(1);
  void refresh({ maxAgeMs: 30_000 });
  expect(read).toHaveBeenCalledTimes(2);
  vi.useRealTimers();
});

test("a new user never waits for a load of the former user", () => {
  const { read, refresh } = reads();
  void refresh();
  endThisSession();
  void refresh({ maxAgeMs: 30_000 });
  expect(read).toHaveBeenCalledTimes(2);
});
