import { expect, test, vi } from "vitest";
import type { TaskReply } from "../../domain/api/tasks.ts";
import { DAY_MS, HOUR_MS } from "../../domain/durations.ts";
import { fakeTwilio } from "../core/providers/twilio-testing.ts";
import { purge } from "../core/records/purge.ts";
import { backupOf, password, restore } from "../data/testing.ts";
import { addEvent, mailServer, shop } from "./testing.ts";

interface Contact {
  contact: { id: string };
}
type Shop = Awaited<ReturnType<typeof shop>>;

/** A shop with a mail server. */
async function shopWithMails(fields = {}, env = {}) {
  const mails = await mailServer();
  const found = await shop(fields, { HALVERY_SMTP_URL: mails.url, ...env });
  let read = 0;
  return {
    ...found,
    last: mails.last,
    /** Waits until the owner's changes are sent. Returns the subjects of new emails, without the shop's name. */
    async news(minutes = 3) {
      for (let i = 0; i < minutes; i++) {
        await found.service.service.tick();
        found.service.setTime(60_000);
      }
      await found.service.service.tick();
      const subjects = mails.subjects().map((subject) => subject?.replace(" with Maya's", ""));
      const news = subjects.slice(read);
      read = subjects.length;
      return news;
    },
  };
}

const contact = async ({ maya }: Pick<Shop, "maya">, first_name: string) => {
  const fields = { first_name, email: `${first_name.toLowerCase()}@b.test` };
  return (await maya.call<{ contact: { id: string } }>("POST", "/contacts", fields)).body.contact
    .id;
};

const STAYS = "1 coming appointment stays in the calendar, since its guest knows of it.";

async function consequences({ maya }: Pick<Shop, "maya">, kind: string, id?: string) {
  const deleting = { kind, ids: [id] };
  const { body } = await maya.call<{ consequences: string[] }>("POST", "/consequences", deleting);
  return body.consequences;
}

test("a meeting that its guest knows of stays when the contact is deleted, also after the contact is purged", async () => {
  const found = await shopWithMails({ reminder_sms_hours: [24] });
  const { maya, book, slots, news, meetings, service } = found;
  const at = "2027-03-04T15:00:00.000Z";
  await book(at);
  expect(await news()).toEqual(["Confirmed: Site visit"]);
  const [ruth] = maya.account.all<{ id: string }>("SELECT id FROM contacts");
  expect(await consequences(found, "contacts", ruth?.id)).toEqual([STAYS]);
  const [visit] = maya.account.all<{ id: string }>("SELECT id FROM tasks");
  expect(await consequences(found, "tasks", visit?.id)).toEqual([
    "The guest is told that it is cancelled.",
  ]);
  await maya.call("DELETE", `/contacts/${ruth?.id}`);
  expect(await news()).toEqual([]);
  expect(meetings()).toHaveLength(1);
  expect(await slots("2027-03-04")).not.toContain(at);
  await purge(maya.account, "2028");
  service.setTime("2027-03-03T15:00:10.000Z");
  expect(await news()).toEqual(["Reminder: Site visit"]);
  expect(maya.account.get("SELECT contact_id FROM tasks")).toEqual({ contact_id: null });
});

