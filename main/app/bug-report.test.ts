import { expect, test, vi } from "vitest";
import type { BugReportRequest, SystemInfo } from "../../bridge/contract/desktop.ts";
import { fakeService, signInAs } from "../account/testing.ts";
import { sendBugReport } from "./bug-report.ts";

const report = {
  kind: "bug",
  page: "/deals",
  description: " It broke. ",
} satisfies BugReportRequest;
const send = (changes: object = {}) =>
  sendBugReport({ ...report, ...changes } as BugReportRequest, {} as SystemInfo);

test("a report is checked before it is sent", async () => {
  const received = await fakeService(() => [200, {}]);
  vi.stubEnv("HALVERY_BUG_REPORT_ENDPOINT", process.env.HV_WORKER_API_URL);
  expect(await send({ description: "  " })).toMatchObject({
    message: "Please describe what happened before sending.",
  });
  expect(await send({ screenshot_base64: "a".repeat(7_000_000) })).toMatchObject({
    message: "Screenshot is too large (max 5 MB).",
  });
  expect(received).toEqual([]);

  const token = signInAs("u1");
  expect(await send({ kind: "feature", page: "x".repeat(300), email: " " })).toEqual({ ok: true });
  expect(received).toMatchObject([
    {
      token,
      body: {
        kind: "bug",
        page: "x".repeat(200),
        description: "It broke.",
        email: null,
        screenshot_base64: null,
        source: "desktop",
      },
    },
  ]);

  // If the reports go to another server, it doesn't get the session.
  vi.stubEnv("HV_WORKER_API_URL", "http://127.0.0.1:9");
  await send();
  expect(received[1]).toMatchObject({ token: null });
});

test("a report that wasn't accepted returns an error", async () => {
  expect(await send()).toMatchObject({ ok: false, message: expect.stringContaining("no address") });
  const replies: [number, unknown][] = [
    [400, { message: "Too many reports." }],
    [500, "<p>"],
  ];
  await fakeService(() => replies.shift() ?? "drop");
  vi.stubEnv("HALVERY_BUG_REPORT_ENDPOINT", process.env.HV_WORKER_API_URL);
  expect(await send()).toEqual({ ok: false, message: "Too many reports." });
  expect(await send()).toEqual({
    ok: false,
    message: "Server returned 500 — please try again.",
  });
  expect(await send()).toMatchObject({ ok: false, message: /^Network error: / });
});
