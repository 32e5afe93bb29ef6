import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import type { Shell } from "../../shell/shell.ts";
import { fakeService, type Received, signInAs } from "../account/testing.ts";
import { initDb } from "../store/db.ts";
import { setSetting } from "../store/settings.ts";
import { notifyIncomingCall } from "./notices.ts";
import {
  notifyDailyTasksSummary,
  notifyDueTasks,
  notifyNewMessages,
  notifyOnNewDay,
} from "./timers.ts";
import { onCloseWindow } from "./tray.ts";

const folder = mkdtempSync(join(tmpdir(), "halvery-timers-"));
afterAll(() => rmSync(folder, { recursive: true }));

let shown: { title: string; body: string; onClick?: () => void }[];
let focused: boolean;
let route: string;
let shell: Shell;

beforeEach(() => {
  initDb(folder);
  setSetting("notifications_enabled", "1");
  shown = [];
  focused = false;
  route = "";
  shell = {
    inTray: true,
    window: {
      isFocused: () => focused,
      show: async () => {},
      navigate: async (hash: string) => {
        route = hash;
      },
    },
    notifications: { supported: true, show: (notice) => void shown.push(notice) },
  } as Partial<Shell> as Shell;
});

const minutesFromNow = (minutes: number) => new Date(Date.now() + minutes * 60_000).toISOString();
const texts = () => shown.map(({ title, body }) => `${title}: ${body}`);

function service(replies: Record<string, (query: URLSearchParams) => object>, off: string[] = []) {
  return fakeService(({ path }: Received) => {
    const { pathname, searchParams } = new URL(path, "http://service");
    if (pathname === "/push-devices/prefs") return [200, { off }];
    return [200, replies[pathname]?.(searchParams) ?? {}];
  });
}

test("due tasks are announced once, unless notifications are off on this computer or for the account", async () => {
  signInAs("u1");
  const tasks = [
    { id: "a", title: "Call Anna", due_at: minutesFromNow(2.1) },
    { id: "b", title: "Pay", due_at: minutesFromNow(-10) },
    { id: "c", title: "Some day", due_at: null },
  ];
  const received = await service({ "/tasks": () => ({ tasks }) });
  setSetting("notifications_enabled", "0");
  await notifyDueTasks(shell);
  expect(received).toEqual([]);
  setSetting("notifications_enabled", null);
  setSetting("notifications_advance_min", "15");
  await notifyDueTasks(shell);
  await notifyDueTasks(shell);
  expect(texts()).toEqual(["Call Anna: Due in 2 min", "Pay: Overdue"]);
  // In the morning there is a second request, for tasks without a time of day.
  const { path = "" } = received.findLast((request) => request.path.includes("to=")) ?? {};
  const query = new URL(path, "http://service").searchParams;
  expect(Date.parse(query.get("to") ?? "") - Date.now()).toBeGreaterThan(14.9 * 60_000);
  shown[0]?.onClick?.();
  await expect.poll(() => route).toBe("#/tasks");

  signInAs("u2");
  await service({ "/tasks": () => ({ tasks }) }, ["reminders"]);
  await notifyDueTasks(shell);
  expect(shown).toHaveLength(2);
});

test("a task without a time of day is announced in the morning, in the time zone of the computer", async () => {
  signInAs("u6");
  vi.useFakeTimers({ toFake: ["Date"] });
  onTestFinished(() => void vi.useRealTimers());
  const tasks = [{ id: "a", title: "Paint", due_at: "2027-03-05T05:00:00.000Z" }];
  await service({ "/tasks": () => ({ tasks, timezone: "America/Toronto" }) });
  vi.setSystemTime("2027-03-05T05:00:00Z");
  await notifyDueTasks(shell);
  expect(texts()).toEqual([]);
  vi.setSystemTime(new Date(2027, 2, 5, 9, 1));
  await notifyDueTasks(shell);
  await notifyDueTasks(shell);
  await notifyDailyTasksSummary(shell);
  expect(texts()).toEqual(["Paint: Due today", "Halvery — tasks waiting: 1 overdue · 1 due today"]);
});

test("a computer that wakes up late announces the tasks of the day once, but not those added on that day", async () => {
  signInAs("u7");
  vi.useFakeTimers({ toFake: ["Date"] });
  onTestFinished(() => void vi.useRealTimers());
  const at = (day: number, hour: number) => new Date(2027, 2, day, hour);
  const midnight = at(6, 0).toISOString();
  const tasks = [
    { id: "a", title: "Paint", due_at: midnight, created_at: at(5, 15).toISOString() },
  ];
  const { timeZone: timezone } = Intl.DateTimeFormat().resolvedOptions();
  const pass = async (time: Date) => {
    vi.setSystemTime(time);
    await notifyOnNewDay(shell);
    await notifyDueTasks(shell);
  };
  const due = (query: URLSearchParams) => (query.get("due") === "today" ? tasks : []);
  await service({ "/tasks": (query) => ({ tasks: due(query), timezone }) });
  vi.setSystemTime(at(5, 10));
  await notifyDailyTasksSummary(shell);
  shown = [];
  await pass(at(6, 8));
  expect(texts()).toEqual([]);
  await fakeService(() => [503, {}]);
  // Right after waking up, the computer has no network yet.
  await expect(pass(at(6, 11))).rejects.toThrow();
  await service({ "/tasks": (query) => ({ tasks: due(query), timezone }) });
  await pass(at(6, 11));
  tasks.push({ id: "b", title: "Sand", due_at: midnight, created_at: at(6, 12).toISOString() });
  await pass(at(6, 14));
  await pass(at(6, 23));
  expect(texts()).toEqual(["Halvery — tasks waiting: 1 due today", "Paint: Due today"]);
});

