import { expect, test } from "vitest";
import type { TestService } from "../testing.ts";
import { addEvent, mailServer, shop } from "./testing.ts";

/** Lets the minutes pass in which the owner may correct a change. */
async function passMinutes(service: TestService): Promise<void> {
  for (let minute = 0; minute < 4; minute++) {
    await service.service.tick();
    service.setTime(60_000);
  }
}

test("an address that was removed from the contact gets nothing more, and a new one hears of all that comes", async () => {
  const mails = await mailServer();
  const { maya, type, book, meetings, service } = await shop(
    { reminder_sms_hours: [24] },
    { HALVERY_SMTP_URL: mails.url },
  );
  /** Returns recipients and subjects of new emails, after the minutes in which the owner may correct a change. */
  const news = async () => {
    const read = mails.all().length;
    await passMinutes(service);
    const pick = (name: string, mail: string) => new RegExp(`^${name}: (.*)$`, "m").exec(mail)?.[1];
    return mails
      .all()
      .slice(read)
      .map((mail) => `${pick("To", mail)} ${pick("Subject", mail)?.replace(" with Maya's", "")}`);
  };
  const days = ["04", "05", "08", "09"].map((day) => `2027-03-${day}T15:00:00.000Z`);
  const [first = "", second, third, fourth = ""] = days;
  await book(first);
  expect(await news()).toEqual(["ruth@castellan.test Confirmed: Site visit"]);
  const [{ id } = { id: "" }] = maya.account.all<{ id: string }>("SELECT id FROM contacts");
  await book(second ?? "");
  // The owner books the last two.
  for (const start_at of [third, fourth]) {
    const booked = await maya.call("POST", `/meeting-types/${type.id}/book`, {
      contact_id: id,
      start_at,
    });
    expect(booked.status).toBe(201);
  }
  expect(await news()).toHaveLength(3);
  const save = (fields: object) => maya.call("PATCH", `/contacts/${id}`, fields);
  await save({ email: null, phone: null });
  await maya.call("DELETE", `/tasks/${meetings()[0]?.id}`);
  await maya.call("PATCH", `/tasks/${meetings().at(-1)?.id}`, {
    due_at: "2027-03-10T15:00:00.000Z",
  });
  expect(await news()).toEqual([]);
  service.setTime("2027-03-04T15:00:10.000Z");
  expect(await news()).toEqual([]);

  await save({ email: "ruth@new.test" });
  expect(await news()).toEqual([
    "ruth@new.test Confirmed: Site visit",
    "ruth@new.test New time: Site visit",
  ]);
  service.setTime("2027-03-07T15:00:10.000Z");
  expect(await news()).toEqual(["ruth@new.test Reminder: Site visit"]);
});

test("an upcoming appointment takes the address of a contact who is merged into its guest", async () => {
  const mails = await mailServer();
  const { maya, book, service } = await shop({}, { HALVERY_SMTP_URL: mails.url });
  await book("2027-03-09T15:00:00.000Z");
  const [{ id: keep_id } = { id: "" }] = maya.account.all<{ id: string }>(
    "SELECT id FROM contacts",
  );
  await maya.call("PATCH", `/contacts/${keep_id}`, { email: null, phone: null });
  const ruth = { first_name: "Ruth", email: "ruth@new.test" };
  const { body } = await maya.call<{ contact: { id: string } }>("POST", "/contacts", ruth);
  await maya.call("POST", "/contacts/merge", { keep_id, merge_ids: [body.contact.id] });
  await passMinutes(service);
  expect(mails.all().map((mail) => /^To: (.*)$/m.exec(mail)?.[1])).toEqual(["ruth@new.test"]);
});

test("whoever had no address while a date of their series moved hears of it at the new one, and only once", async () => {
  const mails = await mailServer();
  const { maya, service } = await shop({}, { HALVERY_SMTP_URL: mails.url });
  const ellie = { first_name: "Ellie", email: "ellie@old.test" };
  const { body } = await maya.call<{ contact: { id: string } }>("POST", "/contacts", ellie);
  const save = async (fields: object) => {
    await maya.call("PATCH", `/contacts/${body.contact.id}`, fields);
    await passMinutes(service);
  };
  const { task } = (
    await addEvent(maya, {
      ...{ kind: "meeting", title: "Lesson", contact_id: body.contact.id, reminder_sms_hours: [1] },
      ...{ due_at: "2027-03-04T15:00:00.000Z", recurrence: "weekly" },
    })
  ).body;
  await passMinutes(service);
  await save({ email: null });
  const due_at = "2027-03-11T15:00:00.000Z";
  const path = `/tasks/${task.id}/materialize`;
  const later = (await maya.call<{ task: { id: string } }>("POST", path, { due_at })).body.task;
  await maya.call("PATCH", `/tasks/${later.id}`, { due_at: "2027-03-12T15:00:00.000Z" });
  await passMinutes(service);
  expect(mails.all()).toHaveLength(1);

  await save({ email: "ellie@new.test" });
  await save({ city: "Leeds" });
  expect(mails.all()).toHaveLength(2);
  expect(mails.last()).toMatch(/^To: ellie@new.test$/m);
  expect(mails.last()).toContain(
    "on Thursday, March 11, 2027 at 10:00 AM, Eastern Time has moved.",
  );
});
