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
import { group, request } from "../operation.ts";
import type { IpcResult } from "../result.ts";

type BookingResult = IpcResult<{ booking_id: string; message: string | null }> & {
  /** Set where something in the calendar is in the way. */
  conflict?: true;
  conflicts?: BookingConflict[];
};

export const meetingTypes = group("meetingTypes", {
  list: request<() => IpcResult<{ items: MeetingType[]; site: BookingSite }>>(),
  create: request<(fields: MeetingTypeFields) => IpcResult<{ item: MeetingType }>>(),
  update: request<(id: string, changes: MeetingTypeFields) => IpcResult<{ item: MeetingType }>>(),
  delete: request<(id: string) => IpcResult>(),
  /** The user's part of all public links. */
  updateSlug: request<(slug: string) => IpcResult<Partial<UserReply>>>(),
  bookFor: request<(id: string, booking: BookingFields) => BookingResult>(),
  /** The open times from one day to another, both `YYYY-MM-DD`. */
  slots: request<(id: string, from: string, to: string) => IpcResult<{ slots: string[] }>>(),
  /** The address that writes to guests: "auto", "halvery", or "smtp:" and one of the user's own. */
  getEmailSender: request<() => IpcResult<{ sender: string }>>(),
  setEmailSender: request<(sender: string) => IpcResult<{ sender: string }>>(),
});

export const calendarFeed = group("calendar-feed", {
  get: request<() => CalendarFeedReply>(),
  /** A new address; the one before it ends. */
  create: request<() => CalendarFeedReply>(),
  remove: request<() => CalendarFeedReply>(),
});

/** The same for each calendar that is kept elsewhere. */
const outside = () => ({
  status: request<() => CalendarConnectionReply>(),
  /** Opens the sign-in there in the browser. */
  connect: request<() => { ok: true }>(),
  syncNow: request<() => CalendarSyncReply>(),
  disconnect: request<() => unknown>(),
});

export const googleCalendar = group("google-calendar", {
  ...outside(),
  events: request<(from: string, to: string) => { events: GoogleCalendarEvent[] }>(),
});

export const microsoftCalendar = group("microsoft-calendar", outside());

export const zoom = group("zoom", {
  status: request<() => ZoomStatus>(),
  /** Checks the keys with Zoom first. Without a secret the saved one stays. */
  save: request<(keys: ZoomKeys) => ZoomStatus>(),
  test: request<() => ZoomTest>(),
  remove: request<() => unknown>(),
});
