/** What the form for a task, event or meeting holds, and what it sends. */

import { addDays, differenceInCalendarDays, isAfter } from "date-fns";
import type { Task, TaskBefore, TaskFields, TaskKind } from "../../../domain/api/tasks.ts";
import { HOUR_MS } from "../../../domain/durations.ts";
import type { RepeatPreset } from "../../../domain/recurrence.ts";
import type { PickedRecord } from "../../records/record-picker.tsx";
import { isWholeDay } from "../../ui/dates.ts";
import { afterWallTime, isAllDayTask, lastDayOf, localDateKey, wallLength } from "../times.ts";

export interface TaskValues {
  kind: TaskKind;
  title: string;
  notes: string;
  /** When it is due or starts, as ISO text; local midnight stands for the day alone. */
  due: string | null;
  /** Of whole days, the last one. */
  end: string | null;
  location: string;
  priority: boolean;
  colour: string | null;
  repeat: RepeatPreset | "";
  /** `YYYY-MM-DD`. */
  repeatEnd: string | null;
  contact: PickedRecord | null;
  company: PickedRecord | null;
  /** Hours before a new meeting. */
  reminders: number[];
}

export const NO_TASK: TaskValues = {
  kind: "task",
  title: "",
  notes: "",
  due: null,
  end: null,
  location: "",
  priority: false,
  colour: null,
  repeat: "",
  repeatEnd: null,
  contact: null,
  company: null,
  reminders: [24, 1],
};

export function taskValues(task: Task): Omit<TaskValues, "contact" | "company" | "reminders"> {
  return {
    kind: task.kind,
    title: task.title,
    notes: task.notes ?? "",
    due: task.due_at,
    end: lastDayOf(task)?.toISOString() ?? (isAllDayTask(task) ? null : task.end_at),
    location: task.location ?? "",
    priority: task.is_priority === 1,
    colour: task.color_id,
    repeat: task.recurrence ?? "",
    repeatEnd: task.recurrence_end_date,
  };
}

/** What follows when the user gives another kind or start: an hour to begin with, later the length it had. */
export function withEnd(
  before: TaskValues,
  change: Partial<Pick<TaskValues, "kind" | "due">>,
): Partial<TaskValues> {
  const { kind, due, end } = { ...before, ...change };
  if (!due) return { ...change, end: null };
  // A start without a time of day stands for the whole day.
  const hasTime = !isWholeDay(due);
  if (kind === "task" || (!end && !hasTime)) return change;
  if (!end) return { ...change, end: afterWallTime(due, HOUR_MS).toISOString() };
  const start = before.due ?? due;
  if (start === due) return change;
  if (hasTime !== isWholeDay(start)) {
    return { ...change, end: afterWallTime(due, wallLength(start, end)).toISOString() };
  }
  // It takes on a time of day, or loses it: the days stay.
  const last = addDays(due, differenceInCalendarDays(end, start));
  if (hasTime) return { ...change, end: afterWallTime(last, HOUR_MS).toISOString() };
  return { ...change, end: last > new Date(due) ? last.toISOString() : null };
}

export interface Problems {
  end?: string;
  repeatEnd?: string;
}

export function problemsOf(values: TaskValues, before: TaskValues): Problems {
  const { kind, due, end, repeat, repeatEnd } = values;
  return {
    ...(kind !== "task" && due && end && isAfter(due, end) && { end: "This is before the start." }),
    // A single date of a series may be moved beyond the series' end.
    ...(hasNewRepeat(values, before) &&
      repeat &&
      due &&
      repeatEnd &&
      repeatEnd < localDateKey(due) && { repeatEnd: "This is before the first date." }),
  };
}

/** Whether it comes again in another way than before, or until another day. */
export const hasNewRepeat = (values: TaskValues, before: TaskValues): boolean =>
  values.due !== null && (values.repeat !== before.repeat || values.repeatEnd !== before.repeatEnd);

export function newTaskFields(values: TaskValues, dealId: string | null) {
  const { color_id, ...fields } = fieldsOf(withRepeat(values, NO_TASK));
  return {
    ...fields,
    deal_id: dealId,
    ...(color_id && { color_id }),
    ...(values.kind === "meeting" && { reminder_sms_hours: values.reminders }),
  };
}

/** Only what the user changed, so that a series keeps its rule, and what others changed stays. */
export function changedTaskFields(values: TaskValues, before: TaskValues): TaskFields {
  const former = new Map<string, unknown>(Object.entries(fieldsOf(before)));
  const fields = fieldsOf(withRepeat(values, before));
  // Where only a new start is told, the end moves along with it.
  if (fields.due_at !== before.due && fields.end_at) former.delete("end_at");
  return Object.fromEntries(
    Object.entries(fields).filter(([name, value]) => value !== former.get(name)),
  );
}

/** What stood where the user changed words, the start or a link. */
export function startedFrom(
  changes: TaskFields,
  { title, notes, location, due, contact, company }: TaskValues,
): TaskBefore {
  const links = { contact_id: contact?.id ?? null, company_id: company?.id ?? null };
  const started = Object.entries({ title, notes, location, due_at: due, ...links });
  return Object.fromEntries(started.filter(([name]) => name in changes));
}

/** Without a date nothing can be said about the repeat: a series goes on though one of its dates has lost its day. */
const withRepeat = (values: TaskValues, { repeat, repeatEnd }: TaskValues): TaskValues =>
  values.due ? values : { ...values, repeat, repeatEnd };

function fieldsOf(values: TaskValues) {
  const { kind, repeat } = values;
  return {
    kind,
    title: values.title.trim(),
    notes: values.notes.trim() || null,
    due_at: values.due,
    end_at: kind === "task" ? null : endOf(values),
    location: (kind === "meeting" && values.location.trim()) || null,
    is_priority: values.priority ? 1 : 0,
    color_id: values.colour,
    contact_id: values.contact?.id ?? null,
    company_id: values.company?.id ?? null,
    recurrence: repeat || null,
    recurrence_end_date: repeat ? values.repeatEnd : null,
  };
}

/** Whole days are over with the midnight after the last one. */
function endOf({ due, end }: TaskValues): string | null {
  if (!due || !end || !isWholeDay(due) || !isWholeDay(end)) return end;
  return end > due ? addDays(end, 1).toISOString() : null;
}
