import { expect, test } from "vitest";
import type { Task } from "../../../domain/api/tasks.ts";
import { HOUR_MS } from "../../../domain/durations.ts";
import { mailServer, shop } from "../testing.ts";
import { timeWithZone } from "../times.ts";
import { connectCalendar } from "./connections.ts";
import { fakeOutlook, type OutlookEvent } from "./outlook-testing.ts";
import { connectGoogle, type FakeEvent, fakeGoogle } from "./testing.ts";

const later = (time: string | null, hours: number) =>
  new Date(Date.parse(time ?? "") + hours * HOUR_MS).toISOString();

/** A shop with calendars at Google and Microsoft, a mail server, and one clock for all. */
async function busyShop() {
  let time = Date.parse("2027-03-01T09:00:00Z");
  const now = () => new Date(time);
  const [google, outlook, mails] = [
    await fakeGoogle(now),
    await fakeOutlook(now),
    await mailServer(),
  ];
  const env = { ...google.env, ...outlook.env, HALVERY_SMTP_URL: mails.url };
  const found = await shop({ location_type: "in-person", location: "1 Old St" }, env);
  const { service, maya } = found;
  await connectGoogle(service, maya.token);
  const tokens = { access_token: "", refresh_token: "a", expires_in: 0, email: null, name: null };
  maya.account.write((tx) => connectCalendar(tx, service.service, "microsoft", tokens));
  return {
    ...found,
    google,
    outlook,
    async settle() {
      for (let minute = 0; minute < 8; minute++) {
        time += 60_000;
        service.setTime(now().toISOString());
        await service.service.tick();
        for (const provider of ["google", "microsoft"]) {
          await maya.call("POST", `/integrations/${provider}-calendar/sync`);
        }
      }
    },
  };
}

test("the shop, its guests and two outside calendars each change half of a month's meetings, and all end with the same times and locations", async () => {
  const { service, maya, type, book, open, google, outlook, settle } = await busyShop();
  const urls = new Map<string, string>();
  for (let day = 2; day <= 28; day++) {
    const start = `2027-03-${String(day).padStart(2, "0")}T15:00:00.000Z`;
    const guest = {
      name: `Guest ${day}`,
      email: `guest${day}@b.test`,
      phone: `905 555 01${day + 10}`,
    };
    const { status, body } = await book(start, guest);
    // Weekends can't be booked.
    if (status === 201) urls.set(guest.name, body.url);
  }
  await settle();
  const { tasks } = (await maya.call<{ tasks: Task[] }>("GET", "/tasks")).body;
  const half = (n: number) => tasks.filter((_, i) => [n, (n + 1) % 4].includes(i % 4));

  const byGuests = async ({ contact_name, due_at }: Task) => {
    const { pathname } = new URL(urls.get(contact_name ?? "") ?? "");
    const moved = { start_at: later(due_at, 3), timezone: "Europe/Berlin" };
    expect((await service.call("POST", pathname, moved)).status).toBe(200);
  };
  const inGoogle = ({ title, due_at }: Task) => {
    const event = [...google.events.values()].find(({ summary }) => summary === title) as FakeEvent;
    const [start, end] = [1, 2].map((hours) => ({ dateTime: later(due_at, hours) }));
    google.put({ ...event, start: start ?? {}, end: end ?? {} });
  };
  const inOutlook = ({ title }: Task) => {
    const event = [...outlook.events.values()].find(({ subject }) => subject === title);
    outlook.put({ ...(event as OutlookEvent), location: { displayName: "At the guest's" } });
  };
  for (const task of half(0)) {
    await maya.call("PATCH", `/tasks/${task.id}`, { due_at: later(task.due_at, 1) });
  }
  for (const task of half(1)) await byGuests(task);
  for (const task of half(2)) inGoogle(task);
  for (const task of half(3)) inOutlook(task);
  await maya.call("PATCH", `/meeting-types/${type.id}`, { location: "2 New St" });
  await settle();

  const present = (await maya.call<{ tasks: Task[] }>("GET", "/tasks")).body.tasks;
  const agreed = present.map(({ title, due_at, location }) => [title, due_at, location]).sort();
  expect(agreed).toHaveLength(urls.size);
  expect(new Set(agreed.map(([, , place]) => place))).toEqual(
    new Set(["2 New St", "At the guest's"]),
  );
  const googles = [...google.events.values()].map(({ summary, start, location }) => {
    return [summary, later(start.dateTime ?? "", 0), location];
  });
  const outlooks = [...outlook.events.values()].map(({ subject, start, location }) => {
    return [subject, later(`${start.dateTime}Z`, 0), location?.displayName];
  });
  expect(googles.sort()).toEqual(agreed);
  expect(outlooks.sort()).toEqual(agreed);
  for (const { contact_name, due_at, location } of present) {
    const page = (await open(urls.get(contact_name ?? "") ?? "")).text;
    expect(page).toContain(`datetime="${due_at}"`);
    const told = maya.account.get<{ text: string; zone: string }>(
      `SELECT m.body_text AS text, b.timezone AS zone FROM email_messages m
       JOIN bookings b ON m.to_json LIKE '%' || b.email || '%' WHERE b.name = ? ORDER BY m.rowid DESC`,
      contact_name,
    );
    expect(told?.text).toContain(timeWithZone(maya.account, told?.zone ?? "", due_at ?? ""));
    expect(told?.text).toContain(`Where: ${location}`);
  }
});
