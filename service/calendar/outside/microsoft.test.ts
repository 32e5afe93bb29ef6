import { expect, onTestFinished, test, vi } from "vitest";
import type { Task } from "../../../domain/api/tasks.ts";
import { testService } from "../../testing.ts";
import { connectCalendar } from "./connections.ts";

test("an event that leaves the time that Microsoft tells of isn't deleted here", async () => {
  const event = (day: string) => ({
    id: "theirs",
    subject: "Dentist",
    start: { dateTime: `${day}T10:00:00.0000000` },
    end: { dateTime: `${day}T11:00:00.0000000` },
  });
  const delta = "https://graph.microsoft.com/v1.0/me/calendarView/delta";
  const replies: [address: string, reply: object | null][] = [
    [delta, { value: [event("2027-03-03")], "@odata.deltaLink": `${delta}?then=1` }],
    [`${delta}?then=1`, { value: [{ id: "theirs", "@removed": {} }], "@odata.deltaLink": delta }],
    ["/events/theirs", event("2028-06-01")],
    [delta, { value: [{ id: "theirs", "@removed": {} }], "@odata.deltaLink": delta }],
    ["/events/theirs", null],
  ];
  vi.stubGlobal("fetch", async (address: string) => {
    if (address.includes("/token")) return Response.json({ access_token: "open" });
    if (address.endsWith("/calendars")) return Response.json({ value: [] });
    const [expected, reply] = replies.shift() ?? [];
    expect(address).toContain(expected);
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
  const dates = async () => {
    await call("POST", "/integrations/microsoft-calendar/sync");
    const { body } = await call<{ tasks: Task[] }>("GET", "/tasks");
    return body.tasks.map(({ due_at }) => due_at?.slice(0, 10));
  };
  expect(await dates()).toEqual(["2027-03-03"]);
  expect(await dates()).toEqual(["2028-06-01"]);
  expect(await dates()).toEqual([]);
});