test("past meetings and those without a guest are deleted and restored with their contact", async () => {
  const found = await shopWithMails();
  const contact_id = await contact(found, "Ada");
  const meeting = { kind: "meeting", contact_id, reminder_sms_hours: [24] };
  const add = (title: string, due_at: string, more = {}) =>
    addEvent(found.maya, { ...meeting, title, due_at, ...more });
  await add("Over", "2027-03-01T15:00:00.000Z");
  await add("Weekly", "2027-03-04T15:00:00.000Z", { recurrence: "weekly" });
  await add("Call", "2027-03-05T15:00:00.000Z", { kind: "task", reminder_sms_hours: undefined });
  await found.news();
  found.service.setTime("2027-03-02T10:00:00.000Z");
  const titles = () =>
    found.maya.account
      .all<{ title: string }>(
        "SELECT DISTINCT title FROM tasks WHERE deleted_at IS NULL ORDER BY title",
      )
      .map(({ title }) => title);
  // The first date of the series is over then, and later ones aren't stored.
  found.service.setTime("2027-03-20T10:00:00.000Z");
  expect(await consequences(found, "contacts", contact_id)).toEqual([STAYS]);
  await found.maya.call("DELETE", `/contacts/${contact_id}`);
  expect(titles()).toEqual(["Weekly"]);
  expect(await found.news()).toEqual([]);
  await found.maya.call("POST", "/contacts/restore", { ids: [contact_id] });
  expect(titles()).toEqual(["Call", "Over", "Weekly"]);
});

test("a guest hears of a cancellation before the meeting begins, and before the service ends", async () => {
  vi.spyOn(console, "error").mockImplementation(() => {});
  const mails = await mailServer();
  const { service, maya, book, meetings } = await shop({}, { HALVERY_SMTP_URL: mails.url });
  for (const hour of [15, 16, 17]) await book(`2027-03-02T${hour}:00:00.000Z`);
  const cancelNext = () => maya.call("DELETE", `/tasks/${meetings()[0]?.id}`);
  const cancelled = () => mails.subjects().filter((subject) => subject?.startsWith("Cancelled"));
  await service.service.tick();
  service.setTime("2027-03-02T14:59:00.000Z");
  await cancelNext();
  for (let seconds = 0; seconds < 60; seconds += 10) {
    await service.service.tick();
    service.setTime(10_000);
  }
  expect(cancelled()).toHaveLength(1);
  // The service would wait an hour for emails that can still be sent.
  const quit = () => service.service.sendLastMessages(HOUR_MS);
  await cancelNext();
  await quit();
  expect(cancelled()).toHaveLength(2);
  mails.server.close();
  await cancelNext();
  await quit();
  expect(cancelled()).toHaveLength(2);
});

test("an email about a cancellation waits only as long as a deletion can be undone", async () => {
  const found = await shopWithMails();
  const { maya, book, news, meetings, service } = found;
  await book("2027-03-04T15:00:00.000Z");
  await news();
  const [visit] = meetings();
  const newsAfter = async (seconds: number) => {
    await news(0);
    service.setTime(seconds * 1_000);
    return news(0);
  };
  await maya.call("DELETE", `/tasks/${visit?.id}`);
  expect(await newsAfter(7)).toEqual([]);
  await maya.call("POST", "/undo", { kind: "tasks", ids: [visit?.id] });
  expect(await newsAfter(300)).toEqual([]);
  await maya.call("DELETE", `/tasks/${visit?.id}`);
  expect(await newsAfter(9)).toEqual(["Cancelled: Site visit"]);

  const { body } = await addEvent(maya, {
    ...{ title: "Talk", kind: "meeting", contact_id: await contact(found, "Ana") },
    ...{ due_at: "2027-03-02T15:00:00.000Z", recurrence: "weekly", reminder_sms_hours: [24] },
  });
  await news();
  await maya.call("PATCH", `/tasks/${body.task.id}`, { recurrence_end_date: "2027-03-15" });
  expect(await newsAfter(9)).toEqual(["Cancelled: Talk"]);
});

test.each([
  ["a meeting", {}, "03-05", "03-07"],
  ["the next date", { recurrence: "weekly" }, "02-26", "02-28"],
])(
  "an email about %s of whole days names the days, and no midnight",
  async (_, more, first, after) => {
    const found = await shopWithMails();
    await addEvent(found.maya, {
      title: "Fair",
      kind: "meeting",
      contact_id: await contact(found, "Ada"),
      due_at: `2027-${first}T05:00:00.000Z`,
      end_at: `2027-${after}T05:00:00.000Z`,
      reminder_sms_hours: [24],
      ...more,
    });
    expect(await found.news()).toEqual(["Invitation: Fair"]);
    expect(found.last()).toContain("\nFriday, March 5, 2027 to Saturday, March 6, 2027\n");
  },
);

