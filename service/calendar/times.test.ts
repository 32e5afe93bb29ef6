import { expect, test } from "vitest";
import { testService } from "../testing.ts";
import { describeStart } from "./times.ts";

test.each([
  ["01T14:00", "01T15:00", "Monday, March 1, 2027 at 9:00 AM, Eastern Time"],
  ["02T01:00", "02T05:00", "Monday, March 1, 2027 at 8:00 PM, Eastern Time"],
  [
    "01T14:00",
    "03T21:00",
    "Monday, March 1, 2027 at 9:00 AM to Wednesday, March 3, 2027 at 4:00 PM, Eastern Time",
  ],
])(
  "customers read when a job from %s to %s begins, and the day on which it ends",
  async (...job) => {
    const { account, call } = await testService().signUp();
    await call("PATCH", "/me", { timezone: "America/Toronto" });
    const [first_start = "", first_end = ""] = job.slice(0, 2).map((time) => `2027-03-${time}:00Z`);
    const booking = { first_start, first_end, timezone: "America/Toronto" };
    expect(describeStart(account, booking, first_start)).toBe(job[2]);
  },
);
