import { expect, test, vi } from "vitest";
import type {
  CalendarConnectionReply,
  CalendarSyncReply,
  GoogleCalendarEvent,
} from "../../../domain/api/calendar.ts";
import type { GoogleLink, Task, TaskFields } from "../../../domain/api/tasks.ts";
import { HOUR_MS } from "../../../domain/durations.ts";
import { updateTask } from "../../tasks/tasks.ts";
import { testService } from "../../testing.ts";
import { busyTimes } from "../busy.ts";
import { shop } from "../testing.ts";
import { connectGoogle, type FakeEvent, fakeGoogle } from "./testing.ts";

const LATER = "2027-03-03T10:00:00.000Z";
const at = (time: string) => ({ dateTime: time });
const hour = { start: at("2027-03-03T10:00:00Z"), end: at("2027-03-03T11:00:00Z") };

async function connected() {
  let time = Date.parse("2027-03-01T09:00:00Z");
  const google = await fakeGoogle(() => new Date(time));
  const service = testService({ env: google.env, now: () => new Date(time) });
  const { call, token, account } = await service.signUp();
  const connect = () => connectGoogle(service, token);
  await connect();
  const sync = async () => {
    time += 60_000;
    const reply = await call<CalendarSyncReply>("POST", "/integrations/google-calendar/sync");
    return reply.body;
  };
  await sync();
  const here = async () => {
    const { body } = await call<{ tasks: Task[] }>("GET", "/tasks");
    return body.tasks.map(({ title, due_at }) => [title, due_at]);
  };
  const there = () =>
    [...google.events.values()]
      .filter(({ status }) => status !== "cancelled")
      .map(({ summary, start }) => [summary, start.date ?? start.dateTime]);
  const add = async (fields: TaskFields) =>
    (await call<{ task: Task }>("POST", "/tasks", fields)).body.task;
  const status = async () =>
    (await call<CalendarConnectionReply>("GET", "/integrations/google-calendar")).body;
  const wait = (milliseconds: number) => {
    time += milliseconds;
  };
  const day = { start: Date.parse("2027-03-03"), end: Date.parse("2027-03-04") };
  const busy = () => busyTimes(account, day, time).map(({ title }) => title);
  return { google, account, call, connect, sync, wait, here, there, add, status, busy };
}

test("each side gets what the other one adds, moves or deletes, and no change comes back", async () => {
  const { google, call, sync, here, there, add } = await connected();
  const visit = await add({ title: "Site visit", kind: "event", due_at: LATER });
  const order = await add({ title: "Order oak", due_at: "2027-03-04T15:00:00.000Z" });
  google.put({ id: "theirs", summary: "Dentist", ...hour });
  expect(await sync()).toMatchObject({ inserted: 1 });
  expect(there()).toEqual([
    ["Dentist", "2027-03-03T10:00:00Z"],
    ["Site visit", LATER],
    ["Order oak", "2027-03-04"],
  ]);
  expect(await here()).toContainEqual(["Dentist", LATER]);
  expect(await sync()).toEqual({
    inserted: 0,
    updated: 0,
    deleted: 0,
    ignored: expect.any(Number),
  });

  const copyOf = (title: string) =>
    [...google.events.values()].find(({ summary }) => summary === title) as never as { id: string };
  google.put({
    ...copyOf("Order oak"),
    summary: "Order oak",
    start: { date: "2027-03-05" },
    end: { date: "2027-03-06" },
  });
  google.put({ id: "theirs", summary: "Dentist", ...hour, status: "cancelled" });
  await call("PATCH", `/tasks/${visit.id}`, { title: "Long visit" });
  await call("PATCH", `/tasks/${order.id}`, { is_done: true });
  await sync();
  // The task keeps its time of day on the new date.
  expect(await here()).toEqual(
    expect.arrayContaining([
      ["Long visit", LATER],
      ["Order oak", "2027-03-05T15:00:00.000Z"],
    ]),
  );
  expect(await here()).toHaveLength(2);
  expect(there()).toEqual([
    ["Long visit", LATER],
    ["✓ Order oak", "2027-03-05"],
  ]);

  await call("DELETE", `/tasks/${visit.id}`);
  await call("DELETE", `/tasks/${order.id}?remove_from_google=1`);
  await sync();
  await sync();
  expect(there()).toEqual([["Long visit", LATER]]);
  expect(await here()).toEqual([]);
});

