/** The values of the task form, and the fields that it sends to the service. */

import { addDays, differenceInCalendarDays, isAfter } from "date-fns";
import type { Task, TaskBefore, TaskFields, TaskKind } from "../../../domain/api/tasks.ts";
import { HOUR_MS } from "../../../domain/durations.ts";
import type { RepeatPreset } from "../../../domain/recurrence.ts";
import { linkTo } from "../../records/picks.ts";
import type { PickedRecord } from "../../records/record-picker.tsx";
import { isWholeDay } from "../../ui/dates.ts";
import { addClockTime, clockDuration, isAllDayTask, lastDayOf, localDateKey } from "../times.ts";

export interface TaskValues {
  kind: TaskKind;
  title: string;
  notes: string;
  /** The due time or the start, as ISO text. Local midnight means the whole day. */
  due: string | null;
  /** The end as ISO text. For whole days this is the last day. */
  end: string | null;
  location: string;
  priority: boolean;
  colour: string | null;
  repeat: RepeatPreset | "";
  /** `YYYY-MM-DD`. */
  repeatEnd: string | null;
  contact: PickedRecord | null;
  company: PickedRecord | null;
  /** Hours before the start. Only for new meetings. */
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

/**
 * Adjusts the end when the user changes the kind or the start. A new end is one hour after the start, and an existing
 * one keeps the length.
 */
export function withEnd(
  before: TaskValues,
  change: Partial<Pick<TaskValues, "kind" | "due">>,
): Partial<TaskValues> {
  const { kind, due, end } = { ...before, ...change };
  if (!due) return { ...change, end: null };
  const hasTime = !isWholeDay(due);
  if (kind === "task" || (!end && !hasTime)) return change;
  if (!end) return { ...change, end: addClockTime(due, HOUR_MS).toISOString() };
  const start = before.due ?? due;
  if (start === due) return change;
  if (hasTime !== isWholeDay(start)) {
    return { ...change, end: addClockTime(due, clockDuration(start, end)).toISOString() };
  }
  // The start has got a time or lost it. The entry keeps its number of days.
  const last = addDays(due, differenceInCalendarDays(end, start));
  if (hasTime) return { ...change, end: addClockTime(last, HOUR_MS).toISOString() };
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
    // A single date of a series may be later than the end of the series, so only check a new repeat rule.
    ...(hasNewRepeat(values, before) &&
      repeat &&
      due &&
      repeatEnd &&
      repeatEnd < localDateKey(due) && { repeatEnd: "This is before the first date." }),
  };
}

/** Whether the user changed how often the task repeats, or until when. */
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

/** Returns only the fields that the user changed, so that a series keeps its rule, and changes by others are kept. */
export function changedTaskFields(values: TaskValues, before: TaskValues): TaskFields {
  const oldFields = new Map<string, unknown>(Object.entries(fieldsOf(before)));
  const fields = fieldsOf(withRepeat(values, before));
  // If only a new start were sent, the service would move the end with it. So always send the end, too.
  if (fields.due_at !== before.due && fields.end_at) oldFields.delete("end_at");
  return Object.fromEntries(
    Object.entries(fields).filter(([name, value]) => value !== oldFields.get(name)),
  );
}

/**
 * Returns the former values of the changed fields, by which the service notices if somebody else has changed them too.
 */
export function formerFields(
  changes: TaskFields,
  { title, notes, location, due, contact, company }: TaskValues,
): TaskBefore {
  const links = { contact_id: contact?.id ?? null, company_id: company?.id ?? null };
  const oldValues = Object.entries({ title, notes, location, due_at: due, ...links });
  return Object.fromEntries(oldValues.filter(([name]) => name in changes));
}

/** Adds to the stored task what somebody else has changed since. */
export function withNewer(origin: TaskValues, newer: TaskBefore): TaskValues {
  const { due_at: due = origin.due, contact_id, company_id, ...texts } = newer;
  const words = Object.entries(texts).map(([name, text]) => [name, text ?? ""]);
  return {
    ...origin,
    ...Object.fromEntries(words),
    due,
    contact: contact_id === undefined ? origin.contact : linkTo(contact_id),
    company: company_id === undefined ? origin.company : linkTo(company_id),
  };
}

/** A series goes on if one of its dates loses its day. So without a date, the repeat rule stays unchanged. */
const withRepeat = (values: TaskValues, { repeat, repeatEnd }: TaskValues): TaskValues =>
  values.due ? values : { ...values, repeat, repeatEnd };

function fieldsOf(values: TaskValues) {
  const { kind, repeat } = values;
  return {
    kind,
    title: values.title.trim(),
    notes: values.notes.trim() || null,
    due_at: values.due,
    end_at: kind === "task" ? null : storedEnd(values),
    location: (kind === "meeting" && values.location.trim()) || null,
    is_priority: values.priority ? 1 : 0,
    color_id: values.colour,
    contact_id: values.contact?.id ?? null,
    company_id: values.company?.id ?? null,
    recurrence: repeat || null,
    recurrence_end_date: repeat ? values.repeatEnd : null,
  };
}

/** An entry of whole days is stored with the midnight after its last day. */
function storedEnd({ due, end }: TaskValues): string | null {
  if (!due || !end || !isWholeDay(due) || !isWholeDay(end)) return end;
  return end > due ? addDays(end, 1).toISOString() : null;
}
