import { expect, onTestFinished, test, vi } from "vitest";
import type { GoogleCalendarEvent } from "../../../domain/api/calendar.ts";
import type { Task } from "../../../domain/api/tasks.ts";
import { testService } from "../../testing.ts";
import { busyTimes } from "../busy.ts";
import { shop } from "../testing.ts";
import { connectCalendar } from "./connections.ts";
import { fakeOutlook, type OutlookEvent } from "./outlook-testing.ts";

const delta = "https://graph.microsoft.com/v1.0/me/calendarView/delta";

const tokens = { access_token: "", refresh_token: "a", expires_in: 0, email: null, name: null };

async function connected(answer: (address: string, method?: string) => object | null) {
  vi.stubGlobal("fetch", async (address: string, { method }: RequestInit = {}) => {
    if (address.includes("/token")) return Response.json({ access_token: "open" });
    if (address.endsWith("/calendars")) return Response.json({ value: [] });
    const reply = answer(address, method);
    return Response.json(reply, { status: reply ? 200 : 404 });
  });
  onTestFinished(() => void vi.unstubAllGlobals());
  const service = testService({ env: { MICROSOFT_CLIENT_ID: "halvery" } });
  const { account, call } = await service.signUp();
  account.write((tx) => connectCalendar(tx, service.service, "microsoft", tokens));
  return { account, call, sync: () => call("POST", "/integrations/microsoft-calendar/sync") };
}

test("an event that leaves the period listed by Microsoft isn't deleted here", async () => {
  const event = (day: string) => ({
    id: "theirs",
    subject: "Dentist",
    start: { dateTime: `${day}T10:00:00.0000000` },
    end: { dateTime: `${day}T11:00:00.0000000` },
  });
  const replies: [address: string, reply: object | null][] = [
    [delta, { value: [event("2027-03-03")], "@odata.deltaLink": `${delta}?then=1` }],
    [`${delta}?then=1`, { value: [{ id: "theirs", "@removed": {} }], "@odata.deltaLink": delta }],
    ["/events/theirs", event("2028-06-01")],
    [delta, { value: [{ id: "theirs", "@removed": {} }], "@odata.deltaLink": delta }],
    ["/events/theirs", null],
  ];
  const { call } = await connected((address) => {
    const [expected, reply] = replies.shift() ?? [];
    expect(address).toContain(expected);
    return reply ?? null;
  });
  const dates = async () => {
    await call("POST", "/integrations/microsoft-calendar/sync");
    const { body } = await call<{ tasks: Task[] }>("GET", "/tasks");
    return body.tasks.map(({ due_at }) => due_at?.slice(0, 10));
  };
  expect(await dates()).toEqual(["2027-03-03"]);
  expect(await dates()).toEqual(["2028-06-01"]);
  expect(await dates()).toEqual([]);
});

test("with Outlook alone, events that block bookings show in the calendar, and deleting a task deletes its event", async () => {
  const times = {
    start: { dateTime: "2027-03-03T10:00:00.0000000" },
    end: { dateTime: "2027-03-03T11:00:00.0000000" },
  };
  const invited = { responseStatus: { response: "notResponded" } };
  const value = [
    { id: "own", subject: "Dentist", ...times },
    { id: "weekly", subject: "Choir", type: "occurrence", ...times },
    { id: "asked", subject: "Fair?", isOrganizer: false, ...invited, ...times },
  ];
  const removed: string[] = [];
  const { account, call, sync } = await connected((address, method) => {
    if (method === "DELETE") removed.push(address.split("/").at(-1) ?? "");
    return { value: removed.length > 0 ? [] : value, "@odata.deltaLink": delta };
  });
  await sync();
  const { body } = await call<{ events: GoogleCalendarEvent[] }>(
    "GET",
    "/integrations/google-calendar/events?from=2027-03-01&to=2027-03-08",
  );
  const shown = body.events.filter(({ is_halvery }) => !is_halvery);
  expect(shown.map(({ summary, calendar }) => [summary, calendar])).toEqual([
    ["Choir", "microsoft"],
    ["Fair?", "microsoft"],
  ]);
  const [dentist] = (await call<{ tasks: Task[] }>("GET", "/tasks")).body.tasks;
  expect((await call("GET", `/tasks/${dentist?.id}/google-link`)).body).toEqual({
    ...{ linked: true, organizer_is_you: true, guest_count: 0 },
    calendars: ["microsoft"],
    is_free: false,
  });
  const day = { start: Date.parse("2027-03-03"), end: Date.parse("2027-03-04") };
  const busy = () => busyTimes(account, day, 0).map(({ title }) => title);
  expect(busy().sort()).toEqual(["Choir", "Dentist", "Fair?"]);
  await call("DELETE", `/tasks/${dentist?.id}?remove_from_google=1`);
  await sync();
  expect(removed).toEqual(["own"]);
  expect(busy().sort()).toEqual(["Choir", "Fair?"]);
});

