/**
 * The fields of a task, each in one line. Besides it, a new one takes a step in the service's `schema.ts` and its place
 * in the form. What has a meaning of its own in requests (done, priority, kind) stands in `rows/tasks.ts`.
 */
import { REPEAT_PRESETS } from "../recurrence.ts";
import type { Field, Value } from "./table.ts";

interface TaskField extends Field {
  /** Its column, where that isn't called like the field. */
  column?: string;
  /**
   * "series": the dates of a series have it in common, so `task_series` has the column, too. "date": each has its own.
   * "repeat": the series itself keeps it.
   */
  of: "series" | "date" | "repeat";
}

/** The calendar's colours. */
const COLORS: readonly string[] = Array.from({ length: 11 }, (_, i) => String(i + 1));

export const TASK_FIELDS = {
  title: { type: "name", longest: 1_000, of: "series" },
  notes: { type: "text", longest: 200_000, column: "description", of: "series" },
  /** When a task is due or an event starts; midnight stands for the whole day (`whole-days.ts`). */
  due_at: { type: "time", of: "date" },
  end_at: { type: "time", of: "date" },
  location: { type: "line", of: "series" },
  completed_at: { type: "time", of: "date" },
  color_id: { type: COLORS, of: "series" },
  contact_id: { type: "link", of: "series" },
  company_id: { type: "link", of: "series" },
  deal_id: { type: "link", of: "series" },
  recurrence: { type: REPEAT_PRESETS, of: "repeat" },
  /** The id of the first date of its series, which has its own. */
  recurrence_root: { type: "link", of: "repeat" },
  /** The last day of the series. */
  recurrence_end_date: { type: "day", of: "repeat" },
  /** JSON list of the days left out, on the first date of a series. */
  recurrence_exceptions: { type: "text", longest: 1_000_000, of: "repeat" },
  notified_at: { type: "time", of: "date" },
} as const satisfies Record<string, TaskField>;

type Table = typeof TASK_FIELDS;

type ColumnOf<Name extends keyof Table> = Table[Name] extends {
  column: infer Column extends string;
}
  ? Column
  : Name;

/** The fields of a kind, by their columns. */
export type TaskColumnsOf<Kind extends TaskField["of"]> = {
  -readonly [Name in keyof Table as Table[Name]["of"] extends Kind ? ColumnOf<Name> : never]: Value<
    Table[Name]["type"]
  >;
};

export const taskColumns = (Object.entries(TASK_FIELDS) as [string, TaskField][]).map(
  ([field, { column = field, of }]) => ({ field, column, of }),
);
