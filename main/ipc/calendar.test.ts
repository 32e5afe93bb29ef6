import { expect, test, vi } from "vitest";
import { clearSessionToken } from "../account/session.ts";
import { registerCalendarHandlers } from "./calendar.ts";
import { loseReplies, testDesktop } from "./testing.ts";

const hours = { days: [1, 2, 3, 4, 5], start: "09:00", end: "17:00", timezone: "UTC" };
const call = { name: "Call", slug: "call", availability: hours };
const booking = {
  start_at: "2027-03-02T10:00:00.000Z",
  name: "Ana",
  phone: "905 555 0111",
  allow_overlap: false,
  location_type: "phone" as const,
  location: "",
};

test("meeting types can be created and booked, and errors are returned instead of thrown", async () => {
  const { api, service } = await testDesktop((endpoint) =>
    registerCalendarHandlers(endpoint, { openExternal: async () => {} }),
  );
  const created = await api.meetingTypes.create(call);
  if (!created.ok) throw new Error(created.message);
  const { id } = created.item;
  expect(await api.meetingTypes.create(call)).toMatchObject({ ok: false, code: "CONFLICT" });
  expect(await api.meetingTypes.list()).toMatchObject({ ok: true, items: [{ id, is_active: 1 }] });
  const slots = () => api.meetingTypes.slots(id, "2027-03-02", "2027-03-02");
  expect(await slots()).toMatchObject({
    ok: true,
    slots: expect.arrayContaining([booking.start_at]),
  });

  expect(await api.meetingTypes.bookFor(id, booking)).toMatchObject({
    ok: true,
    message: expect.stringContaining("Nothing was sent"),
  });
  expect(await api.meetingTypes.bookFor(id, booking)).toMatchObject({
    ok: false,
    conflict: true,
    conflicts: [{ title: "Call — with Ana", start_at: booking.start_at }],
  });
  expect(await api.meetingTypes.updateSlug("maya")).toMatchObject({
    ok: true,
    user: { slug: "maya" },
  });
  expect(await api.meetingTypes.updateSlug("manage")).toMatchObject({ ok: false });

  const refused = Response.json({ error: "CONFLICT", message: "No." }, { status: 409 });
  vi.spyOn(service.service, "fetch").mockResolvedValueOnce(refused);
  expect(await api.meetingTypes.bookFor(id, booking)).toMatchObject({
    conflicts: [],
    message: "No.",
  });
  clearSessionToken();
  expect(await api.meetingTypes.list()).toMatchObject({ ok: false, message: "Not signed in" });
  await expect(api.googleCalendar.connect()).rejects.toThrow(
    "Sign in to your Halvery account first.",
  );
});

test("a booking whose reply was lost is created once, even if it is sent again", async () => {
  const { api, client, service } = await testDesktop((endpoint) =>
    registerCalendarHandlers(endpoint, { openExternal: async () => {} }),
  );
  const created = await api.meetingTypes.create(call);
  if (!created.ok) throw new Error(created.message);
  const { id } = created.item;
  let isAway = true;
  loseReplies(service, ({ url }) => isAway && url.endsWith("/book"));
  expect(await api.meetingTypes.bookFor(id, booking)).toMatchObject({ ok: false, code: "NETWORK" });
  isAway = false;
  expect(await api.meetingTypes.bookFor(id, booking)).toMatchObject({ ok: true });
  expect(client.account.all("SELECT title FROM tasks")).toHaveLength(1);
  // After a reply, the same data counts as a new booking.
  expect(await api.meetingTypes.bookFor(id, booking)).toMatchObject({ conflict: true });
});