test("a Teams meeting keeps its link, and what its owner has added in Outlook, however long the notes are here", async () => {
  const outlook = await fakeOutlook(() => new Date("2027-03-01T09:00:00Z"));
  const what = { label: "What for?", type: "longtext", required: true };
  const type = { location_type: "teams", intake_questions: [what] };
  const { service, maya, book, meetings } = await shop(type, outlook.env);
  maya.account.write((tx) => connectCalendar(tx, service.service, "microsoft", tokens));
  outlook.lags = true;
  await book("2027-03-02T15:00:00.000Z", { answers: ["Shelves for the hall. ".repeat(20)] });
  await service.service.tick();
  const sync = () => maya.call("POST", "/integrations/microsoft-calendar/sync");
  const note = (notes: string) => maya.call("PATCH", `/tasks/${meetings()[0]?.id}`, { notes });
  await note("She has a dog");
  await sync();
  outlook.lags = false;
  await sync();
  const event = () => [...outlook.events.values()][0] as Required<OutlookEvent>;
  const { body } = event();
  outlook.put({ ...event(), body: { ...body, content: `${body.content}\nBring the samples` } });
  for (const change of [{ due_at: "2027-03-02T16:00:00.000Z" }, { notes: "Second floor" }]) {
    await maya.call("PATCH", `/tasks/${meetings()[0]?.id}`, change);
    await sync();
  }
  expect(event()).toMatchObject({
    start: { dateTime: "2027-03-02T16:00:00.000" },
    onlineMeeting: { joinUrl: "https://teams.test/event0" },
    body: { content: expect.stringMatching(/^What for\?\nShelves.*Bring the samples$/s) },
  });
});

/** Microsoft lists all fields for the series, but hardly any for its dates. */
test("the dates of a series in Outlook block the hours that they really take", async () => {
  const at = (day: number, hour = 10) => ({
    start: { dateTime: `2027-03-0${day}T${hour}:00:00.0000000`, timeZone: "UTC" },
    end: { dateTime: `2027-03-0${day}T${hour + 1}:00:00.0000000`, timeZone: "UTC" },
  });
  const days = (first: number, last: number) => ({
    start: { dateTime: `2027-03-0${first}T00:00:00.0000000`, timeZone: "UTC" },
    end: { dateTime: `2027-03-0${last}T00:00:00.0000000`, timeZone: "UTC" },
  });
  const series = (id: string, subject: string, showAs: string, more: object) => ({
    ...{ id, subject, showAs, type: "seriesMaster", seriesMasterId: null, isAllDay: false },
    ...more,
  });
  const date = (seriesMasterId: string, day: number, times: object) => ({
    ...{ "@odata.type": "#microsoft.graph.event", id: `${seriesMasterId} ${day}` },
    ...{ seriesMasterId, type: "occurrence", ...times },
  });
  const choir = series("choir", "Choir", "busy", at(2));
  const moved = { ...choir, ...date("choir", 3, at(3, 15)), type: "exception" };
  const bins = series("bins", "Bin day", "free", { ...days(2, 3), isAllDay: true });
  const answers = [
    [choir, date("choir", 2, at(2)), moved, date("choir", 4, at(4)), date("bins", 2, days(2, 3))],
    // One date was deleted, and Microsoft just leaves it out.
    [choir, moved, date("choir", 4, at(4))],
    [{ id: "choir", "@removed": { reason: "deleted" } }],
  ];
  const { account, sync } = await connected((address) =>
    address.endsWith("/events/bins")
      ? bins
      : { value: answers.shift(), "@odata.deltaLink": `${delta}?then=${answers.length}` },
  );
  const week = { start: Date.parse("2027-03-01"), end: Date.parse("2027-03-08") };
  const busy = async () => {
    expect((await sync()).status).toBe(200);
    return busyTimes(account, week, 0).map(({ title, start }) => [title, new Date(start).toJSON()]);
  };
  const [tuesday, wednesday, thursday] = ["02T10", "03T15", "04T10"].map((hour) => [
    "Choir",
    `2027-03-${hour}:00:00.000Z`,
  ]);
  expect(await busy()).toEqual([tuesday, wednesday, thursday]);
  expect(await busy()).toEqual([wednesday, thursday]);
  expect(await busy()).toEqual([]);
});
