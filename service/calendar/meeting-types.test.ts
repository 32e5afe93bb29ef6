import { expect, test } from "vitest";
import { testService } from "../testing.ts";
import { addEvent, HOURS, shop, visit } from "./testing.ts";

test("open times leave out busy times, with the buffer, the minimum notice and the last day", async () => {
  const { maya, slots, book } = await shop({
    buffer_min: 30,
    min_notice_hours: 24,
    max_advance_days: 7,
    availability: {
      ...HOURS,
      end: "12:00",
      extra_windows: [{ start: "22:00", end: "01:00" }],
      overrides: [{ date: "2027-03-04" }, { date: "2027-03-06", start: "10:00", end: "11:00" }],
    },
  });
  const clocks = async (day: string) => (await slots(day)).map((slot) => slot.slice(8, 16));
  expect(await clocks("2027-03-01")).toEqual([]);
  // Toronto is five hours behind UTC. Hours after midnight belong to the next day.
  expect(await clocks("2027-03-02")).toEqual([
    "02T14:00",
    "02T14:30",
    "02T15:00",
    "02T15:30",
    "02T16:00",
    "03T03:00",
    "03T03:30",
    "03T04:00",
    "03T04:30",
  ]);
  expect(await clocks("2027-03-04")).toEqual(["04T05:00"]);
  expect(await clocks("2027-03-06")).toEqual(["06T05:00", "06T15:00"]);
  expect(await slots("2027-03-09", "2027-04-09")).toEqual([]);
  expect(await slots("0001-01-01", "9999-12-31")).toEqual(await slots("2027-03-01", "2027-03-08"));

  // An event every Friday at 10, and one all day on Wednesday.
  await addEvent(maya, {
    due_at: "2027-02-26T15:00:00.000Z",
    end_at: "2027-02-26T15:30:00.000Z",
    recurrence: "weekly",
  });
  await addEvent(maya, { due_at: "2027-03-03T05:00:00.000Z" });
  expect(await clocks("2027-03-03")).toEqual([]);
  expect(await clocks("2027-03-05")).toEqual([
    "05T16:00",
    "06T03:00",
    "06T03:30",
    "06T04:00",
    "06T04:30",
  ]);
  expect((await book("2027-03-03T15:00:00.000Z")).status).toBe(409);
  // The time is open, but no booking begins at this minute.
  expect((await book("2027-03-08T15:10:00.000Z")).status).toBe(409);
});

test("in the week when the clocks change, the hours stay those of the shop's local time", async () => {
  const { slots } = await shop({
    availability: { ...HOURS, days: [0, 1, 6], start: "00:00", end: "04:00" },
  });
  const firstAndCount = async (day: string) => {
    const found = await slots(day);
    return [found[0]?.slice(11, 16), found.at(-1)?.slice(11, 16), found.length];
  };
  expect(await firstAndCount("2027-03-13")).toEqual(["05:00", "08:00", 7]);
  // The hour from 2 to 3 is skipped.
  expect(await firstAndCount("2027-03-14")).toEqual(["05:00", "07:00", 5]);
  expect(await firstAndCount("2027-03-15")).toEqual(["04:00", "07:00", 7]);
});

test.each([
  [{ slug: "Site visit!" }, "Slug must be 1-32 lowercase letters/numbers/dashes."],
  [{ slug: "site-visit" }, 'Another meeting type has the URL slug "site-visit" already.'],
  [{ availability: { ...HOURS, days: [] } }, "Availability days needs at least one day."],
  [{ availability: { ...HOURS, end: "09:00" } }, /start and end at the same time\.$/],
  [{ availability: { ...HOURS, timezone: "Toronto" } }, /is not a time zone/],
  [
    { availability: { ...HOURS, overrides: [{ date: "2027-03-04", start: "09:00" }] } },
    /Give 2027-03-04 both a start and an end time\.$/,
  ],
])("a meeting type with invalid fields is refused: %j", async (fields, message) => {
  const { maya } = await shop();
  const { body } = await maya.call("POST", "/meeting-types", { ...visit, slug: "new", ...fields });
  expect(body.message).toEqual(expect.stringMatching(message));
});

test("a first meeting type can be booked at once, at an address that no one else has", async () => {
  const service = testService();
  const rows = [{ "Event Type Name": "Site visit", Start: "2027-03-01 10:00", Name: "Ruth" }];
  for (const slug of ["moller-sons", "moller-sons-2"]) {
    const client = await service.signUp();
    await client.call("PATCH", "/me", { company_name: "Möller & Sons" });
    if (slug.endsWith("2")) {
      await client.call("POST", "/import/calendly", { rows });
      const { id } = client.account.get<{ id: string }>("SELECT id FROM meeting_types") ?? {};
      await client.call("PATCH", `/meeting-types/${id}`, { is_active: true });
    } else await client.call("POST", "/meeting-types", visit);
    const { body } = await client.call("GET", "/me");
    expect(body).toMatchObject({ user: { slug } });
    const page = await service.service.fetch(
      new Request(`http://localhost/book/${slug}/site-visit`),
    );
    expect(page.status).toBe(200);
  }
});

test("former addresses stay valid after a rename, and nobody else can take them", async () => {
  const service = testService();
  const client = await service.signUp();
  const made = await client.call<{ id: string }>("POST", "/meeting-types", visit);
  await client.call("PATCH", "/me", { slug: "oak" });
  await client.call("PATCH", "/me", { slug: "oak-and-sons" });
  await client.call("PATCH", `/meeting-types/${made.body.id}`, { slug: "visit" });
  for (const path of ["oak/site-visit", "Oak/visit", "oak-and-sons/site-visit"]) {
    const page = await service.service.fetch(new Request(`http://localhost/book/${path}`));
    expect(page.status, path).toBe(200);
  }
  const other = await service.signUp();
  expect((await other.call("PATCH", "/me", { slug: "oak" })).status).toBe(409);
  expect((await client.call("PATCH", "/me", { slug: "oak" })).status).toBe(200);
});
