/** Calendars, bookings and video meetings. */
import { group, later } from "../operation.ts";

export const meetingTypes = group("meetingTypes", {
  list: later(),
  create: later(),
  update: later(),
  delete: later(),
  updateSlug: later(),
  bookFor: later(),
  slots: later(),
  getEmailSender: later(),
  setEmailSender: later(),
});

export const calendarFeed = group("calendar-feed", {
  get: later(),
  create: later(),
  remove: later(),
});

export const googleCalendar = group("google-calendar", {
  status: later(),
  connect: later(),
  syncNow: later(),
  disconnect: later(),
  events: later(),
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
