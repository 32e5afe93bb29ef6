export type MeetingLocation =
  "video" | "google-meet" | "zoom" | "teams" | "phone" | "in-person" | "custom";

/** A kind of meeting that people can book. */
export interface MeetingType {
  id: string;
  name: string;
  /** The last part of the address of its booking page. */
  slug: string;
  description: string | null;
  duration_min: number;
  /** Time that stays free between two meetings. */
  buffer_min: number;
  /** How long before its start a meeting can be booked at the latest. */
  min_notice_hours: number;
  /** How far ahead a meeting can be booked. */
  max_advance_days: number;
  availability: Availability;
  location_type: MeetingLocation | null;
  /** Null for video meetings, because each booking gets a link of its own. */
  location: string | null;
  /** Hours before the start, largest first. */
  reminder_sms_hours: number[];
  /** The status of contacts that a booking creates. Null for the account's default. */
  status_id: string | null;
  intake_questions: IntakeQuestion[];
  /** 0 while bookings are paused. */
  is_active: 0 | 1;
  /**
   * The program from which it was imported. Null once the user has turned the meeting type on, and so has checked it.
   */
  imported_from: string | null;
}

/** Times are like "09:00". An end that isn't after the start is on the next day. */
export interface Hours {
  start: string;
  end: string;
}

export interface Availability extends Hours {
  /** 0 is Sunday. */
  days: number[];
  timezone: string;
  /** More hours on each of the days. */
  extra_windows?: Hours[];
  overrides?: DateOverride[];
}

/** Other hours on one date. Without times, nobody can book on that date. */
export interface DateOverride extends Partial<Hours> {
  date: string;
}

export const ANSWER_TYPES = ["text", "longtext", "email", "phone"] as const;

export interface IntakeQuestion {
  label: string;
  type: (typeof ANSWER_TYPES)[number];
  required: boolean;
}

/** Missing values stay unchanged. */
export type MeetingTypeFields = Partial<
  Omit<MeetingType, "id" | "is_active" | "imported_from"> & { is_active: boolean }
>;

export interface MeetingTypesReply {
  meeting_types: MeetingType[];
  site: BookingSite;
}

/** From where the pages of the service can be opened. */
export type Reach = "everybody" | "this network" | "this computer";

/** Where people book, and whether emails reach them. */
export interface BookingSite {
  /** Has no slash at the end. */
  base_url: string;
  reach: Reach;
  /** Whether confirmations and reminders can be sent. */
  sends_mail: boolean;
  /** The address from which the service sends its own emails. Null when the service has no mail server. */
  own_sender: string | null;
}

/** A secret address where calendar programs read the account's meetings and events. Null when the feed is off. */
export interface CalendarFeedReply {
  url: string | null;
  reach: Reach;
}

export interface BookingsPreview {
  meeting_types: {
    create: number;
    existing: number;
    list: { name: string; duration_min: number; bookings: number }[];
  };
  contacts: { create: number; update: number };
  meetings: {
    create: number;
    /** Meetings that are linked to events which a connected calendar has brought in before. */
    link: number;
    future: number;
    past: number;
    already: number;
    cancelled: number;
    /** Meetings of an earlier import that were cancelled in the other program since. Older services leave it out. */
    gone?: number;
  };
  bad_rows_total: number;
  bad_rows: { row: number; reason: string }[];
  /** The time zone in which the times were read. */
  timezone: string;
  sample_times: string[];
  /** The column of the file for each value. */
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

export interface SlotsReply {
  slots: string[];
}

/** A booking that the user enters for somebody: an existing contact, or a new person by name. */
export interface BookingFields {
  start_at: string;
  contact_id?: string;
  name?: string;
  email?: string;
  phone?: string;
  /** Allows the booking although the calendar has something else at that time. */
  allow_overlap: boolean;
  location_type: MeetingLocation;
  location: string;
}

export interface BookingReply {
  booking_id: string;
  /** Says which messages were sent to whom, or that none was. */
  confirmation_message: string | null;
}

/** An entry of the calendar at the same time as the booking. */
export interface BookingConflict {
  title: string;
  start_at: string;
}

export interface CalendarConnectionReply {
  /** Whether the service has the keys for it. */
  configured: boolean;
  connected: boolean;
  email: string | null;
  last_sync_at: string | null;
  last_sync_error: string | null;
  /** The sign-in has expired, so the user has to connect again. */
  needs_reconnect: boolean;
  /** Whether new meetings can get a Teams link. */
  teams_available: boolean;
}

/** How many events were changed here. */
export interface CalendarSyncReply {
  inserted: number;
  updated: number;
  deleted: number;
  /** Events that changed no entry here. Some of them are only shown in the calendar. */
  ignored: number;
}

/** The connected calendars that can hold copies of the account's entries. */
export type OutsideCalendarName = "google" | "microsoft";

/** Also used for events of Microsoft calendars. */
export interface GoogleCalendarEvent {
  id: string;
  summary: string;
  start: string | null;
  /** For whole days, the midnight after the last day. */
  end?: string | null;
  calendar?: OutsideCalendarName;
  html_link: string | null;
  /** Whether the event is a copy of one of the account's own tasks. */
  is_halvery: boolean;
}

/** The user's own Zoom account, which creates the meetings of bookings. */
export interface ZoomStatus {
  connected: boolean;
  account_id: string | null;
  client_id: string | null;
  /** The email address of the Zoom user who hosts the meetings. */
  zoom_user: string | null;
  zoom_user_name: string | null;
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
