/** Calendars, bookings and video meetings. */
import type {
  BookingConflict,
  BookingFields,
  BookingSite,
  CalendarConnectionReply,
  CalendarFeedReply,
  CalendarSyncReply,
  GoogleCalendarEvent,
  MeetingType,
  MeetingTypeFields,
  ZoomKeys,
  ZoomStatus,
  ZoomTest,
} from "../../domain/api/calendar.ts";
import type { UserReply } from "../../domain/api/identity.ts";
import type { Change } from "../../domain/changes.ts";
import { forward, group, request } from "../operation.ts";
import type { IpcResult } from "../result.ts";

type BookingResult = IpcResult<{ booking_id: string; message: string | null }> & {
  conflict?: true;
  conflicts?: BookingConflict[];
};

export const meetingTypes = group("meetingTypes", {
  list: request<() => IpcResult<{ items: MeetingType[]; site: BookingSite }>>(),
  create: request<(fields: MeetingTypeFields) => IpcResult<{ item: MeetingType }>>(),
  update:
    request<(id: string, changes: Change<MeetingTypeFields>) => IpcResult<{ item: MeetingType }>>(),
  delete: forward<(id: string) => IpcResult>("DELETE /meeting-types/:id", {
    fallback: "delete failed",
  }),
  /** Changes the user's name in all public links. */
  updateSlug: forward<(slug: string) => IpcResult<Partial<UserReply>>>("PATCH /me {slug}", {
    fallback: "slug update failed",
  }),
  bookFor: request<(id: string, booking: BookingFields) => BookingResult>(),
  /** `from` and `to` are days (`YYYY-MM-DD`). */
  slots: forward<(id: string, from: string, to: string) => IpcResult<{ slots: string[] }>>(
    "GET /meeting-types/:id/slots?from&to",
    { fallback: "could not load the open times" },
  ),
  /** `sender` is "auto", "halvery", or "smtp:" and one of the user's addresses. */
  getEmailSender: forward<() => IpcResult<{ sender: string }>>("GET /meeting-types/email-sender", {
    fallback: "load failed",
  }),
  setEmailSender: forward<(sender: string) => IpcResult<{ sender: string }>>(
    "PUT /meeting-types/email-sender {sender}",
    { fallback: "save failed" },
  ),
});

export const calendarFeed = group("calendar-feed", {
  get: forward<() => CalendarFeedReply>("GET /calendar-feed"),
  /** The former address stops working. */
  create: forward<() => CalendarFeedReply>("POST /calendar-feed"),
  remove: forward<() => CalendarFeedReply>("DELETE /calendar-feed"),
});

const calendarConnection = (path: string) => ({
  status: forward<() => CalendarConnectionReply>(`GET ${path}`),
  /** Opens the sign-in in the browser. */
  connect: request<() => { ok: true }>(),
  syncNow: forward<() => CalendarSyncReply>(`POST ${path}/sync`),
  disconnect: forward<() => unknown>(`DELETE ${path}`),
});

export const googleCalendar = group("google-calendar", {
  ...calendarConnection("/integrations/google-calendar"),
  events: forward<(from: string, to: string) => { events: GoogleCalendarEvent[] }>(
    "GET /integrations/google-calendar/events?from&to",
  ),
});

export const microsoftCalendar = group(
  "microsoft-calendar",
  calendarConnection("/integrations/microsoft-calendar"),
);

export const zoom = group("zoom", {
  status: forward<() => ZoomStatus>("GET /integrations/zoom"),
  /** Checks the keys first. Without a secret, keeps the saved one. */
  save: forward<(keys: ZoomKeys) => ZoomStatus>("PUT /integrations/zoom"),
  test: forward<() => ZoomTest>("POST /integrations/zoom/test"),
  remove: forward<() => unknown>("DELETE /integrations/zoom"),
});
