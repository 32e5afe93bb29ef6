import { expect, test } from "vitest";
import { calendarMigrations } from "./schema.ts";
import { addEvent, mailServer, shop } from "./testing.ts";

test.each([
  ["daily", "03-02", "It repeats every day."],
  ["weekdays", "03-02", "It repeats every day from Monday to Friday."],
  ["weekly", "03-07", "It repeats every week."],
  ["monthly", "03-09", "It repeats every month."],
  ["monthly", "03-31", "It repeats every month."],
  ["yearly", "11-05", "It repeats every year."],
])(
  "guests of a %s meeting on %s hear how it repeats, and get no news after an update",
  async (recurrence, day, sentence) => {
    const mails = await mailServer();
    const { maya, service } = await shop({}, { HALVERY_SMTP_URL: mails.url });
    const ana = { first_name: "Ana", email: "ana@b.test" };
    const { body } = await maya.call<{ contact: { id: string } }>("POST", "/contacts", ana);
    const meeting = await addEvent(maya, {
      ...{ title: "Talk", kind: "meeting", contact_id: body.contact.id, recurrence },
      ...{ due_at: `2027-${day}T15:00:00.000Z`, reminder_sms_hours: [1] },
    });
    for (let i = 0; i < 3; i++) await service.service.tick();
    expect(mails.last()).toContain(`\n${sentence}\n`);

    // Bookings from before the update get the same rule that is stored now.
    const told = () =>
      maya.account.get<{ told_repeat: string }>("SELECT told_repeat FROM bookings");
    const { rule } = JSON.parse(told()?.told_repeat ?? "");
    const { run } = calendarMigrations.find(({ name }) => name === "calendar:told-repeat") ?? {};
    const [statement = ""] = /UPDATE bookings[\s\S]*'cancelled'/.exec(`${run}`) ?? [];
    maya.account.write((tx) => tx.run(statement));
    expect(told()).toEqual({ told_repeat: JSON.stringify({ rule }) });

    await maya.call("PATCH", `/tasks/${meeting.body.task.id}?scope=future`, { title: "Long talk" });
    for (let i = 0; i < 3; i++) {
      await service.service.tick();
      service.setTime(130_000);
    }
    expect(mails.subjects()).toHaveLength(1);
  },
);

test.each([
  [
    "2027-07-20",
    "Thursday, September 9, 2027 at 10:00 AM, Eastern Time is cancelled.\nSo it is with all later dates (every month on day 9 at 10:00 AM).",
  ],
  // So far ahead, the guest knows only the rule.
  [
    "2027-09-20",
    "every month on day 9 at 10:00 AM, Eastern Time, until Thursday, September 9, 2027",
  ],
])("the guest of a monthly meeting hears that no date follows after %s", async (end, words) => {
  const mails = await mailServer();
  const { maya, service } = await shop({}, { HALVERY_SMTP_URL: mails.url });
  const ana = { first_name: "Ana", email: "ana@b.test" };
  const { body } = await maya.call<{ contact: { id: string } }>("POST", "/contacts", ana);
  const meeting = await addEvent(maya, {
    ...{ title: "Talk", kind: "meeting", contact_id: body.contact.id, recurrence: "monthly" },
    ...{ due_at: "2027-03-09T15:00:00.000Z", reminder_sms_hours: [1] },
  });
  await service.service.tick();
  const path = `/tasks/${meeting.body.task.id}?scope=future`;
  await maya.call("PATCH", path, { recurrence_end_date: end });
  for (let i = 0; i < 3; i++) {
    await service.service.tick();
    service.setTime(130_000);
  }
  expect(mails.last().replace(/\n+/g, "\n")).toContain(words);
});

test("when a weekly appointment begins a week later, its guest only hears that the first date is cancelled", async () => {
  const mails = await mailServer();
  const { maya, service } = await shop({}, { HALVERY_SMTP_URL: mails.url });
  const ana = { first_name: "Ana", email: "ana@b.test" };
  const { body } = await maya.call<{ contact: { id: string } }>("POST", "/contacts", ana);
  const meeting = await addEvent(maya, {
    ...{ title: "Talk", kind: "meeting", contact_id: body.contact.id, recurrence: "weekly" },
    ...{ due_at: "2027-03-30T14:00:00.000Z", reminder_sms_hours: [1] },
  });
  await service.service.tick();
  const path = `/tasks/${meeting.body.task.id}?scope=future`;
  await maya.call("PATCH", path, { due_at: "2027-04-06T14:00:00.000Z" });
  for (let i = 0; i < 3; i++) {
    await service.service.tick();
    service.setTime(130_000);
  }
  const [text = ""] = mails.last().split("text/html");
  expect(text.match(/ on .* (is cancelled|has moved)/g)).toEqual([
    " on Tuesday, March 30, 2027 at 10:00 AM, Eastern Time is cancelled",
  ]);
});
