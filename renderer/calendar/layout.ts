/** Where the appointments of a day stand in its column: what overlaps stands side by side. */
import { HOUR_MS } from "../../domain/durations.ts";
import type { ShownTask } from "../records/projected-task.ts";
import { wallLength } from "../tasks/index.ts";

/** Shown for what has no end. */
const USUAL_LENGTH = 0.75;
const SHORTEST = 0.5;

export interface LaidOutChip {
  task: ShownTask;
  /** In pixels. */
  top: number;
  height: number;
  /** Of the column's width. */
  leftPct: number;
  widthPct: number;
}

/** All of a day share one width, so that the eye finds its columns again. */
export function layoutTimedEvents(tasks: readonly ShownTask[], hourHeight: number): LaidOutChip[] {
  const timed = tasks.flatMap((task) =>
    task.due_at ? [{ task, start: Date.parse(task.due_at) }] : [],
  );
  timed.sort((a, b) => a.start - b.start);
  /** When the last chip of each column ends. */
  const ends: number[] = [];
  const placed = timed.map(({ task, start }) => {
    const end = task.end_at ? Date.parse(task.end_at) : start + USUAL_LENGTH * HOUR_MS;
    const free = ends.findIndex((last) => last <= start);
    const column = free < 0 ? ends.length : free;
    ends[column] = end;
    return { task, start, end, column };
  });
  return placed.map(({ task, start, end, column }) => {
    const date = new Date(start);
    const hours = Math.max(SHORTEST, wallLength(date, new Date(end)) / HOUR_MS);
    return {
      task,
      top: (date.getHours() + date.getMinutes() / 60) * hourHeight,
      height: hours * hourHeight - 2,
      leftPct: (column * 100) / ends.length,
      widthPct: 100 / ends.length,
    };
  });
}