test("an invitation in Google Calendar comes in once the user has accepted it", async () => {
  const { google, sync, here } = await connected();
  for (const responseStatus of ["needsAction", "declined", "accepted"]) {
    expect(await here()).toEqual([]);
    google.put({
      id: "theirs",
      summary: "Board",
      ...hour,
      organizer: { email: "boss@shop.test" },
      attendees: [{ email: "maya@shop.test", self: true, responseStatus }],
    });
    await sync();
  }
  expect(await here()).toEqual([["Board", LATER]]);
});

test("an event without a title gets one only here, and a task doesn't lose its own", async () => {
  const { google, sync, here, there, add } = await connected();
  await add({ title: "Order oak", due_at: "2027-03-04T15:00:00.000Z" });
  google.put({ id: "theirs", summary: "", ...hour });
  await sync();
  const [copy] = [...google.events.values()].filter(({ summary }) => summary === "Order oak");
  google.put({ ...(copy as NonNullable<typeof copy>), summary: "" });
  await sync();
  expect((await here()).map(([title]) => title).sort()).toEqual(["Busy", "Order oak"]);
  expect(there().map(([title]) => title)).toEqual(["", "Order oak"]);
});

test("an event with a time of day can become a whole day", async () => {
  const { call, sync, there, add } = await connected();
  const { id } = await add({ title: "Fair", kind: "event", due_at: LATER });
  await sync();
  await call("PATCH", `/tasks/${id}`, { due_at: "2027-03-05T00:00:00.000Z", end_at: null });
  await sync();
  expect(there()).toEqual([["Fair", "2027-03-05"]]);
});

test("a lost reply doubles nothing, and an emptied calendar deletes nothing here", async () => {
  vi.spyOn(console, "error").mockImplementation(() => {});
  const { google, sync, here, there, add } = await connected();
  await add({ title: "Site visit", kind: "event", due_at: LATER });
  google.breaks = true;
  await sync();
  await sync();
  expect(there()).toEqual([["Site visit", LATER]]);
  google.empty();
  await sync();
  expect(await here()).toEqual([["Site visit", LATER]]);
  expect(there()).toEqual([["Site visit", LATER]]);
});

test("after a lost reply, later changes of the copy still count", async () => {
  vi.spyOn(console, "error").mockImplementation(() => {});
  const { google, call, sync, here, there, add } = await connected();
  for (const isDeleted of [false, true]) {
    google.breaks = true;
    const { id } = await add({ title: "Site visit", kind: "event", due_at: LATER });
    await sync();
    const copy = [...google.events.values()].at(-1) as FakeEvent;
    if (isDeleted) await call("DELETE", `/tasks/${id}?remove_from_google=1`);
    else google.put({ ...copy, summary: "Long visit" });
    await sync();
    await sync();
    expect(await here()).toEqual([["Long visit", LATER]]);
    expect(there()).toEqual([["Long visit", LATER]]);
  }
});

test("when all events have to be read again, only those that were deleted there are deleted here", async () => {
  const { google, sync, here, there, add } = await connected();
  google.put({ id: "theirs", summary: "Dentist", ...hour });
  google.put({ id: "lunch", summary: "Lunch", ...hour });
  await add({ title: "Site visit", kind: "event", due_at: LATER });
  await sync();
  google.put({ id: "theirs", summary: "Dentist", ...hour, status: "cancelled" });
  google.passedOver = "Lunch";
  google.expire();
  await sync();
  expect((await here()).map(([title]) => title).sort()).toEqual(["Lunch", "Site visit"]);
  expect(there().map(([title]) => title)).toEqual(["Lunch", "Site visit"]);
});

test("an entry may move to any time, and if both sides change it, neither change is lost", async () => {
  const { google, call, sync, here, there, add } = await connected();
  google.put({ id: "theirs", summary: "Dentist", ...hour });
  await sync();
  await add({ title: "Site visit", kind: "event", due_at: LATER });
  await sync();
  const { body } = await call<{ tasks: Task[] }>("GET", "/tasks");
  for (const due_at of ["2028-06-01T10:00:00.000Z", "2027-02-20T10:00:00.000Z", LATER]) {
    for (const { id } of body.tasks) await call("PATCH", `/tasks/${id}`, { due_at });
    const event = google.events.get("theirs") as FakeEvent;
    google.put({ ...event, summary: `Dentist ${due_at}` });
    await sync();
    google.expire();
    await sync();
    const expected = [
      [`Dentist ${due_at}`, due_at],
      ["Site visit", due_at],
    ];
    expect((await here()).sort()).toEqual(expected);
    expect(there().sort()).toEqual(expected);
  }
});

