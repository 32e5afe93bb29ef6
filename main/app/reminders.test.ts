import { expect, test } from "vitest";
import { MINUTE_MS } from "../../domain/durations.ts";
import { pickRemindersToFire, relativeDueText, reminderBody } from "./reminders.ts";

const NOW = Date.parse("2026-12-31T12:00:00.000Z");
const task = (id: string, minutes: number) => ({
  id,
  title: id,
  due_at: new Date(NOW + minutes * MINUTE_MS).toISOString(),
});

test.each([
  [0, "in <1 minute"],
  [-30_000, "<1 min ago"],
  [90_000, "in 2 min"],
  [-59 * MINUTE_MS, "59 min ago"],
  [59.6 * MINUTE_MS, "in 1h"],
  [-90 * MINUTE_MS, "2h ago"],
  [23.6 * 60 * MINUTE_MS, "in 1d"],
  [-72 * 60 * MINUTE_MS, "3d ago"],
])("%i ms from now reads %s", (distance, text) => {
  expect(relativeDueText(NOW + distance, NOW)).toBe(text);
});

test("a task is announced once for each due time, and its key is deleted after two hours", () => {
  const first = pickRemindersToFire([task("a", 1)], [], NOW);
  expect(first.fire).toHaveLength(1);
  expect(reminderBody(NOW + MINUTE_MS, NOW)).toBe("Due in 1 min");
  expect(pickRemindersToFire([task("a", 1)], first.kept, NOW).fire).toEqual([]);
  // The same time in another time zone counts as the same.
  const sameTime = { ...task("a", 1), due_at: "2026-12-31T13:01:00+01:00" };
  expect(pickRemindersToFire([sameTime], first.kept, NOW).fire).toEqual([]);
  expect(pickRemindersToFire([task("a", 3)], first.kept, NOW).fire).toHaveLength(1);
  expect(pickRemindersToFire([], first.kept, NOW + 121 * MINUTE_MS).kept).toEqual(first.kept);
  expect(pickRemindersToFire([], first.kept, NOW + 123 * MINUTE_MS).kept).toEqual([]);
});

test("twelve due tasks are announced in two passes", () => {
  const tasks = Array.from({ length: 12 }, (_, i) => task(`t${i}`, 0));
  const first = pickRemindersToFire(tasks, [], NOW);
  const second = pickRemindersToFire(tasks, first.kept, NOW);
  expect([first.fire.length, second.fire.length]).toEqual([10, 2]);
});
