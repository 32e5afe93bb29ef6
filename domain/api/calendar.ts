/** What the desktop and the account service tell each other about bookable meetings and outside calendars. */

export type MeetingLocation =
  "video" | "google-meet" | "zoom" | "teams" | "phone" | "in-person" | "custom";

/** A kind of meeting that people can book. */
export interface MeetingType {
  id: string;
  name: string;
  /** The last part of its public address. */
  slug: string;
  /** Shown to who books. */
  description: string | null;
  duration_min: number;
  /** Kept free between meetings. */
  buffer_min: number;
  /** Nobody books closer to the present, … */
  min_notice_hours: number;
  /** … nor further ahead. */
  max_advance_days: number;
  availability: Availability;
  location_type: MeetingLocation | null;
  /** Null for video meetings that are made with each booking. */
  location: string | null;
  /** Hours before the start, the largest first. */
  reminder_sms_hours: number[];
  /** Of a contact that a booking creates; null for the account's default. */
  status_id: string | null;
  intake_questions: IntakeQuestion[];
  /** 0 while it is paused. */
  is_active: 0 | 1;
  /** The program that it was imported from, until somebody has looked it through and turned it on. */
  imported_from: string | null;
}

/** Times are like "09:00". An end that isn't after its start is on the next day. */
export interface Hours {
  start: string;
  end: string;
}

/** When a meeting type can be booked. */
export interface Availability extends Hours {
  /** From 0, Sunday. */
  days: number[];
  /** In which its hours and days are meant. */
  timezone: string;
  /** Further hours on each of the days. */
  extra_windows?: Hours[];
  overrides?: DateOverride[];
}

/** Other hours on one date, or without times a day off. */
export interface DateOverride extends Partial<Hours> {
  date: string;
}

export const ANSWER_TYPES = ["text", "longtext", "email", "phone"] as const;

export interface IntakeQuestion {
  label: string;
  type: (typeof ANSWER_TYPES)[number];
  required: boolean;
}

/** What is written; what is left out stays as it is. */
export type MeetingTypeFields = Partial<
  Omit<MeetingType, "id" | "is_active" | "imported_from"> & { is_active: boolean }
>;

export interface MeetingTypesReply {
  meeting_types: MeetingType[];
  site: BookingSite;
}

/** From where the pages of the service can be opened. */
export type Reach = "everybody" | "this network" | "this computer";

/** Where people book, and what reaches them. */
export interface BookingSite {
  /** Without a slash at the end. */
  base_url: string;
  reach: Reach;
  /** Whether anybody sends confirmations and reminders. */
  sends_mail: boolean;
  /** The address of the service's own mails; null without a mail server. */
  own_sender: string | null;
}

/** A private address at which calendar programs read the account's meetings and events; null without one. */
export interface CalendarFeedReply {
  url: string | null;
  reach: Reach;
}

/** What an import of bookings from another program would do. */
export interface BookingsPreview {
  meeting_types: {
    create: number;
    existing: number;
    list: { name: string; duration_min: number; bookings: number }[];
  };
  contacts: { create: number; update: number };
  meetings: {
    create: number;
    /** Joined to events that an outside calendar had brought in. */
    link: number;
    future: number;
    past: number;
    already: number;
    cancelled: number;
    /** Brought in before, and cancelled there since; not told by older services. */
    gone?: number;
  };
  bad_rows_total: number;
  bad_rows: { row: number; reason: string }[];
  /** In which the times were read. */
  timezone: string;
  sample_times: string[];
  /** The column chosen for each role. */
  columns: Record<BookingColumn, string | null> & { responses: string[] };
}

export type BookingColumn =
  "event_type" | "start" | "end" | "invitee_name" | "email" | "phone" | "location" | "canceled";

export interface BookingsImportReply {
  done: {
    meeting_types_created: number;
    contacts: { created: number; updated: number };
    meetings: { created: number; linked: number; already: number };
  };
}

/** The open times of a meeting type. */
export interface SlotsReply {
  slots: string[];
}

/** A booking that the user makes for somebody: a contact, or a new person by name. */
export interface BookingFields {
  start_at: string;
  contact_id?: string;
  name?: string;
  email?: string;
  phone?: string;
  /** Also over something that is in the calendar already. */
  allow_overlap: boolean;
  location_type: MeetingLocation;
  location: string;
}

export interface BookingReply {
  booking_id: string;
  /** What was sent to whom, or that nothing was. */
  confirmation_message: string | null;
}

/** What is in the way of a booking. */
export interface BookingConflict {
  title: string;
  start_at: string;
}

/** How a calendar at Google or Microsoft is connected. */
export interface CalendarConnectionReply {
  /** The service is set up for it. */
  configured: boolean;
  connected: boolean;
  email: string | null;
  last_sync_at: string | null;
  last_sync_error: string | null;
  /** The sign-in there has ended. */
  needs_reconnect: boolean;
  /** Meetings there can get a Teams link. */
  teams_available: boolean;
}

/** What came in. */
export interface CalendarSyncReply {
  inserted: number;
  updated: number;
  deleted: number;
  /** Events that only show in the calendar. */
  ignored: number;
}

/** The calendars that entries may also stand in. */
export type OutsideCalendarName = "google" | "microsoft";

/** An event of a connected calendar, whichever it is. */
export interface GoogleCalendarEvent {
  id: string;
  summary: string;
  start: string | null;
  /** Of whole days the midnight after the last one. */
  end?: string | null;
  calendar?: OutsideCalendarName;
  /** Its page there. */
  html_link: string | null;
  /** A copy of one of the account's own tasks. */
  is_halvery: boolean;
}

/** The user's own Zoom account, in which bookings get their meetings. */
export interface ZoomStatus {
  connected: boolean;
  account_id: string | null;
  client_id: string | null;
  /** The address of whom meetings are scheduled as. */
  zoom_user: string | null;
  zoom_user_name: string | null;
  /** What went wrong when Zoom was asked last. */
  last_error: string | null;
}

export interface ZoomKeys {
  account_id: string;
  client_id: string;
  client_secret?: string;
  zoom_user: string;
}

export type ZoomTest =
  { ok: true; zoom_user_name: string | null; email: string } | { ok: false; message: string };