test("an event isn't doubled when its entry is restored with its contact, or begins to repeat", async () => {
  const { google, call, sync, there } = await connected();
  google.put({ id: "theirs", summary: "Dentist", ...hour });
  await sync();
  const { body } = await call<{ tasks: Task[] }>("GET", "/tasks");
  const { body: ruth } = await call<{ contact: { id: string } }>("POST", "/contacts", {
    first_name: "Ruth",
  });
  const { id } = body.tasks[0] as Task;
  await call("PATCH", `/tasks/${id}`, { contact_id: ruth.contact.id });
  await call("DELETE", `/contacts/${ruth.contact.id}`);
  await sync();
  await call("POST", "/contacts/restore", { ids: [ruth.contact.id] });
  await sync();
  expect(there()).toHaveLength(1);
  await call("PATCH", `/tasks/${id}`, { recurrence: "weekly" });
  await sync();
  expect(there().filter(([, start]) => start?.startsWith("2027-03-03"))).toHaveLength(1);
});

test("an event without a valid time doesn't stop the others from coming in", async () => {
  const { google, sync, here } = await connected();
  const bad = [
    [at("whenever"), at("later")],
    [{ date: "2027-13-45" }, { date: "2027-13-46" }],
    [hour.end, hour.start],
  ] as const;
  for (const [i, [start, end]] of bad.entries())
    google.put({ id: `${i}`, summary: "?", start, end });
  google.put({ id: "theirs", summary: "Dentist", ...hour });
  expect(await sync()).toMatchObject({ inserted: 1, ignored: 3 });
  expect(await here()).toEqual([["Dentist", LATER]]);
});

test("without a network, a sync returns an error", async () => {
  vi.spyOn(console, "error").mockImplementation(() => {});
  const { google, call, status } = await connected();
  google.env.GOOGLE_API_URL = "http://127.0.0.1:1";
  const message = "Google Calendar can't be reached. It will be tried again.";
  expect(await call("POST", "/integrations/google-calendar/sync")).toMatchObject({
    status: 502,
    body: { message },
  });
  expect(await status()).toMatchObject({ last_sync_error: message, needs_reconnect: false });
});

test("the error names an entry that Google refuses, and the others still go out", async () => {
  vi.spyOn(console, "error").mockImplementation(() => {});
  const { google, sync, there, add, status } = await connected();
  google.refused = "Endless";
  await add({ title: "Endless", kind: "event", due_at: LATER });
  await add({ title: "Site visit", kind: "event", due_at: LATER });
  await sync();
  expect(there()).toEqual([["Site visit", LATER]]);
  expect((await status()).last_sync_error).toContain("“Endless” isn't taken there");
});

test("disconnecting a calendar ends a running sync, and the next calendar gets a token of its own", async () => {
  const { google, call, connect, sync, wait, status } = await connected();
  wait(HOUR_MS);
  const syncing = sync();
  const disconnected = google.asked().then(() => call("DELETE", "/integrations/google-calendar"));
  await Promise.all([syncing, disconnected]);
  expect(await status()).toMatchObject({ connected: false });

  await connect();
  await sync();
  google.accessToken = "another person's";
  await connect();
  await sync();
  expect(google.lastKey).toBe("Bearer another person's");
  // The token became invalid before its time.
  google.accessToken = "fresh";
  await sync();
  expect(await status()).toMatchObject({ needs_reconnect: false, last_sync_error: null });
});

test("a booking gets its Meet link from Google Calendar, also if that takes a moment", async () => {
  const google = await fakeGoogle(() => new Date("2027-03-01T09:00:00Z"));
  const { service, maya, book } = await shop({ location_type: "google-meet" }, google.env);
  await connectGoogle(service, maya.token);
  await book("2027-03-02T15:00:00.000Z");
  await service.service.tick();
  service.setTime(5 * 60_000);
  await service.service.tick();
  expect(maya.account.get("SELECT location, description FROM tasks")).toEqual({
    location: expect.stringMatching(/^https:..meet.test.hv/),
    description: expect.not.stringContaining("Send"),
  });
});