test("the start of the program shows a summary of waiting tasks", async () => {
  signInAs("u3");
  const due = {
    overdue: [minutesFromNow(-5), minutesFromNow(-9)],
    today: [minutesFromNow(-5), minutesFromNow(60)],
  };
  await service({
    "/tasks": (query) => ({
      tasks: due[query.get("due") as "overdue"].map((due_at) => ({ due_at })),
    }),
  });
  await notifyDailyTasksSummary(shell);
  expect(texts()).toEqual(["Halvery — tasks waiting: 2 overdue · 1 due today"]);
});

test("new messages are announced from the second pass on, and only to their own user", async () => {
  signInAs("u4");
  const text = (n: number) => ({ from: n ? "Anna" : null, preview: "", thread_key: "c:1 2" });
  let sms = [text(1)];
  let calls: object[] | undefined;
  let bookings: object[] | undefined;
  let pass = 0;
  const received = await service({
    "/notifications/since": () => ({
      cursor: { sms: `s${++pass}`, email: "e" },
      sms,
      email: [],
      calls,
      bookings,
    }),
  });
  await notifyNewMessages(shell);
  expect(shown).toEqual([]);
  sms = [text(0), text(1), text(2)];
  await notifyNewMessages(shell);
  expect(received.at(-1)?.path).toBe("/notifications/since?sms=s1&email=e");
  expect(texts()[0]).toBe("Text from unknown: (picture or empty text)");
  shown[0]?.onClick?.();
  await expect.poll(() => route).toBe("#/sms?thread=c%3A1%202");
  sms = [...sms, text(3)];
  await notifyNewMessages(shell);
  expect(texts().slice(3)).toEqual(["New texts: 4 new texts"]);
  sms = [];
  calls = [
    { from: "Anna", left_message: 1 },
    { from: null, left_message: 0 },
  ];
  await notifyNewMessages(shell);
  expect(texts().slice(4)).toEqual(["New voicemail: Anna", "Missed call: Unknown caller"]);
  calls = [];
  bookings = [{ action: "booking_cancelled", name: "Site visit with Ben" }];
  await notifyNewMessages(shell);
  expect(texts().at(-1)).toBe("Booking cancelled: Site visit with Ben");
  sms = [text(4)];
  bookings = [];
  focused = true;
  await notifyNewMessages(shell);
  focused = false;
  signInAs("u5");
  await notifyNewMessages(shell);
  expect(shown).toHaveLength(7);
  expect(received.at(-1)?.path).toBe("/notifications/since");
});

test("calls, and bookings that guests have changed, are announced with the focus, too, and after a start", async () => {
  signInAs("u8");
  const news = {
    sms: [{ from: "Anna", preview: "Hello", thread_key: "c:1" }],
    email: [],
    calls: [{ from: "Ben", left_message: 1 }],
    answered: [{ from: "Cleo", summary: "Wants a quote." }],
    bookings: [
      { action: "booked", name: "Visit" },
      { action: "booking_cancelled", name: "Fitting" },
    ],
  };
  const received = await service({
    "/notifications/since": (query) => ({
      ...(query.has("calls") ? news : { sms: [], email: [] }),
      cursor: { sms: "s", email: "e", calls: "until" },
    }),
  });
  const announced = [
    "Booking cancelled: Fitting",
    "Ilvy took a call from Cleo: Wants a quote.",
    "New voicemail: Ben",
  ];
  await notifyNewMessages(shell);
  expect(texts()).toEqual([]);
  focused = true;
  await notifyNewMessages(shell);
  expect(texts()).toEqual(announced);

  // The program starts again, and has only its settings.
  shown = [];
  focused = false;
  signInAs("u9");
  await notifyNewMessages(shell);
  signInAs("u8");
  await notifyNewMessages(shell);
  expect(received.at(-1)?.path).toBe("/notifications/since?calls=until");
  expect(texts()).toEqual(announced);
});

test("an incoming call causes a notification only while the window has no focus", () => {
  notifyIncomingCall(shell, "x".repeat(150));
  notifyIncomingCall(shell, undefined);
  focused = true;
  notifyIncomingCall(shell, "Anna");
  expect(texts()).toEqual([`Incoming call: ${"x".repeat(100)}`, "Incoming call: Unknown caller"]);
});

test("closing hides the window in the tray if there is one and the user wants it, and says so once", () => {
  expect([onCloseWindow(shell), onCloseWindow(shell)]).toEqual(["hide", "hide"]);
  expect(texts()).toEqual([expect.stringMatching(/^Halvery is still running: Calls and texts/)]);
  setSetting("close_to_tray", "0");
  expect(onCloseWindow(shell)).toBe("close");
  setSetting("close_to_tray", null);
  expect(onCloseWindow({ ...shell, inTray: false })).toBe("close");
});
