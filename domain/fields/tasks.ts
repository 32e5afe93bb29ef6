/**
 * The fields of a task. A new field also needs a migration in the service's `schema.ts`, and an input in the form.
 * Fields that work differently in requests (done, priority, kind) are in `rows/tasks.ts`.
 */
import { REPEAT_PRESETS } from "../recurrence.ts";
import type { Field, Value } from "./table.ts";

interface TaskField extends Field {
  /** The name of the column, if it differs from the field. */
  column?: string;
  /**
   * "series": all dates of a series share the value, so the table `task_series` has the column too. "date": each date
   * has its own value. "repeat": only the series has it.
   */
  of: "series" | "date" | "repeat";
}

/** The ids of the calendar's colours. */
const COLORS: readonly string[] = Array.from({ length: 11 }, (_, i) => String(i + 1));

export const TASK_FIELDS = {
  title: { type: "name", maxLength: 1_000, of: "series" },
  notes: { type: "text", maxLength: 200_000, column: "description", of: "series" },
  /** When a task is due or an event starts. Midnight means the whole day (`whole-days.ts`). */
  due_at: { type: "time", of: "date" },
  end_at: { type: "time", of: "date" },
  location: { type: "line", of: "series" },
  completed_at: { type: "time", of: "date" },
  color_id: { type: COLORS, of: "series" },
  contact_id: { type: "link", of: "series" },
  company_id: { type: "link", of: "series" },
  deal_id: { type: "link", of: "series" },
  recurrence: { type: REPEAT_PRESETS, of: "repeat" },
  /** The id of the first task of the series. That task has its own id here. */
  recurrence_root: { type: "link", of: "repeat" },
  recurrence_end_date: { type: "day", of: "repeat" },
  /** JSON list of the dates that were removed. Only the first task of a series has it. */
  recurrence_exceptions: { type: "text", maxLength: 1_000_000, of: "repeat" },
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
