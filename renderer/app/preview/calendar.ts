import type { TaskListOptions } from "../../../bridge/contract/tasks.ts";
import type {
  CalendarConnectionReply,
  GoogleCalendarEvent,
  ZoomStatus,
} from "../../../domain/api/calendar.ts";
import type { ProjectedOccurrence, Task } from "../../../domain/api/tasks.ts";
import { blankRecord } from "../../../domain/fields/table.ts";
import { TASK_FIELDS } from "../../../domain/fields/tasks.ts";
import { fromNow } from "./records.ts";

/** `day` counts from today. `hour` may be 9.5 for half past nine; without it, the day has no time. */
function dayTime(day: number, hour = 0): string {
  const date = new Date();
  date.setDate(date.getDate() + day);
  date.setHours(Math.floor(hour), (hour % 1) * 60, 0, 0);
  return date.toISOString();
}

type Entry = [day: number, title: string, hour?: number, end?: number, more?: Partial<Task>];

const booked = (contact: number, contact_name: string, location: string): Partial<Task> => ({
  kind: "meeting",
  contact_id: `c${contact}`,
  contact_name,
  location,
  rsvp_status: "yes",
});

const ENTRIES: Entry[] = [
  [-3, "Glue up the stair strings", 8.5, 12, { kind: "event", is_done: 1 }],
  [-3, "Send the stair invoice", 16, undefined, { is_done: 1 }],
  [-2, "Order ash boards for the bakery counter"],
  [-2, "Spray the kitchen fronts", 9, 11.5, { kind: "event", is_done: 1 }],
  [
    -1,
    "Desk mock-up",
    14,
    15,
    { ...booked(7, "Nadia Petrova", "Cedar Lane Vet Clinic"), is_done: 1 },
  ],
  [0, "Site visit", 10, 11, booked(3, "Callum Reid", "40 Harbour Row")],
  [
    0,
    "Send the deposit invoice",
    11,
    undefined,
    { is_priority: 1, deal_title: "Treatment room doors" },
  ],
  [
    0,
    "Quote review",
    13.5,
    14,
    { ...booked(5, "Isabelle Tessier", "118 Ottawa St N"), rsvp_status: "maybe" },
  ],
  [0, "Staircase check", 16, 16.75, booked(6, "Liam O’Shea", "22 Quarry St")],
  [0, "Book the van for Saturday", 17],
  [1, "Timber delivery", undefined, undefined, { kind: "event", color_id: "5" }],
  [1, "Veneer the wall panels", 9.5, 12, { kind: "event" }],
  [1, "Counter templates", 13, 14, booked(0, "Amara Osei", "Fern & Fable Café")],
  [2, "Fit the ladder rail", 9, 12, { kind: "event", color_id: "3" }],
  [2, "Kitchen visit", 10, 11, booked(4, "Farah Haddad", "9 Locke St")],
  [2, "Pick up brass fittings", 10.5],
  [2, "Load the kiln overnight", 22.5, 25, { kind: "event" }],
  [5, "Fit the bakery counter", 8, 16, { kind: "event" }],
  [9, "File the sales tax return", undefined, undefined, { is_priority: 1 }],
];

export const tasks: Task[] = ENTRIES.map(([day, title, hour, end, more], n) => ({
  ...blankRecord(TASK_FIELDS),
  id: `tk${n}`,
  kind: "task",
  title,
  due_at: dayTime(day, hour),
  end_at: end === undefined ? null : dayTime(day, end),
  is_done: 0,
  is_priority: 0,
  contact_name: null,
  deal_title: null,
  created_at: fromNow(0),
  completed_at: more?.is_done ? dayTime(day, hour) : null,
  ...more,
}));

export function listTasks(options: TaskListOptions = {}): Task[] {
  const { openDueBefore: end, open, from, to, contactId } = options;
  return tasks.filter(
    ({ is_done, due_at, contact_id }) =>
      (!contactId || contact_id === contactId) &&
      (!end || (!is_done && due_at && due_at < end)) &&
      (!open || !is_done) &&
      (!from || !to || (due_at && due_at >= from && due_at <= to)),
  );
}

export const countTasks = () => ({
  all: tasks.length,
  open: tasks.filter((task) => !task.is_done).length,
  priority: tasks.filter((task) => task.is_priority && !task.is_done).length,
});

export const countOverdue = () =>
  tasks.filter(({ is_done, due_at }) => !is_done && due_at && due_at < dayTime(0, 0)).length;

/** Returns the dates of the repeating task: every second morning. */
export function projectOccurrences({ from, to }: { from: string; to: string }) {
  const dates = Array.from({ length: 30 }, (_, n) => dayTime(2 * n - 4, 7.5));
  return dates
    .filter((due) => due >= from && due <= to)
    .map(
      (due_at): ProjectedOccurrence => ({
        ...blankRecord(TASK_FIELDS),
        id: `kiln_${due_at}`,
        kind: "task",
        title: "Check the drying kiln",
        due_at,
        recurrence: "daily",
        recurrence_root: "kiln",
        root_id: "kiln",
        is_virtual: true,
        is_done: 0,
        is_priority: 0,
        contact_name: null,
        deal_title: null,
        created_at: fromNow(0),
      }),
    );
}

export const googleEvents: GoogleCalendarEvent[] = [
  ["Ottawa Street market", 2],
  ["Theo away", 1],
].map(([summary, day]) => ({
  id: `${summary}`,
  summary: `${summary}`,
  start: dayTime(Number(day)),
  html_link: null,
  is_halvery: false,
}));

export const notConnected: CalendarConnectionReply = {
  configured: true,
  connected: false,
  email: null,
  last_sync_at: null,
  last_sync_error: null,
  needs_reconnect: false,
  teams_available: false,
};
export const googleStatus: CalendarConnectionReply = {
  ...notConnected,
  connected: true,
  email: "sam@northfield.example.com",
  last_sync_at: fromNow(-60_000),
};
export const noZoom: ZoomStatus = {
  connected: false,
  account_id: null,
  client_id: null,
  zoom_user: null,
  zoom_user_name: null,
  last_error: null,
};

export const openTimes = (day: string): string[] =>
  ["09:00", "09:30", "11:00", "11:30", "14:00", "15:30"].map((time) =>
    new Date(`${day}T${time}`).toISOString(),
  );
