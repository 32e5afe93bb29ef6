import { expect, test } from "vitest";
import { MINUTE_MS } from "../../domain/durations.ts";
import { testService } from "../testing.ts";
import { mailServer, shop } from "./testing.ts";
import { describeTimes } from "./times.ts";

test.each([
  ["01T14:00", "01T15:00", "Monday, March 1, 2027 at 9:00 AM, Eastern Time"],
  ["02T01:00", "02T05:00", "Monday, March 1, 2027 at 8:00 PM, Eastern Time"],
  [
    "01T14:00",
    "03T21:00",
    "Monday, March 1, 2027 at 9:00 AM to Wednesday, March 3, 2027 at 4:00 PM, Eastern Time",
  ],
  ["01T14:00", "01T15:00", "Monday, 1 March 2027 at 09:00, Eastern Time", "GB"],
  ["01T19:00", "01T20:00", "Monday, 1 March 2027 at 2:00 pm, Eastern Time", "AU"],
])(
  "customers read when a job from %s to %s begins, and the day on which it ends",
  async (...job) => {
    const { account, call } = await testService().signUp();
    const [, , , country = "CA"] = job;
    await call("PATCH", "/me", { timezone: "America/Toronto", country });
    const [first_start = "", first_end = ""] = job.slice(0, 2).map((time) => `2027-03-${time}:00Z`);
    const booking = { first_start, first_end, timezone: "America/Toronto" };
    expect(describeTimes(account, booking, first_start)).toBe(job[2]);
  },
);

test("a visit that becomes a job of several days isn't said to have been as long before", async () => {
  const mail = await mailServer();
  const env = { HALVERY_SMTP_URL: mail.url, HALVERY_MAIL_FROM: "post@hub.test" };
  const { service, maya, book, meetings } = await shop({}, env);
  await book("2027-03-02T15:00:00.000Z", { timezone: "America/Toronto" });
  await service.service.tick();
  const job = { due_at: "2027-03-03T14:00:00.000Z", end_at: "2027-03-05T21:00:00.000Z" };
  await maya.call("PATCH", `/tasks/${meetings()[0]?.id}`, job);
  for (let minutes = 0; minutes < 4; minutes++) {
    service.setTime(MINUTE_MS);
    await service.service.tick();
  }
  await expect.poll(mail.last).toContain("March 2, 2027 at 10:00 AM, Eastern Time has moved.");
  expect(mail.last()).toContain("9:00 AM to Friday, March 5, 2027 at 4:00 PM, Eastern Time");
});
