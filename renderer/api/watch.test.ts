import { beforeEach, expect, test, vi } from "vitest";
import { busyCount } from "../ui/busy.ts";
import { cleanErrorMessage } from "../ui/error-text.ts";
import { endThisSession } from "./this-session.ts";
import { wrapApiTree } from "./watch.ts";

const events: string[] = [];

beforeEach(() => {
  const window = new EventTarget();
  vi.stubGlobal("window", window);
  events.length = 0;
  for (const name of ["halvery:sign-out", "halvery:verify-to-send"]) {
    window.addEventListener(name, () => events.push(name));
  }
});

const failing = (failure: unknown) =>
  wrapApiTree({ deep: { call: () => Promise.reject(failure) } })
    .deep.call()
    .catch(String);
const ended = () => failing(new Error("Session invalid or expired. Sign in again."));
const afterTimers = () => new Promise((done) => setTimeout(done, 5));

test("calls that fail together because the session ended sign out only once", async () => {
  await Promise.all([ended(), ended()]);
  expect(events).toEqual([]);
  await afterTimers();
  expect(events).toEqual(["halvery:sign-out"]);
  window.dispatchEvent(new Event("halvery:session-started"));
  await ended();
  await afterTimers();
  expect(events).toHaveLength(2);
  window.dispatchEvent(new Event("halvery:session-started"));
});

test("an error of an earlier session doesn't sign out", async () => {
  const late = ended();
  endThisSession();
  await late;
  await afterTimers();
  expect(events).toEqual([]);
});

test("each refused message shows the notice, also if the error is only a text", async () => {
  await failing("Confirm your email address to send texts.");
  await failing(new Error("Confirm your email address to send."));
  expect(events).toEqual(["halvery:verify-to-send", "halvery:verify-to-send"]);
});

test("a call counts as busy until it is settled, and not if it fails at once", async () => {
  let answer = (_: string) => {};
  const tree = wrapApiTree({
    slow: () => new Promise<string>((resolve) => (answer = resolve)),
    missing: () => {
      throw new Error("This isn't available here.");
    },
  });
  const slow = tree.slow();
  expect(busyCount()).toBe(1);
  expect(() => tree.missing()).toThrow("available");
  answer("done");
  expect(await slow).toBe("done");
  expect(busyCount()).toBe(0);
});

test.each([
  [
    new Error("Error invoking remote method 'contacts:create': Error: Name is missing."),
    "Name is missing.",
  ],
  [new Error("WorkerApiError: No room."), "No room."],
  ["  Plain text ", "Plain text"],
  [new Error(""), "The request failed."],
  [
    Object.assign(new Error("fetch failed (ECONNREFUSED)"), { code: "NETWORK" }),
    "Halvery can't reach your account right now.",
  ],
  [
    { ok: false, code: "NETWORK", message: "fetch failed" },
    "Halvery can't reach your account right now.",
  ],
  [{ ok: false, code: "EMAIL_TAKEN", message: "Taken." }, "Taken."],
  [undefined, "The request failed."],
  [
    new Error('[cloudQuery] proxy 500: {"error":"INTERNAL","message":"The disk is full."}'),
    "The disk is full.",
  ],
  [new Error("[cloudQuery] proxy 502: <html>\n<p>Bad gateway"), "The request failed."],
])("%s is shown as %j", (failure, text) => expect(cleanErrorMessage(failure)).toBe(text));
