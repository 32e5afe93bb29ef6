import { expect, test } from "vitest";
import type { Task } from "../../domain/api/tasks.ts";
import { appointmentTitle } from "../records/projected-task.ts";
import { appointmentDetails, dayOf, daySummary, dueAgoText, timeText } from "./day.ts";

const local = (day: number, hour = 0, minute = 0) => new Date(2026, 4, day, hour, minute);
const now = local(14, 11);
const task = (title: string, due: Date | null, kind = "task", more: Partial<Task> = {}) =>
  ({ title, kind, due_at: due?.toISOString() ?? null, ...more }) as Task;

test("sorts today's appointments and tasks, and keeps overdue tasks apart", () => {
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
])("summary of the day %#", (tasks, incomplete, summary) => {
  expect(daySummary(dayOf(tasks, now), incomplete)).toBe(summary);
});

test.each([
  [local(14, 18), "Due today"],
  [local(13, 23, 59), "Due yesterday"],
  [local(8), "Due 6 days ago"],
  [local(7, 23), "Due May 7"],
])("a task due at %s shows %s", (due, text) => {
  expect(dueAgoText(due.toISOString(), now)).toBe(text);
});

test("an appointment shows title, time and length, without the contact's name that its booking added", () => {
  const booked = task("Site visit — with Callum Reid", local(14, 10), "meeting", {
    end_at: local(14, 11).toISOString(),
    location: "40 Harbour Row",
    contact_name: "Callum Reid",
  });
  expect(appointmentTitle(booked)).toBe("Site visit");
  const forChild = { ...booked, title: "Site visit — with Ada Reid" };
  expect(appointmentTitle(forChild)).toBe("Site visit — with Ada Reid");
  expect(timeText(booked)).toBe("10:00 AM");
  expect(appointmentDetails(booked)).toBe("60 min · 40 Harbour Row");
  const wholeDay = task("Fair", local(14), "event");
  expect(timeText(wholeDay)).toBe("");
  expect(appointmentDetails(wholeDay)).toBe("Event");
});