test("the user sees that the sign-in has ended, and after the next one nothing comes in twice", async () => {
  vi.spyOn(console, "error").mockImplementation(() => {});
  const { google, connect, sync, wait, here, there, add, status } = await connected();
  google.put({ id: "theirs", summary: "Dentist", ...hour });
  await sync();
  google.isSignedOut = true;
  wait(HOUR_MS);
  await sync();
  expect(await status()).toMatchObject({
    connected: true,
    needs_reconnect: true,
    last_sync_error: expect.stringContaining("ended the sign-in"),
  });
  await add({ title: "Site visit", kind: "event", due_at: LATER });
  google.isSignedOut = false;
  await connect();
  await sync();
  expect(await status()).toMatchObject({ needs_reconnect: false, last_sync_error: null });
  expect(await here()).toHaveLength(2);
  expect(there()).toHaveLength(2);
});

test("a series goes out date by date, and deleting one date there deletes only this date here", async () => {
  const { google, call, sync, there, add } = await connected();
  await add({ title: "Round", kind: "event", due_at: LATER, recurrence: "weekly" });
  await sync();
  const dates = there().length;
  expect(dates).toBeGreaterThan(10);
  const second = [...google.events.values()].find(({ start }) =>
    start.dateTime?.startsWith("2027-03-10"),
  );
  if (!second) throw new Error("The second date isn't there.");
  google.put({ ...second, status: "cancelled" });
  await sync();
  await sync();
  expect(there()).toHaveLength(dates - 1);
  const { body } = await call<{ tasks: Task[] }>(
    "GET",
    "/tasks?expand=only&from=2027-03-01T00:00:00Z&to=2027-03-20T00:00:00Z",
  );
  expect(body.tasks.map(({ due_at }) => due_at?.slice(0, 10))).toEqual(["2027-03-17"]);
});

test("a restored backup doubles nothing, neither here nor in Google Calendar, also in another account", async () => {
  const { google, call, sync, here, there, add } = await connected();
  google.put({ id: "theirs", summary: "Dentist", ...hour });
  const days = { start: { date: "2027-03-05" }, end: { date: "2027-03-08" } };
  google.put({ id: "days", summary: "Holidays", ...days });
  await add({ title: "Talk", kind: "event", due_at: LATER, recurrence: "weekly" });
  await add({ title: "Order oak", due_at: "2027-03-04T15:00:00.000Z" });
  await sync();
  const [mine, theirs] = [await here(), there()];
  const { body: data } = await call("GET", "/backup/export");
  await call("POST", "/backup/restore", { data, mode: "replace", password: "correct horse" });
  await sync();
  await sync();
  expect([await here(), there()]).toEqual([mine, theirs]);

  for (const connectsFirst of [true, false]) {
    const other = testService({ env: google.env });
    const client = await other.signUp();
    const restore = () => client.call("POST", "/backup/restore", { data, mode: "merge" });
    const syncHere = () => client.call("POST", "/integrations/google-calendar/sync");
    if (!connectsFirst) await restore();
    await connectGoogle(other, client.token);
    await syncHere();
    if (connectsFirst) await restore();
    await syncHere();
    const { body } = await client.call<{ tasks: Task[] }>("GET", "/tasks");
    expect(body.tasks.map(({ title, due_at }) => [title, due_at])).toEqual(mine);
    expect(there()).toEqual(theirs);
  }
});

