import { toast } from "sonner";
import { beforeEach, expect, test, vi } from "vitest";
import {
  formatDurationShort,
  formatElapsedClock,
  formatHoursDecimal,
  timeEntryBillingState,
} from "../ui/durations.ts";
import { useTimerStore } from "./timer.ts";

test.each([
  [formatDurationShort, 29, "0m"],
  [formatDurationShort, 30, "1m"],
  [formatDurationShort, 3600, "1h"],
  [formatDurationShort, 90.5 * 60, "1h 31m"],
  [formatDurationShort, -5, "0m"],
  [formatElapsedClock, 3725, "1:02:05"],
  [formatElapsedClock, 59.9, "0:00:59"],
  [formatElapsedClock, 90_000, "25:00:00"],
  [formatHoursDecimal, 5400, "1.5"],
  [formatHoursDecimal, 100, "0.027778"],
])("%o of %d seconds gives %s", (format, seconds, text) => expect(format(seconds)).toBe(text));

test("time on a void invoice counts as unbilled again", () => {
  const billed = { billable: true, invoice_id: "i", invoice_number: null };
  expect(timeEntryBillingState({ ...billed, invoice_status: "void" }).label).toBe("Unbilled");
  expect(timeEntryBillingState({ ...billed, invoice_status: "draft" }).label).toBe(
    "On a draft invoice",
  );
});

const api = { start: vi.fn(), stop: vi.fn(), running: vi.fn(), away: vi.fn(), list: vi.fn() };
const timer = () => useTimerStore.getState();

beforeEach(() => {
  useTimerStore.setState(useTimerStore.getInitialState(), true);
  for (const call of Object.values(api)) call.mockReset();
  vi.stubGlobal("window", { api: { timeEntries: api } });
  const stored = new Map<string, string>();
  vi.stubGlobal("localStorage", {
    getItem: (name: string) => stored.get(name) ?? null,
    setItem: (name: string, text: string) => stored.set(name, text),
    removeItem: (name: string) => stored.delete(name),
  });
});

test("a timer that couldn't be stopped still runs, and the user sees why", async () => {
  const showError = vi.spyOn(toast, "error");
  api.start.mockResolvedValue({ running: { id: "t" }, stopped: null });
  await timer().start();
  api.stop.mockRejectedValue(
    new Error("Error invoking remote method 'time-entries:stop': Error: No connection."),
  );
  expect(await timer().stop()).toBeNull();
  expect(showError).toHaveBeenCalledWith("No connection.");
  expect(timer()).toMatchObject({ running: { id: "t" }, busy: false, version: 1 });
});

test("stopping without a running timer sends no request", async () => {
  expect(await timer().stop()).toBeNull();
  expect(api.stop).not.toHaveBeenCalled();
});

test("a timer that ran while the user was away stops only after they have decided about that time", async () => {
  const away = { from: "2027-03-01T22:00:00Z", to: "2027-03-02T07:00:00Z" };
  api.running.mockResolvedValueOnce({ running: { id: "t" } });
  await timer().refresh();
  // The window hasn't loaded the timer since.
  api.running.mockResolvedValueOnce({ running: { id: "t", away } });
  expect(await timer().stop()).toBeNull();
  expect(api.stop).not.toHaveBeenCalled();
  api.away.mockResolvedValue({ running: { id: "new" } });
  await timer().answerAway(false);
  expect(api.away).toHaveBeenCalledWith("t", false);
  api.stop.mockResolvedValue({ stopped: { id: "new" } });
  expect(await timer().stop()).toEqual({ id: "new" });
});

test("who has started a timer learns that a colleague's has stopped it, also after that one has ended", async () => {
  const warn = vi.spyOn(toast, "warning");
  const entry = (id: string, started_at: string, duration_sec: number) => ({
    id,
    description: id,
    started_at: `2027-03-01T${started_at}Z`,
    duration_sec,
  });
  const boiler = entry("Boiler", "09:00:00.000", 3600);
  const entries = [entry("Roof", "10:00:00.400", 60), boiler, entry("Sink", "08:00:00.000", 3600)];
  api.list.mockResolvedValue({ entries });
  const seen = async (running: object | null) => {
    api.running.mockResolvedValueOnce({ running });
    await timer().refresh();
    return warn.mock.calls.map(([message]) => message);
  };
  // Other people's timers.
  expect([await seen({ id: "Sink" }), await seen({ id: "Lamp" })]).toEqual([[], []]);
  api.start.mockResolvedValue({ running: boiler, stopped: null });
  await timer().start();
  expect(await seen(boiler)).toEqual([]);
  const message =
    "Your timer “Boiler” was stopped and saved, because “Roof” was started on another computer.";
  api.list.mockRejectedValueOnce(new Error("No connection."));
  const told = [await seen(null), await seen(null), await seen(null)];
  expect(told).toEqual([[], [message], [message]]);
});

test("a timer that was stopped elsewhere disappears, and a late reply doesn't bring it back", async () => {
  api.running.mockResolvedValue({ running: { id: "t" } });
  await timer().refresh();
  expect(timer()).toMatchObject({ running: { id: "t" }, version: 0 });
  const late = timer().refresh();
  api.stop.mockResolvedValue({ stopped: { id: "t" } });
  await Promise.all([late, timer().stop()]);
  expect(timer()).toMatchObject({ running: null, version: 1 });

  await timer().refresh();
  api.running.mockResolvedValue({ running: null });
  await timer().refresh();
  expect(timer()).toMatchObject({ running: null, version: 3 });
});
