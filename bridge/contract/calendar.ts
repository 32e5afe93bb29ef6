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
import { group, passed, request } from "../operation.ts";
import type { IpcResult } from "../result.ts";

type BookingResult = IpcResult<{ booking_id: string; message: string | null }> & {
  /** Set where something in the calendar is in the way. */
  conflict?: true;
  conflicts?: BookingConflict[];
};

export const meetingTypes = group("meetingTypes", {
  list: request<() => IpcResult<{ items: MeetingType[]; site: BookingSite }>>(),
  create: request<(fields: MeetingTypeFields) => IpcResult<{ item: MeetingType }>>(),
  update:
    request<(id: string, changes: Change<MeetingTypeFields>) => IpcResult<{ item: MeetingType }>>(),
  delete: passed<(id: string) => IpcResult>("DELETE /meeting-types/:id", {
    fallback: "delete failed",
  }),
  /** The user's part of all public links. */
  updateSlug: passed<(slug: string) => IpcResult<Partial<UserReply>>>("PATCH /me {slug}", {
    fallback: "slug update failed",
  }),
  bookFor: request<(id: string, booking: BookingFields) => BookingResult>(),
  /** The open times from one day to another, both `YYYY-MM-DD`. */
  slots: passed<(id: string, from: string, to: string) => IpcResult<{ slots: string[] }>>(
    "GET /meeting-types/:id/slots?from&to",
    { fallback: "could not load the open times" },
  ),
  /** The address that writes to guests: "auto", "halvery", or "smtp:" and one of the user's own. */
  getEmailSender: passed<() => IpcResult<{ sender: string }>>("GET /meeting-types/email-sender", {
    fallback: "load failed",
  }),
  setEmailSender: passed<(sender: string) => IpcResult<{ sender: string }>>(
    "PUT /meeting-types/email-sender {sender}",
    { fallback: "save failed" },
  ),
});

export const calendarFeed = group("calendar-feed", {
  get: passed<() => CalendarFeedReply>("GET /calendar-feed"),
  /** A new address; the one before it ends. */
  create: passed<() => CalendarFeedReply>("POST /calendar-feed"),
  remove: passed<() => CalendarFeedReply>("DELETE /calendar-feed"),
});

/** The same for each calendar that is kept elsewhere. */
const outside = (path: string) => ({
  status: passed<() => CalendarConnectionReply>(`GET ${path}`),
  /** Opens the sign-in there in the browser. */
  connect: request<() => { ok: true }>(),
  syncNow: passed<() => CalendarSyncReply>(`POST ${path}/sync`),
  disconnect: passed<() => unknown>(`DELETE ${path}`),
});

export const googleCalendar = group("google-calendar", {
  ...outside("/integrations/google-calendar"),
  events: passed<(from: string, to: string) => { events: GoogleCalendarEvent[] }>(
    "GET /integrations/google-calendar/events?from&to",
  ),
});

export const microsoftCalendar = group(
  "microsoft-calendar",
  outside("/integrations/microsoft-calendar"),
);

export const zoom = group("zoom", {
  status: passed<() => ZoomStatus>("GET /integrations/zoom"),
  /** Checks the keys with Zoom first. Without a secret the saved one stays. */
  save: passed<(keys: ZoomKeys) => ZoomStatus>("PUT /integrations/zoom"),
  test: passed<() => ZoomTest>("POST /integrations/zoom/test"),
  remove: passed<() => unknown>("DELETE /integrations/zoom"),
});
