/** What the program looks after while nobody looks at it: due tasks, and new texts and e-mails. */

import type { NewMessages } from "../../domain/api/settings.ts";
import type { Task, TasksReply } from "../../domain/api/tasks.ts";
import { MINUTE_MS } from "../../domain/durations.ts";
import { wholeDaysOf } from "../../domain/whole-days.ts";
import type { Shell } from "../../shell/shell.ts";
import { refreshTwilioStatus } from "../account/device-twilio.ts";
import { isNotifyKindOff, refreshNotifyPrefs } from "../account/notify-kinds.ts";
import { inThisSession, loadSessionToken, resolveUserId } from "../account/session.ts";
import { type WorkerOptions, workerApi } from "../account/worker-api.ts";
import { getSetting, notificationsEnabled, setSetting } from "../store/settings.ts";
import { notifyLateMessages } from "./late-messages.ts";
import { noticesOf } from "./new-messages.ts";
import { showDesktopNotification } from "./notices.ts";
import {
  pickRemindersToFire,
  REMINDER_LOOKBACK_MS,
  reminderBody,
  waitingText,
} from "./reminders.ts";

const TWILIO_REFRESH_MS = 60 * MINUTE_MS;
/** The hour from which on a day's own tasks are announced, and what waits: not at its midnight. */
const MORNING = 9;

/** Answers how to stop them. A pass that fails is silent; the next one comes soon. */
export function startBackgroundTimers(shell: Shell): () => void {
  const run = (pass: (shell: Shell) => Promise<unknown>) => () =>
    void inThisSession(() => pass(shell)).catch(() => {});
  const askTwilio = run((shell) => refreshTwilioStatus(shell.credentials));
  askTwilio();
  const intervals = [
    setInterval(askTwilio, TWILIO_REFRESH_MS),
    setInterval(run(notifyDueTasks), MINUTE_MS),
    setInterval(run(notifyOfNewDay), MINUTE_MS),
    setInterval(run(notifyNewMessages), MINUTE_MS),
    setInterval(run(notifyLateMessages), MINUTE_MS),
  ];
  const delays = [
    setTimeout(() => {
      run(notifyDailyTasksSummary)();
      run(notifyDueTasks)();
    }, 4_000),
    setTimeout(run(notifyNewMessages), 5_000),
  ];
  return () => {
    for (const timer of [...intervals, ...delays]) clearTimeout(timer);
  };
}

export async function notifyDueTasks(shell: Shell): Promise<void> {
  if (!(await remindersWanted(shell))) return;
  const key = `notified_tasks:${await resolveUserId()}`;
  const now = Date.now();
  const morning = new Date(now).setHours(MORNING, 0, 0, 0);
  const [timed, today] = await Promise.all([
    fetchOpenDueTasks({
      from: new Date(now - REMINDER_LOOKBACK_MS).toISOString(),
      to: new Date(now + reminderAdvance() * MINUTE_MS).toISOString(),
      limit: 50,
    }),
    now >= morning ? fetchOpenDueTasks({ due: "today", limit: 50 }) : [],
  ]);
  // Remembered as announced until the day is over.
  const due_at = new Date(new Date(now).setHours(24, 0, 0, 0)).toISOString();
  const tasks = [
    ...timed.filter((task) => !task.isWholeDay),
    // Whoever writes one down for the same day knows of it.
    ...today
      .filter((task) => task.isWholeDay && !(Date.parse(task.created_at) >= morning))
      .map((task) => ({ ...task, due_at })),
  ];
  const announced = announcedKeys(key);
  const { fire, kept } = pickRemindersToFire(tasks, announced, now);
  for (const task of fire) {
    const body = task.isWholeDay ? "Due today" : reminderBody(Date.parse(task.due_at), now);
    showDesktopNotification(shell, { title: task.title, body, route: "#/tasks" });
  }
  if (fire.length > 0 || kept.length < announced.length) setSetting(key, JSON.stringify(kept));
}

/** The day on which was told last what waits. */
let summedUpOn = "";

/** A computer that only sleeps at night starts nothing in the morning. */
export async function notifyOfNewDay(shell: Shell): Promise<void> {
  const now = new Date();
  if (now.getHours() < MORNING || now.toDateString() === summedUpOn) return;
  await notifyDailyTasksSummary(shell);
}

/** What has waited while the program was closed or the computer asleep. */
export async function notifyDailyTasksSummary(shell: Shell): Promise<void> {
  if (!(await remindersWanted(shell))) return;
  const [overdue, today] = await Promise.all([
    fetchOpenDueTasks({ due: "overdue", limit: 1000 }),
    fetchOpenDueTasks({ due: "today", limit: 1000 }),
  ]);
  summedUpOn = new Date().toDateString();
  const stillToCome = today.filter(
    (task) => task.isWholeDay || Date.parse(task.due_at) >= Date.now(),
  );
  const body = waitingText(overdue.length, stillToCome.length);
  if (!body) return;
  showDesktopNotification(shell, { title: "Halvery — tasks waiting", body, route: "#/tasks" });
}

const ANNOUNCED = ["texts", "emails", "calls", "bookings", "ilvy"];

/** How far this computer has been told of messages, and by whose session. */
let told: { token: string | null; cursor: NewMessages["cursor"] | null } | undefined;

export async function notifyNewMessages(shell: Shell): Promise<void> {
  const token = loadSessionToken();
  if (told?.token !== token) told = { token, cursor: null };
  if (!token) return;
  const mine = told;
  if (!notificationsEnabled() || ANNOUNCED.every(isNotifyKindOff)) {
    mine.cursor = null;
    void refreshNotifyPrefs();
    return;
  }
  await refreshNotifyPrefs();
  const { cursor } = mine;
  const query = cursor ? { sms: cursor.sms, email: cursor.email, calls: cursor.calls } : {};
  const reply = await workerApi<NewMessages>("/notifications/since", { query });
  // Somebody else may have signed in meanwhile.
  if (told !== mine) return;
  mine.cursor = reply.cursor;
  // The first answer only tells where to start.
  if (!cursor || shell.window.isFocused()) return;
  for (const notice of noticesOf(reply, isNotifyKindOff)) showDesktopNotification(shell, notice);
}

async function remindersWanted(shell: Shell): Promise<boolean> {
  if (!shell.notifications.supported || !notificationsEnabled()) return false;
  await refreshNotifyPrefs();
  return !isNotifyKindOff("reminders");
}

/** In minutes. */
function reminderAdvance(): number {
  const minutes = Number.parseInt(getSetting("notifications_advance_min") ?? "", 10);
  return Number.isNaN(minutes) ? 5 : Math.max(0, minutes);
}

type DueTask = Task & { due_at: string; isWholeDay: boolean };

async function fetchOpenDueTasks(query: WorkerOptions["query"]): Promise<DueTask[]> {
  const asked = { query: { ...query, status: "open" } };
  const reply = await workerApi<TasksReply>("/tasks", asked);
  return reply.tasks
    .map((task) => ({ ...task, isWholeDay: wholeDaysOf(task, reply.timezone) !== null }))
    .filter((task): task is DueTask => Boolean(task.due_at) && !task.is_done);
}

function announcedKeys(key: string): string[] {
  try {
    const keys: unknown = JSON.parse(getSetting(key) ?? "[]");
    return Array.isArray(keys) ? keys.filter((entry) => typeof entry === "string") : [];
  } catch {
    return [];
  }
}