test("a meeting that is given to another contact invites that contact, at the present address", async () => {
  const { maya, news, last } = await shopWithMails();
  const [ana, ben, twin] = await Promise.all(
    ["Ana", "Ben", "Ana"].map((name) => contact({ maya }, name)),
  );
  const { body } = await addEvent(maya, {
    ...{ title: "Talk", kind: "meeting", contact_id: ana, reminder_sms_hours: [24] },
    due_at: "2027-03-04T15:00:00.000Z",
  });
  const give = (contact_id?: string) =>
    maya.call("PATCH", `/tasks/${body.task.id}`, { contact_id });
  expect(await news()).toEqual(["Invitation: Talk"]);
  await give(twin);
  expect(await news()).toEqual([]);
  await give(ben);
  expect((await news()).sort()).toEqual(["Cancelled: Meeting", "Invitation: Talk"]);
  await maya.call("PATCH", `/contacts/${ben}`, { email: "ben@new.test" });
  await maya.call("PATCH", `/tasks/${body.task.id}`, { due_at: "2027-03-02T15:00:00.000Z" });
  await news();
  expect(last()).toContain("To: ben@new.test");
});

test("the guest of a series hears when a date is moved or deleted, and of nothing else", async () => {
  const { maya, news, last, service } = await shopWithMails();
  const { body } = await addEvent(maya, {
    ...{ title: "Talk", kind: "meeting", contact_id: await contact({ maya }, "Ana") },
    ...{ due_at: "2027-03-02T15:00:00.000Z", end_at: "2027-03-02T16:00:00.000Z" },
    ...{ recurrence: "daily", reminder_sms_hours: [48, 24] },
  });
  const path = `/tasks/${body.task.id}`;
  const open = async (day: string) => {
    const due_at = `2027-03-${day}T15:00:00.000Z`;
    return (await maya.call<TaskReply>("POST", `${path}/materialize`, { due_at })).body.task.id;
  };
  expect(await news()).toEqual(["Invitation: Talk"]);
  await maya.call("PATCH", `${path}?scope=future`, { title: "Long talk" });
  await maya.call("PATCH", `/tasks/${await open("10")}`, { notes: "Bring samples" });
  expect(await news()).toEqual([]);

  await maya.call("PATCH", `/tasks/${await open("11")}`, { due_at: "2027-03-11T18:00:00.000Z" });
  expect(await news()).toEqual(["New time: Long talk"]);
  expect(last()).toContain("March 11, 2027 at 1:00 PM");
  await maya.call("DELETE", `/tasks/${await open("12")}?scope=occurrence`);
  expect(await news()).toEqual(["Cancelled: Long talk"]);
  expect(last()).toContain("March 12, 2027 at 10:00 AM, Eastern Time is cancelled");
  // The first date. Its task becomes that of the next one.
  await maya.call("DELETE", `${path}?scope=occurrence`);
  expect(await news()).toEqual(["Cancelled: Long talk"]);

  // Two reminders a day, each for another date.
  for (let day = 0; day < 5; day++) {
    service.setTime(DAY_MS);
    await news(0);
  }
  service.setTime(DAY_MS);
  expect(await news()).toEqual(Array(2).fill("Reminder: Long talk"));

  await maya.call("DELETE", `${path}?scope=series`);
  expect(await news()).toEqual(["Cancelled: Long talk"]);
  expect(last()).toContain("So it is with all later dates (every day at 10:00 AM).");
});

