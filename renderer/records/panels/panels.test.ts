import { afterAll, beforeAll, expect, test, vi } from "vitest";
import type { Task } from "../../../domain/api/tasks.ts";
import { noteDateLabel, taskDueText } from "./dates.ts";
import { taskGroups } from "./tasks-panel.tsx";

const NOW = new Date(2026, 2, 10, 12);
const at = (day: number, hour = 0, minute = 0) =>
  new Date(2026, 2, day, hour, minute).toISOString();

beforeAll(() => {
  vi.useFakeTimers({ now: NOW });
});
afterAll(() => {
  vi.useRealTimers();
});

test.each([
  ["today, all day", at(10), "This week"],
  ["yesterday, all day", at(9), "Overdue"],
  ["a minute ago", at(10, 11, 59), "Overdue"],
  ["in exactly seven days", at(17, 12), "This week"],
  ["a minute after that", at(17, 12, 1), "Later"],
  ["at no time", null, "No date"],
  ["this morning, a meeting", at(10, 9), "This week", "meeting"],
  ["yesterday, a meeting", at(9, 9), "Done", "meeting"],
])("a task that is due %s", (_, due_at, group, kind = "task") => {
  const task = { id: "1", is_done: 0, due_at, kind } as Task;
  const groups = Object.entries(taskGroups([task], NOW)).filter(([, tasks]) => tasks.length > 0);
  expect(groups).toEqual([[group, [task]]]);
});

test("due times and notes are dated by how far off they are", () => {
  expect(taskDueText(at(12, 15), NOW)).toBe("Thursday, 3pm");
  expect(taskDueText(at(12, 15, 30), NOW)).toBe("Thursday, 3:30pm");
  expect(taskDueText(at(20, 15), NOW)).toBe("Mar 20");
  expect(taskDueText(at(10, 15), NOW)).toBe("today, 3pm");
  // Not "Tuesday", which would be taken for today.
  expect(taskDueText(at(17, 9), NOW)).toBe("Mar 17");
  expect(noteDateLabel(at(3, 12, 1), NOW)).toBe("7 days ago");
  expect(noteDateLabel(at(3, 12), NOW)).toBe("Mar 3");
  expect(noteDateLabel("2025-03-03T12:00:00Z", NOW)).toBe("Mar 3, 2025");
});