test("events in an outside calendar block bookings, also after a reset, but tasks and free days don't", async () => {
  const { google, call, sync, add } = await connected();
  await add({ title: "Order oak", due_at: "2027-03-03T00:00:00.000Z" });
  const openToGuests = async () => {
    const type = {
      name: "Visit",
      slug: "visit",
      duration_min: 60,
      availability: { days: [3], start: "09:00", end: "12:00", timezone: "UTC" },
    };
    return (await call<{ id: string }>("POST", "/meeting-types", type)).body.id;
  };
  let type = await openToGuests();
  const slots = async () => {
    const path = `/meeting-types/${type}/slots?from=2027-03-03&to=2027-03-03`;
    return (await call<{ slots: string[] }>("GET", path)).body.slots;
  };
  expect(await slots()).toContain(LATER);
  google.put({ id: "weekly_1", recurringEventId: "weekly", summary: "Choir", ...hour });
  google.put({
    id: "rent",
    summary: "Pay the rent",
    start: { date: "2027-03-03" },
    end: { date: "2027-03-04" },
    transparency: "transparent",
  });
  await sync();
  expect(await slots()).toContain("2027-03-03T09:00:00.000Z");
  expect(await slots()).not.toContain(LATER);
  const { body } = await call<{ events: GoogleCalendarEvent[] }>(
    "GET",
    "/integrations/google-calendar/events?from=2027-03-01&to=2027-03-08",
  );
  expect(body.events.filter(({ is_halvery }) => !is_halvery)).toEqual([
    {
      ...{ id: "weekly_1", summary: "Choir", start: LATER, end: "2027-03-03T11:00:00.000Z" },
      ...{ calendar: "google", html_link: null, is_halvery: false },
    },
  ]);
  const reset = { data: { schema_version: 2 }, mode: "replace", password: "correct horse" };
  await call("POST", "/backup/restore", reset);
  await sync();
  type = await openToGuests();
  expect(await slots()).toEqual(["2027-03-03T09:00:00.000Z", "2027-03-03T11:00:00.000Z"]);
});

const guests = [{ email: "lee@guest.test" }];

test("somebody else's meeting keeps its time, and is deleted here when the user declines it there", async () => {
  const { google, account, call, sync, here, busy } = await connected();
  const invited = (responseStatus: string) => ({
    ...{ id: "theirs", summary: "Board", ...hour, organizer: { email: "boss@shop.test" } },
    attendees: [{ email: "maya@shop.test", self: true, responseStatus }],
  });
  google.put(invited("accepted"));
  await sync();
  const [board] = (await call<{ tasks: Task[] }>("GET", "/tasks")).body.tasks;
  const path = `/tasks/${board?.id}`;
  const later = { due_at: "2027-03-04T10:00:00.000Z" };
  expect(await call("PATCH", path, later)).toMatchObject({
    status: 409,
    body: { message: expect.stringContaining("somebody else's meeting in Google Calendar") },
  });
  expect((await call("PATCH", path, { title: "Board, bring cake" })).status).toBe(200);
  // Older versions didn't store whose meeting it is.
  account.write((tx) => {
    tx.run("UPDATE outside_events SET is_fixed = 0");
    updateTask(tx, `${board?.id}`, later);
  });
  await sync();
  await sync();
  expect(await here()).toEqual([["Board, bring cake", LATER]]);
  expect((await call<{ task: Task }>("GET", "/tasks")).body).toMatchObject({
    tasks: [{ notes: expect.stringContaining("stays at its time") }],
  });
  expect(busy()).toEqual(["Board, bring cake"]);
  google.put(invited("declined"));
  await sync();
  expect([await here(), busy()]).toEqual([[], []]);
  google.put(invited("accepted"));
  await sync();
  expect(await here()).toEqual([["Board", LATER]]);
});

test("a free day is free until it gets a time of day, and then it is busy in Google Calendar, too", async () => {
  const { google, call, sync, busy } = await connected();
  const day = { start: { date: "2027-03-03" }, end: { date: "2027-03-04" } };
  google.put({ id: "theirs", summary: "Market", transparency: "transparent", ...day });
  await sync();
  expect(busy()).toEqual([]);
  const [market] = (await call<{ tasks: Task[] }>("GET", "/tasks")).body.tasks;
  const isFree = async () =>
    (await call<GoogleLink>("GET", `/tasks/${market?.id}/google-link`)).body.is_free;
  expect(await isFree()).toBe(true);
  await call("PATCH", `/tasks/${market?.id}`, { due_at: LATER });
  expect(busy()).toEqual(["Market"]);
  await sync();
  expect(google.events.get("theirs")?.transparency).toBe("opaque");
  await sync();
  expect(busy()).toEqual(["Market"]);
  expect(await isFree()).toBe(false);
});

