import { expect, test } from "vitest";
import type {
  BookingsImportReply,
  BookingsPreview,
  MeetingType,
} from "../../domain/api/calendar.ts";
import type { TaskReply } from "../../domain/api/tasks.ts";
import { connectGoogle, fakeGoogle } from "./outside/testing.ts";
import { shop } from "./testing.ts";

test("the user hears when a guest who booked in another program isn't told of a move or deletion", async () => {
  const { maya, meetings, book } = await shop();
  const rows = [
    {
      "Invitee Name": "Ruth Castellan",
      "Invitee Email": "ruth@castellan.test",
      "Event Type Name": "Site Visit",
      "Start Date & Time": "2027-04-01 2:30 pm",
    },
  ];
  await maya.call("POST", "/import/calendly", { rows });
  await book("2027-04-02T15:00:00.000Z", { name: "Ben Ott", email: "ben@ott.test" });
  const told = await Promise.all(
    meetings().map(async ({ id }) => {
      const deleting = { kind: "tasks", ids: [id] };
      const { body } = await maya.call<{ consequences: string[] }>(
        "POST",
        "/consequences",
        deleting,
      );
      const change = async (fields: object) =>
        (await maya.call<TaskReply>("PATCH", `/tasks/${id}`, fields)).body.task.untold_guest;
      const moved = await change({ due_at: "2027-04-05T15:00:00.000Z" });
      return [body.consequences[0]?.slice(0, 43), moved, await change({ title: "Long visit" })];
    }),
  );
  expect(told).toEqual([
    ["The guest booked in another program and hea", "Ruth Castellan", undefined],
    [undefined, undefined, undefined],
  ]);
});

test("bookings of another program are imported once, however often their file is", async () => {
  const { maya, meetings } = await shop();
  const row = (start: string, more = {}) => ({
    "Invitee Name": "Ruth Castellan",
    "Invitee Email": "Ruth@castellan.test",
    "Event Type Name": "Site Visit",
    "Start Date & Time": start,
    "End Date & Time": "",
    Canceled: "false",
    "Question 1": "Where?",
    "Response 1": "Hamilton",
    ...more,
  });
  const rows = [
    row("2027-02-01 10:00 am", {
      "Event Type Name": "Design talk",
      "End Date & Time": "2027-02-01 10:45 am",
    }),
    row("2027-04-01 2:30 pm"),
    row("2027-04-02 2:30 pm", { Canceled: "true" }),
    row("soon"),
  ];
  const { body: preview } = await maya.call<BookingsPreview>("POST", "/import/calendly/preview", {
    rows,
  });
  expect(preview).toMatchObject({
    meeting_types: {
      create: 1,
      existing: 1,
      list: [{ name: "Design talk", duration_min: 45 }, {}],
    },
    contacts: { create: 1, update: 0 },
    meetings: { create: 2, future: 1, past: 1, already: 0, cancelled: 1 },
    bad_rows: [{ row: 5, reason: "no start that can be read" }],
    columns: { start: "Start Date & Time", phone: null, responses: ["Response 1"] },
  });
  expect(meetings()).toEqual([]);

  const run = () => maya.call<BookingsImportReply>("POST", "/import/calendly", { rows });
  expect((await run()).body.done.meetings).toEqual({ created: 2, linked: 0, already: 0 });
  expect((await run()).body.done).toEqual({
    meeting_types_created: 0,
    contacts: { created: 0, updated: 1 },
    meetings: { created: 0, linked: 0, already: 2 },
  });
  expect(meetings().map(({ due_at }) => due_at)).toEqual([
    "2027-02-01T15:00:00.000Z",
    "2027-04-01T18:30:00.000Z",
  ]);
  const { body } = await maya.call<{ meeting_types: MeetingType[] }>("GET", "/meeting-types");
  expect(body.meeting_types[1]).toMatchObject({ is_active: 0, imported_from: "Calendly" });
});

test("bookings that were moved or cancelled there are deleted by the next import, unless they were changed here", async () => {
  const { maya, meetings } = await shop();
  const row = (start: string, Canceled = "no", more = {}) => ({
    ...{ "Event Type Name": "Talk", "Invitee Name": "Ruth", "Start Date & Time": start },
    ...{ Canceled, ...more },
  });
  const days = ["01", "02", "03", "04"].map((day) => `2027-04-${day}T15:00:00.000Z`);
  const [moved = "", noted, twice = "", kept = ""] = days;
  const run = (rows: object[]) => maya.call("POST", "/import/calendly", { rows });
  await run(days.map((day) => row(day)));
  const mine = meetings().find(({ due_at }) => due_at === noted);
  await maya.call("PATCH", `/tasks/${mine?.id}`, { notes: "She comes all the same" });
  const next = "2027-04-09T15:00:00.000Z";
  const rows = [
    ...[moved, noted, twice].map((day) => row(`${day}`, "yes")),
    ...[next, twice, kept].map((day) => row(day)),
  ];
  const { body } = await maya.call<BookingsPreview>("POST", "/import/calendly/preview", { rows });
  expect(body.meetings).toMatchObject({ create: 1, already: 2, cancelled: 2, gone: 1 });
  await run(rows);
  expect(meetings().map(({ due_at }) => due_at)).toEqual([noted, twice, kept, next]);
});

test("a cancelled booking is deleted also after its type was renamed here", async () => {
  const { maya, meetings } = await shop();
  const row = (start: string, Canceled: string) => ({
    ...{ "Event Type Name": "Talk", "Invitee Name": "Ruth" },
    ...{ "Start Date & Time": start, Canceled },
  });
  const [day, next] = ["2027-04-01T15:00:00.000Z", "2027-04-09T15:00:00.000Z"] as const;
  const run = (rows: object[]) => maya.call("POST", "/import/calendly", { rows });
  await run([row(day, "no")]);
  const type = maya.account.get<{ id: string }>("SELECT id FROM meeting_types WHERE name = 'Talk'");
  await maya.call("PATCH", `/meeting-types/${type?.id}`, { name: "First talk" });
  expect(meetings()).toMatchObject([{ title: "First talk — with Ruth" }]);
  await run([row(day, "yes"), row(next, "no")]);
  expect(meetings().map(({ due_at }) => due_at)).toEqual([next]);
});

test("a booking and the event that its program has put into Google Calendar become one meeting", async () => {
  const google = await fakeGoogle(() => new Date("2027-03-01T09:00:00Z"));
  const { service, maya, meetings } = await shop({}, google.env);
  const start = "2027-03-03T10:00:00.000Z";
  const events = (id: string, hour: string) =>
    google.put({
      id,
      summary: "Ruth and Maya",
      start: { dateTime: `2027-03-03T${hour}:00:00Z` },
      end: { dateTime: `2027-03-03T${hour}:30:00Z` },
    });
  events("first", "10");
  await connectGoogle(service, maya.token);
  const sync = () => maya.call("POST", "/integrations/google-calendar/sync");
  await sync();
  const rows = [start, "2027-03-03T12:00:00.000Z"].map((time) => ({
    "Event Type Name": "Talk",
    "Invitee Name": "Ruth",
    "Start Date & Time": time,
  }));
  const { body } = await maya.call<BookingsImportReply>("POST", "/import/calendly", { rows });
  expect(body.done.meetings).toEqual({ created: 1, linked: 1, already: 0 });
  await sync();
  events("second", "12");
  await sync();
  expect(meetings().map(({ title }) => title)).toEqual(["Ruth and Maya", "Talk — with Ruth"]);
  expect([...google.events.values()].map(({ summary }) => summary)).toEqual(
    Array(2).fill("Ruth and Maya"),
  );
});
