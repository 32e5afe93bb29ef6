/** Positions the timed entries of a day. Entries that overlap are shown side by side. */
import { HOUR_MS } from "../../domain/durations.ts";
import type { ShownTask } from "../records/projected-task.ts";
import { clockDuration } from "../tasks/index.ts";

/** The height of an entry without an end, in hours. */
const DEFAULT_HOURS = 0.75;
const MIN_HOURS = 0.5;
/** Entries that go on for longer after midnight end there, because the next days show them, too. */
const MAX_HOURS_BELOW = 3;

export interface LaidOutChip {
  task: ShownTask;
  /** In pixels, as is `height`. */
  top: number;
  height: number;
  /** The entry goes on after the day's end. */
  isCut: boolean;
  /** In percent of the day's column, as is `widthPct`. */
  leftPct: number;
  widthPct: number;
}

/** All entries of a day get the same width, so that their columns line up. */
export function layoutTimedEvents(tasks: readonly ShownTask[], hourHeight: number): LaidOutChip[] {
  const timed = tasks.flatMap((task) =>
    task.due_at ? [{ task, start: Date.parse(task.due_at) }] : [],
  );
  timed.sort((a, b) => a.start - b.start);
  /** The end of the last entry in each column. */
  const ends: number[] = [];
  const inColumns = timed.map(({ task, start }) => {
    const end = task.end_at ? Date.parse(task.end_at) : start + DEFAULT_HOURS * HOUR_MS;
    const free = ends.findIndex((last) => last <= start);
    const column = free < 0 ? ends.length : free;
    ends[column] = end;
    return { task, start, end, column };
  });
  return inColumns.map(({ task, start, end, column }) => {
    const date = new Date(start);
    const firstHour = date.getHours() + date.getMinutes() / 60;
    const hours = Math.max(MIN_HOURS, clockDuration(date, new Date(end)) / HOUR_MS);
    const isCut = firstHour + hours > 24 + MAX_HOURS_BELOW;
    const shownHours = isCut ? Math.max(MIN_HOURS, 24 - firstHour) : hours;
    return {
      task,
      top: firstHour * hourHeight,
      height: shownHours * hourHeight - 2,
      isCut,
      leftPct: (column * 100) / ends.length,
      widthPct: 100 / ends.length,
    };
  });
}
