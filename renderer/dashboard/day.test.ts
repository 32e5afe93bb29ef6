import { expect, test } from "vitest";
import type { Task } from "../../domain/api/tasks.ts";
import { appointmentTitle } from "../records/projected-task.ts";
import { appointmentDetails, dayInWords, dayOf, dueAgoText, timeOf } from "./day.ts";

const local = (day: number, hour = 0, minute = 0) => new Date(2026, 4, day, hour, minute);
const now = local(14, 11);
const task = (title: string, due: Date | null, kind = "task", more: Partial<Task> = {}) =>
  ({ title, kind, due_at: due?.toISOString() ?? null, ...more }) as Task;

test("a day has its appointments and tasks in order, apart from what is late or undated", () => {
  const { overdue, appointments, dueTasks, next } = dayOf(
    [
      task("evening", local(14, 18)),
      task("whole day", local(14)),
      task("late", local(13, 23, 59)),
      task("tomorrow", local(15)),
      task("someday", null),
      task("noon", local(14, 12), "meeting"),
      task("breakfast", local(14, 8), "event"),
      task("very late", local(1)),
    ],
    now,
  );
  const titles = (tasks: Task[]) => tasks.map(({ title }) => title);
  expect(titles(overdue)).toEqual(["very late", "late"]);
  expect(titles(appointments)).toEqual(["breakfast", "noon"]);
  expect(titles(dueTasks)).toEqual(["whole day", "evening"]);
  expect(next?.title).toBe("noon");
  const breakfast = task("breakfast", local(14, 8), "event");
  expect(dayOf([breakfast], now).next).toBeUndefined();
  const fair = task("fair", local(14, 8), "event", { end_at: local(14, 20).toISOString() });
  expect(dayOf([breakfast, fair], now).next).toBe(fair);
});

const [meeting, chore, late] = [
  task("a", local(14, 9), "meeting"),
  task("b", local(14, 9)),
  task("c", local(13, 9)),
];
test.each([
  [[], false, "nothing booked or due today"],
  [[], true, "today's list may be incomplete"],
  [[late], false, "nothing booked or due today, 1 overdue"],
  [[meeting, chore, late], true, "1 appointment, 1 task due, 1 overdue"],
  [[chore, chore], false, "2 tasks due"],
])("the day in words %#", (tasks, incomplete, words) => {
  expect(dayInWords(dayOf(tasks, now), incomplete)).toBe(words);
});

test.each([
  [local(14, 18), "Due today"],
  [local(13, 23, 59), "Due yesterday"],
  [local(8), "Due 6 days ago"],
  [local(7, 23), "Due May 7"],
])("due at %s reads %s", (due, words) => {
  expect(dueAgoText(due.toISOString(), now)).toBe(words);
});

test("an appointment says what, when and how long, without the name that its booking added", () => {
  const booked = task("Site visit — with Callum Reid", local(14, 10), "meeting", {
    end_at: local(14, 11).toISOString(),
    location: "40 Harbour Row",
    contact_name: "Callum Reid",
  });
  expect(appointmentTitle(booked)).toBe("Site visit");
  const forChild = { ...booked, title: "Site visit — with Ada Reid" };
  expect(appointmentTitle(forChild)).toBe("Site visit — with Ada Reid");
  expect(timeOf(booked)).toBe("10:00 AM");
  expect(appointmentDetails(booked)).toBe("60 min · 40 Harbour Row");
  const wholeDay = task("Fair", local(14), "event");
  expect(timeOf(wholeDay)).toBe("");
  expect(appointmentDetails(wholeDay)).toBe("Event");
});