test("guests in Google Calendar hear only of a new time, a new location or a cancellation", async () => {
  const { google, call, sync, add } = await connected();
  google.put({ id: "theirs", summary: "Talk", ...hour, attendees: guests });
  await add({ title: "Visit", kind: "event", due_at: LATER });
  await sync();
  const { body } = await call<{ tasks: Task[] }>("GET", "/tasks");
  const copy = [...google.events.values()].find(({ summary }) => summary === "Visit") as FakeEvent;
  google.put({ ...copy, attendees: guests });
  await sync();
  const told = async (change: () => Promise<unknown>) => {
    await change();
    await sync();
    await sync();
    return google.told.splice(0).sort();
  };
  const each = (fields: object) => () =>
    Promise.all(body.tasks.map(({ id }) => call("PATCH", `/tasks/${id}`, fields)));
  expect(await told(each({ notes: "Bring samples" }))).toEqual([]);
  expect(await told(each({ location: "2 New St" }))).toEqual(["Talk changed", "Visit changed"]);
  expect(await told(each({ due_at: "2027-03-04T10:00:00.000Z" }))).toHaveLength(2);
  const { body: data } = await call("GET", "/backup/export");
  const restore = { data, mode: "replace", password: "correct horse" };
  expect(await told(() => call("POST", "/backup/restore", restore))).toEqual([]);
  const remove = () =>
    Promise.all(body.tasks.map(({ id }) => call("DELETE", `/tasks/${id}?remove_from_google=1`)));
  expect(await told(remove)).toEqual(["Talk cancelled", "Visit cancelled"]);
});

test("connecting a calendar starts no workflows for its old events, but later ones do", async () => {
  const google = await fakeGoogle(() => new Date("2027-03-01T09:00:00Z"));
  const service = testService({ env: google.env });
  const { call, token, account } = await service.signUp();
  google.put({ id: "theirs", summary: "Dentist", ...hour });
  // An event that Google refuses must not make each sync count as the first.
  google.refused = "Endless";
  await call("POST", "/tasks", { title: "Endless", kind: "event", due_at: LATER });
  await connectGoogle(service, token);
  const created = async () => {
    await call("POST", "/integrations/google-calendar/sync");
    return account.all("SELECT id FROM events WHERE name = 'task.created'").length;
  };
  expect(await created()).toBe(1);
  google.put({ id: "lunch", summary: "Lunch", ...hour });
  expect(await created()).toBe(2);
  expect(account.all("SELECT id FROM tasks")).toHaveLength(3);
  // Events that have moved before the calendar is connected again may have a guest here, who must be told.
  google.put({
    id: "theirs",
    summary: "Dentist",
    start: hour.end,
    end: at("2027-03-03T12:00:00Z"),
  });
  await connectGoogle(service, token);
  await created();
  expect(account.all("SELECT id FROM events WHERE name = 'task.updated'")).toHaveLength(1);
});

test("the copies of a series move to another weekday with it, and keep what was added to them there", async () => {
  const { google, call, sync, add } = await connected();
  const { id } = await add({
    ...{ title: "Round", kind: "event", due_at: LATER, notes: "Bring samples" },
    recurrence: "weekly",
  });
  await sync();
  const copies = () => [...google.events.values()].filter(({ status }) => status !== "cancelled");
  const on = (day: string) => copies().find(({ start }) => start.dateTime?.startsWith(day));
  const [second, third] = ["2027-03-10", "2027-03-17"].map(on) as FakeEvent[] as [
    FakeEvent,
    FakeEvent,
  ];
  google.put({ ...second, attendees: guests });
  google.put({ ...third, description: "Lee comes, too" });
  const count = copies().length;
  const open = { due_at: "2027-03-10T10:00:00.000Z" };
  const { body } = await call<{ task: Task }>("POST", `/tasks/${id}/materialize`, open);
  const path = `/tasks/${body.task.id}?scope=future`;
  // After a week's move, each date takes the day of the next one.
  for (const day of ["2027-03-11", "2027-03-18"]) {
    await call("PATCH", path, { due_at: `${day}T10:00:00.000Z` });
    await sync();
    await sync();
    expect(on(day)).toMatchObject({ id: second.id, attendees: guests });
  }
  expect(on("2027-03-25")).toMatchObject({ id: third.id, description: "Lee comes, too" });
  await call("PATCH", path, { notes: "Bring cake" });
  await sync();
  expect(on("2027-04-01")?.description).toBe("Bring cake");
  // People who are invited there would read it.
  expect(on("2027-03-18")?.description).toBe("Bring samples");
  expect(on("2027-03-25")?.description).toBe("Lee comes, too");
  const dates = copies().map(({ start }) => start.dateTime?.slice(0, 10));
  expect(new Set(dates).size).toBe(dates.length);
  expect(Math.abs(dates.length - count)).toBeLessThan(3);
});