test("each date of a series has its own location, and its guest hears once when that changes", async () => {
  const { maya, news, last, service } = await shopWithMails();
  const { body } = await addEvent(maya, {
    ...{ title: "Talk", kind: "meeting", contact_id: await contact({ maya }, "Ana") },
    ...{ due_at: "2027-03-02T15:00:00.000Z", location: "1 Old St" },
    ...{ recurrence: "weekly", reminder_sms_hours: [24] },
  });
  expect(await news()).toEqual(["Invitation: Talk"]);
  const path = `/tasks/${body.task.id}`;
  const open = async (day: string) => {
    const due_at = `2027-03-${day}T15:00:00.000Z`;
    return (await maya.call<TaskReply>("POST", `${path}/materialize`, { due_at })).body.task.id;
  };
  const move = async (day: string, location: string, scope = "") =>
    maya.call("PATCH", `/tasks/${await open(day)}${scope}`, { location });
  await move("16", "2 New St", "?scope=future");
  expect(await news()).toEqual(["New place: Talk"]);
  expect(last()).toMatch(/March 16, 2027 .*has a new place\.\n+Where: 2 New St/);
  await move("23", "3 Park");
  expect(await news()).toEqual(["New place: Talk"]);
  const places = [];
  for (const day of ["01", "08", "15", "22", "29"]) {
    service.setTime(`2027-03-${day}T15:00:10.000Z`);
    expect(await news(0)).toEqual(["Reminder: Talk"]);
    places.push(/Where: (.*)/.exec(last())?.[1]);
  }
  expect(places).toEqual(["1 Old St", "1 Old St", "2 New St", "3 Park", "2 New St"]);
});

test("when the shop moves, booked guests get the new address, unless the owner has entered another location", async () => {
  const place = { location_type: "in-person", location: "1 Old St" };
  const { maya, type, book, news, last, open } = await shopWithMails(place);
  const { url } = (await book("2027-03-04T15:00:00.000Z")).body;
  await book("2027-03-05T15:00:00.000Z");
  await news();
  const [, other] = maya.account.all<{ id: string }>("SELECT id FROM tasks ORDER BY due_at");
  await maya.call("PATCH", `/tasks/${other?.id}`, { location: "At Ruth's" });
  expect(await news()).toEqual(["New place: Site visit"]);
  await maya.call("PATCH", `/meeting-types/${type.id}`, { location: "2 New St" });
  expect(await news()).toEqual(["New place: Site visit"]);
  expect(last()).toContain("\nWhere: 2 New St\n");
  expect((await open(url)).text).toContain("2 New St");
  expect(maya.account.all("SELECT location FROM tasks ORDER BY due_at")).toEqual([
    { location: "2 New St" },
    { location: "At Ruth's" },
  ]);
});

test("a contact who gets an email address later hears of a coming meeting then", async () => {
  const { maya, news, service } = await shopWithMails();
  const add = (first_name: string) => maya.call<Contact>("POST", "/contacts", { first_name });
  const { id } = (await add("Ana")).body.contact;
  const meeting = { kind: "meeting", contact_id: id, reminder_sms_hours: [24] };
  await addEvent(maya, { ...meeting, title: "Talk", due_at: "2027-03-04T15:00:00.000Z" });
  expect(await news()).toEqual([]);
  await maya.call("PATCH", `/contacts/${id}`, { email: "ana@b.test" });
  expect(await news()).toEqual(["Invitation: Talk"]);
  await maya.call("PATCH", `/contacts/${id}`, { email: "ana@c.test" });
  expect(await news()).toEqual([]);
  service.setTime("2027-03-03T15:00:10.000Z");
  expect(await news()).toEqual(["Reminder: Talk"]);
});

