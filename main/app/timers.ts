/** Checks regularly for due tasks and new messages, and shows notifications about them. */

import type { NewMessages } from "../../domain/api/settings.ts";
import type { Task, TasksReply } from "../../domain/api/tasks.ts";
import { MINUTE_MS } from "../../domain/durations.ts";
import { wholeDaysOf } from "../../domain/whole-days.ts";
import type { Shell } from "../../shell/shell.ts";
import { refreshTwilioStatus } from "../account/device-twilio.ts";
import { isNotifyKindOff, refreshNotifyPrefs } from "../account/notify-kinds.ts";
import { loadSessionToken, resolveUserId, runInCurrentSession } from "../account/session.ts";
import { type WorkerOptions, workerApi } from "../account/worker-api.ts";
import { getSetting, notificationsEnabled, setSetting } from "../store/settings.ts";
import { notifyLateMessages } from "./late-messages.ts";
import { noticesFor, withoutMessages } from "./new-messages.ts";
import { showDesktopNotification } from "./notices.ts";
import {
  pickRemindersToFire,
  REMINDER_LOOKBACK_MS,
  reminderBody,
  waitingText,
} from "./reminders.ts";

const TWILIO_REFRESH_MS = 60 * MINUTE_MS;
/** From this hour on, tasks without a time of day are announced. */
const MORNING_HOUR = 9;

/** Returns a function that stops the timers. */
export function startBackgroundTimers(shell: Shell): () => void {
  const run = (check: (shell: Shell) => Promise<unknown>) => () =>
    void runInCurrentSession(() => check(shell)).catch(() => {});
  const askTwilio = run((shell) => refreshTwilioStatus(shell.credentials));
  askTwilio();
  const intervals = [
    setInterval(askTwilio, TWILIO_REFRESH_MS),
    setInterval(run(notifyDueTasks), MINUTE_MS),
    setInterval(run(notifyOnNewDay), MINUTE_MS),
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
  if (!(await areRemindersOn(shell))) return;
  const key = `notified_tasks:${await resolveUserId()}`;
  const now = Date.now();
  const morning = new Date(now).setHours(MORNING_HOUR, 0, 0, 0);
  const [timed, today] = await Promise.all([
    fetchOpenDueTasks({
      from: new Date(now - REMINDER_LOOKBACK_MS).toISOString(),
      to: new Date(now + advanceMinutes() * MINUTE_MS).toISOString(),
      limit: 50,
    }),
    now >= morning ? fetchOpenDueTasks({ due: "today", limit: 50 }) : [],
  ]);
  // With this due time, tasks stay marked as announced until the end of the day.
  const due_at = new Date(new Date(now).setHours(24, 0, 0, 0)).toISOString();
  const tasks = [
    ...timed.filter((task) => !task.isWholeDay),
    // The user still remembers tasks that were created today.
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

let lastSummaryDay = "";

/**
 * Shows the summary of a new day, because a computer that only sleeps at night doesn't start the program in the
 * morning.
 */
export async function notifyOnNewDay(shell: Shell): Promise<void> {
  const now = new Date();
  if (now.getHours() < MORNING_HOUR || now.toDateString() === lastSummaryDay) return;
  await notifyDailyTasksSummary(shell);
}

export async function notifyDailyTasksSummary(shell: Shell): Promise<void> {
  if (!(await areRemindersOn(shell))) return;
  const [overdue, today] = await Promise.all([
    fetchOpenDueTasks({ due: "overdue", limit: 1000 }),
    fetchOpenDueTasks({ due: "today", limit: 1000 }),
  ]);
  lastSummaryDay = new Date().toDateString();
  const stillToCome = today.filter(
    (task) => task.isWholeDay || Date.parse(task.due_at) >= Date.now(),
  );
  const body = waitingText(overdue.length, stillToCome.length);
  if (!body) return;
  showDesktopNotification(shell, { title: "Halvery — tasks waiting", body, route: "#/tasks" });
}

const MESSAGE_KINDS = ["texts", "emails", "calls", "bookings", "ilvy"];

let lastCheck: { token: string | null; cursor: NewMessages["cursor"] | null } | undefined;

export async function notifyNewMessages(shell: Shell): Promise<void> {
  const token = loadSessionToken();
  if (lastCheck?.token !== token) lastCheck = { token, cursor: null };
  if (!token) return;
  const ownCheck = lastCheck;
  // The time is stored, so that the next start announces calls from while the program was closed.
  const key = `calls_announced_until:${await resolveUserId()}`;
  if (!notificationsEnabled() || MESSAGE_KINDS.every(isNotifyKindOff)) {
    ownCheck.cursor = null;
    setSetting(key, null);
    void refreshNotifyPrefs();
    return;
  }
  await refreshNotifyPrefs();
  const { cursor } = ownCheck;
  const query = {
    sms: cursor?.sms,
    email: cursor?.email,
    calls: cursor ? cursor.calls : (getSetting(key) ?? undefined),
  };
  const reply = await workerApi<NewMessages>("/notifications/since", { query });
  // Another user may have signed in meanwhile.
  if (lastCheck !== ownCheck) return;
  ownCheck.cursor = reply.cursor;
  setSetting(key, reply.cursor.calls ?? null);
  const news = cursor && !shell.window.isFocused() ? reply : withoutMessages(reply);
  for (const notice of noticesFor(news, isNotifyKindOff)) showDesktopNotification(shell, notice);
}

async function areRemindersOn(shell: Shell): Promise<boolean> {
  if (!shell.notifications.supported || !notificationsEnabled()) return false;
  await refreshNotifyPrefs();
  return !isNotifyKindOff("reminders");
}

/** In minutes before the due time. */
function advanceMinutes(): number {
  const minutes = Number.parseInt(getSetting("notifications_advance_min") ?? "", 10);
  return Number.isNaN(minutes) ? 5 : Math.max(0, minutes);
}

type DueTask = Task & { due_at: string; isWholeDay: boolean };

async function fetchOpenDueTasks(query: WorkerOptions["query"]): Promise<DueTask[]> {
  const reply = await workerApi<TasksReply>("/tasks", { query: { ...query, status: "open" } });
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
