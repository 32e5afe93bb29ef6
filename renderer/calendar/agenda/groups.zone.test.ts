import { expect, test } from "vitest";
import type { ShownTask } from "../../records/projected-task.ts";
import { agendaGroups, agendaSummary, matchesChip } from "./groups.ts";

const now = new Date("2027-03-14T12:00");
const entry = (title: string, kind: string, start: string, end?: string, is_done = 0) =>
  ({
    ...{ title, kind, is_done },
    due_at: new Date(start).toISOString(),
    end_at: end ? new Date(end).toISOString() : null,
  }) as ShownTask;

const entries = [
  entry("late", "task", "2027-03-13T23:59"),
  entry("over", "meeting", "2027-03-13T09:00", "2027-03-13T10:00"),
  entry("fair", "event", "2027-03-12T09:00", "2027-03-15T17:00"),
  entry("this morning", "meeting", "2027-03-14T09:00", "2027-03-14T10:00"),
  entry("tonight", "task", "2027-03-14T23:30"),
  entry("tomorrow", "event", "2027-03-15T00:00"),
  entry("holidays", "event", "2027-03-12T00:00", "2027-03-16T00:00"),
  entry("done", "task", "2027-03-14T08:00", undefined, 1),
];

test("each entry is shown on its days, even on a day of 23 hours, and appointments are never overdue", () => {
  const groups = agendaGroups(entries, "all", now);
  expect(groups.map(({ key, tasks }) => [key, ...tasks.map(({ title }) => title)])).toEqual([
    ["overdue", "late"],
    ["2027-03-14", "holidays", "fair", "this morning", "tonight"],
    ["2027-03-15", "holidays", "fair", "tomorrow"],
    ["done", "done", "over"],
  ]);
  expect(entries.filter((task) => matchesChip("open", task, now))).toHaveLength(6);
  expect(agendaSummary(entries, now)).toMatchObject({ appointments: 2, tasks: 1 });
});
