import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { autosave } from "./autosave.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/** A service where the test decides when each save ends. */
function slowService() {
  const saves: { value: string; succeed: () => void; fail: () => void }[] = [];
  const states: string[] = [];
  const saver = autosave<string>(
    (value) =>
      new Promise((succeed, fail) => {
        saves.push({ value, succeed: () => succeed(null), fail: () => fail(new Error("away")) });
      }),
    (state) => states.push(state),
  );
  const end = async (save: number, how: "succeed" | "fail" = "succeed") => {
    saves[save]?.[how]();
    await vi.advanceTimersByTimeAsync(0);
  };
  return { saver, end, states, sent: () => saves.map(({ value }) => value) };
}

test("quick changes are saved together, and the state is saved only after later changes are stored, too", async () => {
  const { saver, end, states, sent } = slowService();
  for (const text of ["a", "ab", "abc"]) {
    saver.change(text);
    await vi.advanceTimersByTimeAsync(700);
  }
  expect(sent()).toEqual([]);
  await vi.advanceTimersByTimeAsync(100);
  saver.change("abcd");
  await vi.advanceTimersByTimeAsync(2_000);
  // The first save is still running. The second one has to wait, because it must not arrive first.
  expect(sent()).toEqual(["abc"]);
  await end(0);
  expect(states).not.toContain("saved");
  expect(sent()).toEqual(["abc", "abcd"]);
  await end(1);
  expect(states.at(-1)).toBe("saved");
  expect(await saver.flush()).toBe(true);
  await vi.advanceTimersByTimeAsync(1_500);
  expect(states.at(-1)).toBe("idle");
});

test("a flush ends when the newest change is stored, and a failed save is repeated with the next one", async () => {
  const { saver, end, states, sent } = slowService();
  saver.change("old");
  const first = saver.flush();
  await vi.advanceTimersByTimeAsync(0);
  saver.change("new");
  const second = saver.flush();
  await end(0);
  expect(await first).toBe(true);
  expect(sent()).toEqual(["old", "new"]);
  await end(1, "fail");
  expect(await second).toBe(false);
  expect(states.at(-1)).toBe("error");
  expect(saver.isSettled()).toBe(false);
  const third = saver.flush();
  await vi.advanceTimersByTimeAsync(0);
  await end(2);
  expect(await third).toBe(true);
  expect(sent()).toEqual(["old", "new", "new"]);
  expect(saver.isSettled()).toBe(true);
});
