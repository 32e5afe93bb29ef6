/** Calendars, bookings and video meetings. */
import type {
  BookingConflict,
  BookingFields,
  GoogleCalendarEvent,
  GoogleCalendarStatus,
  MeetingType,
} from "../../domain/api/calendar.ts";
import { group, later } from "../operation.ts";
import type { IpcResult } from "../result.ts";

type BookingResult = IpcResult<{ booking_id: string; message: string | null }> & {
  /** Set where something in the calendar is in the way. */
  conflict?: true;
  conflicts?: BookingConflict[];
};

export const meetingTypes = group("meetingTypes", {
  list: later<() => IpcResult<{ items: MeetingType[] }>>(),
  create: later(),
  update: later(),
  delete: later(),
  updateSlug: later(),
  bookFor: later<(id: string, booking: BookingFields) => BookingResult>(),
  /** The open times from one day to another, both `YYYY-MM-DD`. */
  slots: later<(id: string, from: string, to: string) => IpcResult<{ slots: string[] }>>(),
  getEmailSender: later(),
  setEmailSender: later(),
});

export const calendarFeed = group("calendar-feed", {
  get: later(),
  create: later(),
  remove: later(),
});

export const googleCalendar = group("google-calendar", {
  status: later<() => GoogleCalendarStatus>(),
  connect: later(),
  syncNow: later(),
  disconnect: later(),
  events: later<(from: string, to: string) => { events: GoogleCalendarEvent[] }>(),
});

export const microsoftCalendar = group("microsoft-calendar", {
  status: later(),
  connect: later(),
  syncNow: later(),
  disconnect: later(),
});

export const zoom = group("zoom", {
  status: later(),
  save: later(),
  test: later(),
  remove: later(),
});