test("a contact who gets an email address by an import hears of it, too", async () => {
  const { maya, news } = await shopWithMails();
  const ana = { first_name: "Ana", last_name: "Reyes", phone: "(905) 555-0147" };
  const { id: contact_id } = (await maya.call<Contact>("POST", "/contacts", ana)).body.contact;
  const meeting = { kind: "meeting", contact_id, reminder_sms_hours: [24] };
  await addEvent(maya, { ...meeting, title: "Talk", due_at: "2027-03-04T15:00:00.000Z" });
  expect(await news()).toEqual([]);
  const rows = [{ ...ana, email: "ana@b.test", tags: [], custom_fields: {} }];
  await maya.call("POST", "/import/contacts", { custom_name: "A file", rows });
  expect(await news()).toEqual(["Invitation: Talk"]);
});

test("a booking takes over the guest's corrected address, and a guest who said no gets no reminder", async () => {
  const { maya, book, news, last, open, service } = await shopWithMails({
    reminder_sms_hours: [48, 24],
  });
  const { url } = (await book("2027-03-04T15:00:00.000Z", { email: "ruth@typo.test" })).body;
  await news();
  const ruth = maya.account.get<{ id: string }>("SELECT id FROM contacts");
  const right = { email: "ruth@castellan.test", phone: "+14165550199" };
  await maya.call("PATCH", `/contacts/${ruth?.id}`, right);
  expect(maya.account.get("SELECT email, phone FROM bookings")).toEqual(right);
  expect(await news()).toEqual(["Confirmed: Site visit"]);
  expect(last()).toContain("To: ruth@castellan.test");
  service.setTime("2027-03-02T15:00:10.000Z");
  expect(await news()).toEqual(["Reminder: Site visit"]);
  await open(`${url}/no`, { method: "POST" });
  service.setTime("2027-03-03T15:00:10.000Z");
  expect(await news()).toEqual([]);
});

test("a waiting invitation takes over the contact's new address, and a corrected email isn't texted again", async () => {
  const twilio = await fakeTwilio(() => new Date());
  const found = await shopWithMails({}, twilio.env);
  const { maya, type, book, news, last, service } = found;
  const selected_sids = [...twilio.numbers.values()].map(({ sid }) => sid);
  await maya.call("POST", "/twilio-numbers/connect", { ...twilio.login, selected_sids });
  await book("2027-03-04T18:00:00.000Z", { email: "ruth@typo.test" });
  expect(await news()).toEqual(["Confirmed: Site visit"]);
  const ruth = maya.account.get<{ id: string }>("SELECT id FROM contacts");
  await maya.call("PATCH", `/contacts/${ruth?.id}`, { email: "ruth@castellan.test" });
  expect(await news()).toEqual(["Confirmed: Site visit"]);
  expect(last()).toContain("To: ruth@castellan.test");
  expect(twilio.texts).toHaveLength(1);

  const { env } = service.service;
  const url = env.HALVERY_SMTP_URL;
  env.HALVERY_SMTP_URL = "smtp://127.0.0.1:1";
  const contact_id = await contact(found, "Typo");
  const booking = { contact_id, start_at: "2027-03-04T15:00:00.000Z" };
  await maya.call("POST", `/meeting-types/${type.id}/book`, booking);
  expect(await news()).toEqual([]);
  await maya.call("PATCH", `/contacts/${contact_id}`, { email: "right@b.test" });
  await news();
  env.HALVERY_SMTP_URL = url;
  expect(await news(10)).toEqual(["Confirmed: Site visit"]);
  expect(last()).toContain("To: right@b.test");
});

/** The restore runs in another process, so the service notices its jobs only after some seconds, or after a write. */
async function replaceWithBackup(found: Shop, data: object): Promise<void> {
  await restore(found.maya, { data, mode: "replace", password });
  await contact(found, "Ben");
}

