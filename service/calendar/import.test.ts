import { expect, test } from "vitest";
import type {
  BookingsImportReply,
  BookingsPreview,
  MeetingType,
} from "../../domain/api/calendar.ts";
import { shop } from "./testing.ts";

test("bookings of another program come in once, however often their file does", async () => {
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
