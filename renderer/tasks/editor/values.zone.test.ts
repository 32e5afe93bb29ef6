import { expect, test } from "vitest";
import type { Task } from "../../../domain/api/tasks.ts";
import { recurrenceLabel } from "../repeats.ts";
import {
  changedTaskFields,
  NO_TASK,
  newTaskFields,
  problemsOf,
  taskValues,
  withEnd,
} from "./values.ts";

const at = (local: string) => new Date(local).toISOString();
const event = { ...NO_TASK, kind: "event" as const, title: "Fair" };

test("an event takes one hour by default, keeps its length when it moves, and may take a whole day", () => {
  const morning = { ...event, ...withEnd(event, { due: at("2027-03-12T09:00") }) };
  expect(morning.end).toBe(at("2027-03-12T10:00"));
  const long = { ...morning, end: at("2027-03-12T17:30") };
  // The clocks change between the two days.
  expect(withEnd(long, { due: at("2027-03-15T08:00") }).end).toBe(at("2027-03-15T16:30"));
  expect(withEnd(event, { due: at("2027-03-12T00:00") })).not.toHaveProperty("end");
  expect(withEnd(long, { kind: "task" })).toEqual({ kind: "task" });
});

test("the form shows the last of several whole days, and stores the midnight after it", () => {
  const [first, last, after] = ["12", "14", "15"].map((day) => at(`2027-03-${day}T00:00`));
  const fair = { ...event, due: first as string, end: last as string };
  expect(newTaskFields(fair, null)).toMatchObject({ due_at: first, end_at: after });
  expect(newTaskFields({ ...fair, end: fair.due }, null)).toMatchObject({ end_at: null });
  const task = { kind: "event", due_at: first, end_at: after } as Task;
  expect(taskValues(task)).toMatchObject({ due: first, end: last });

  // With a time of day, the event ends one hour after that time on its last day. Without one, it takes the whole last
  // day again.
  const timed = { ...fair, ...withEnd(fair, { due: at("2027-03-13T09:00") }) };
  expect(timed.end).toBe(at("2027-03-15T10:00"));
  expect(withEnd(timed, { due: first as string }).end).toBe(last);
  const hour = { ...event, due: at("2027-03-12T09:00"), end: at("2027-03-12T10:00") };
  expect(withEnd(hour, { due: first as string }).end).toBeNull();
});

test("an end before the start is refused, for the event and for its series", () => {
  const times = { due: at("2027-03-12T09:00"), end: at("2027-03-12T08:00") };
  expect(problemsOf({ ...event, ...times }, event)).toHaveProperty("end");
  expect(problemsOf({ ...NO_TASK, ...times }, NO_TASK)).toEqual({});
  const repeat = { repeat: "weekly" as const, repeatEnd: "2027-03-11" };
  expect(problemsOf({ ...NO_TASK, ...times, ...repeat }, NO_TASK)).toHaveProperty("repeatEnd");
  // A single date of a series may be moved behind its end.
  expect(problemsOf({ ...NO_TASK, ...times, ...repeat }, { ...NO_TASK, ...repeat })).toEqual({});
});

test("only changed fields are sent, so that a series keeps its own rule", () => {
  const due = at("2027-03-12T09:00");
  const before = { ...event, due, repeat: "weekly" as const, colour: "3", notes: "Stand 4" };
  expect(changedTaskFields({ ...before, title: " Trade fair " }, before)).toEqual({
    title: "Trade fair",
  });
  expect(changedTaskFields({ ...before, colour: null, repeat: "" }, before)).toEqual({
    color_id: null,
    recurrence: null,
  });
  // The series goes on even if one of its dates has no day any more.
  const cleared = { ...before, ...withEnd(before, { due: null }) };
  expect(changedTaskFields(cleared, before)).toEqual({ due_at: null });
  expect(newTaskFields(cleared, null)).toMatchObject({ recurrence: null });
  // If only the start changes, the end is sent, too.
  const end = at("2027-03-12T12:00");
  const later = { ...before, end, due: at("2027-03-12T11:00") };
  expect(changedTaskFields(later, { ...before, end })).toEqual({ due_at: later.due, end_at: end });
  const meeting = { ...event, kind: "meeting" as const, location: " Stand 4 " };
  expect(newTaskFields(meeting, "d1")).toMatchObject({
    location: "Stand 4",
    deal_id: "d1",
    reminder_sms_hours: [24, 1],
  });
  expect(newTaskFields({ ...meeting, kind: "task" }, null)).not.toHaveProperty(
    "reminder_sms_hours",
  );
});

test.each([
  ["FREQ=WEEKLY;INTERVAL=2;BYDAY=WE,MO", "weekly", "Every 2 weeks on Mon, Wed"],
  ["FREQ=MONTHLY;BYDAY=-1FR", "monthly", "Every month on the last Friday"],
  ["FREQ=MONTHLY;INTERVAL=3", "monthly", "Every 3 months on day 15"],
  ["FREQ=WEEKLY;BYDAY=MO,TU,WE,TH,FR", "weekdays", "Weekdays"],
  ["FREQ=WEEKLY;BYDAY=MO", "weekly", "Every week on Mon"],
  [null, null, "Does not repeat"],
] as const)("the rule %s reads “%s”", (rule, preset, label) => {
  expect(recurrenceLabel(rule, preset, at("2027-03-15T09:00"))).toBe(label);
});