test("for a day after a restore, guests hear only what the owner changes, and then what still differs", async () => {
  const found = await shopWithMails({ reminder_sms_hours: [] });
  const { maya, book, news, last, service } = found;
  const guests = ["Kept", "Noted", "Corrected", "Moved", "Cancelled"];
  const taskOf = new Map<string, string>();
  for (const [i, name] of guests.entries()) {
    const guest = { name, email: `${name.toLowerCase()}@b.test`, phone: `905 555 010${i}` };
    await book(`2027-03-04T${15 + i}:00:00.000Z`, guest);
    const newest = "SELECT task_id FROM bookings WHERE name = ?";
    taskOf.set(name, maya.account.get<{ task_id: string }>(newest, name)?.task_id ?? "");
  }
  await news();
  const patch = (name: string, fields: object) =>
    maya.call("PATCH", `/tasks/${taskOf.get(name)}`, fields);
  const data = await backupOf(maya);
  for (const [i, name] of guests.entries()) {
    const due_at = `2027-03-05T${15 + i}:00:00.000Z`;
    if (name === "Cancelled") await maya.call("DELETE", `/tasks/${taskOf.get(name)}`);
    else if (name !== "Kept") await patch(name, { due_at });
  }
  expect(await news()).toHaveLength(4);

  await replaceWithBackup(found, data);
  expect(await news()).toEqual([]);
  const [task] = maya.account.all<{ description: string }>(
    "SELECT description FROM tasks WHERE kind = 'task'",
  );
  expect(task?.description.split("\n\n").slice(1)).toEqual([
    expect.stringMatching(
      /^Noted, .*expects Friday, March 5, .* 11:00 AM.* has Thursday, March 4, .* 11:00 AM/,
    ),
    expect.stringMatching(/^Corrected, /),
    expect.stringMatching(/^Moved, /),
    expect.stringMatching(/^Cancelled, .*thinks it is cancelled. The calendar has Thursday/),
  ]);
  await patch("Noted", { notes: "Ask about the time" });
  await patch("Corrected", { due_at: "2027-03-05T17:00:00.000Z" });
  expect(await news()).toEqual([]);
  await patch("Moved", { due_at: "2027-03-09T15:00:00.000Z" });
  expect(await news()).toEqual(["New time: Site visit"]);
  expect(last()).toContain("To: moved@b.test");

  // A day later, it is night where these guests are.
  service.setTime(DAY_MS);
  expect(await news()).toEqual([]);
  service.setTime(DAY_MS / 2);
  expect((await news()).sort()).toEqual(["Confirmed: Site visit", "New time: Site visit"]);
  // The backup already has all that guests know.
  await replaceWithBackup(found, await backupOf(maya));
  service.setTime(2 * DAY_MS);
  expect(await news()).toEqual([]);
});

test("if a merged backup brings back a cancelled appointment, its owner has a day to correct that, too", async () => {
  const found = await shopWithMails({ reminder_sms_hours: [] });
  const { maya, book, news, service } = found;
  for (const [i, name] of ["Moved", "Cancelled"].entries()) {
    const guest = { name, email: `${name.toLowerCase()}@b.test`, phone: `905 555 010${i}` };
    await book(`2027-03-04T${15 + i}:00:00.000Z`, guest);
  }
  await news();
  const data = await backupOf(maya);
  const [moved, cancelled] = await found.meetings();
  await maya.call("PATCH", `/tasks/${moved?.id}`, { due_at: "2027-03-05T15:00:00.000Z" });
  await maya.call("DELETE", `/tasks/${cancelled?.id}`);
  expect(await news()).toHaveLength(2);

  await restore(maya, { data, mode: "merge" });
  await contact(found, "Ben");
  expect(await news()).toEqual([]);
  const tasks = maya.account.all<{ description: string }>(
    "SELECT description FROM tasks WHERE kind = 'task'",
  );
  expect(tasks.map(({ description }) => description.split("\n\n").slice(1))).toEqual([
    [expect.stringMatching(/^Cancelled, .*thinks it is cancelled. The calendar has Thursday/)],
  ]);
  service.setTime(1.5 * DAY_MS);
  expect(await news()).toEqual(["Confirmed: Site visit"]);
});

