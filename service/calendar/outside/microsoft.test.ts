import { expect, onTestFinished, test, vi } from "vitest";
import type { GoogleCalendarEvent } from "../../../domain/api/calendar.ts";
import type { Task } from "../../../domain/api/tasks.ts";
import { testService } from "../../testing.ts";
import { busyTimes } from "../busy.ts";
import { connectCalendar } from "./connections.ts";

const delta = "https://graph.microsoft.com/v1.0/me/calendarView/delta";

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
  const tokens = {
    access_token: "",
    refresh_token: "again",
    expires_in: 0,
    email: null,
    name: null,
  };
  account.write((tx) => connectCalendar(tx, service.service, "microsoft", tokens));
  return { account, call, sync: () => call("POST", "/integrations/microsoft-calendar/sync") };
}

test("an event that leaves the time that Microsoft tells of isn't deleted here", async () => {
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

test("with Outlook alone, what keeps guests from booking shows in the calendar, and a deletion takes its copy along", async () => {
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
  });
  const day = { start: Date.parse("2027-03-03"), end: Date.parse("2027-03-04") };
  const busy = () => busyTimes(account, day, 0).map(({ title }) => title);
  expect(busy().sort()).toEqual(["Choir", "Dentist", "Fair?"]);
  await call("DELETE", `/tasks/${dentist?.id}?remove_from_google=1`);
  await sync();
  expect(removed).toEqual(["own"]);
  expect(busy().sort()).toEqual(["Choir", "Fair?"]);
});