test("after a restore, the owner can correct the dates of a series one by one", async () => {
  const found = await shopWithMails();
  const { maya, news, service } = found;
  const contact_id = await contact(found, "Ana");
  const { body } = await addEvent(maya, {
    ...{ title: "Talk", kind: "meeting", contact_id, reminder_sms_hours: [1] },
    ...{ due_at: "2027-03-10T15:00:00.000Z", recurrence: "weekly" },
  });
  const moveDates = async (...days: string[]) => {
    for (const day of days) {
      const due_at = `2027-03-${day}T15:00:00.000Z`;
      const path = `/tasks/${body.task.id}/materialize`;
      const { task } = (await maya.call<TaskReply>("POST", path, { due_at })).body;
      await maya.call("PATCH", `/tasks/${task.id}`, { due_at: `2027-03-${day}T18:00:00.000Z` });
    }
  };
  await news();
  const data = await backupOf(maya);
  await moveDates("17", "24", "31");
  expect(await news()).toEqual(["New time: Talk"]);
  await replaceWithBackup(found, data);
  for (const day of ["17", "24", "31"]) {
    await moveDates(day);
    expect(await news()).toEqual([]);
  }
  service.setTime(2 * DAY_MS);
  expect(await news()).toEqual([]);
});

test("the guest of a series gets no reminder of a date that an older version gave to another contact", async () => {
  const found = await shopWithMails();
  const { maya, news, service } = found;
  const [ana, ben] = [await contact(found, "Ana"), await contact(found, "Ben")];
  const { body } = await addEvent(maya, {
    ...{ title: "Talk", kind: "meeting", contact_id: ana, reminder_sms_hours: [24] },
    ...{ due_at: "2027-03-03T15:00:00.000Z", recurrence: "weekly" },
  });
  await news();
  const due_at = "2027-03-10T15:00:00.000Z";
  await maya.call("POST", `/tasks/${body.task.id}/materialize`, { due_at });
  maya.account.write((tx) =>
    tx.run("UPDATE tasks SET contact_id = ? WHERE due_at = ?", ben, due_at),
  );
  const reminders = [];
  for (const day of ["02", "09", "16"]) {
    service.setTime(`2027-03-${day}T15:00:10.000Z`);
    reminders.push(await news());
  }
  expect(reminders).toEqual([["Reminder: Talk"], [], ["Reminder: Talk"]]);
});

test("after a restore, the owner hears who expects an appointment that the backup lacks", async () => {
  const found = await shopWithMails();
  const { maya, book, news } = found;
  const data = await backupOf(maya);
  await book("2027-03-05T15:00:00.000Z", { name: "Zoe New", email: "zoe@b.test" });
  expect(await news()).toEqual(["Confirmed: Site visit"]);
  await replaceWithBackup(found, data);
  expect(await news()).toEqual([]);
  expect(maya.account.all("SELECT description FROM tasks")).toEqual([
    {
      description: expect.stringMatching(
        /Zoe New, .*, zoe@b.test: Site visit, Friday, March 5, 2027 at 10:00 AM/,
      ),
    },
  ]);
});

test.each([
  ["days after the backup, the owner of a new computer is asked to check the appointments", 2, 1],
  ["who moves to a new computer at once needs no such task", 0, 0],
])("%s", async (_, days, count) => {
  const { maya, book, service } = await shop();
  await book("2027-03-05T15:00:00.000Z");
  const data = await backupOf(maya);
  service.setTime(days * DAY_MS);
  const computer = await service.signUp("new@shop.test");
  expect((await restore(computer, { data, mode: "replace", password })).status).toBe(200);
  const tasks = computer.account.all<{ title: string }>(
    "SELECT title FROM tasks WHERE kind = 'task'",
  );
  expect(tasks).toEqual(
    Array(count).fill({
      title: "Check your appointments: the backup is from Monday, March 1, 2027",
    }),
  );
});
