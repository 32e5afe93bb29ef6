/** What the desktop and the account service tell each other about bookable meetings and outside calendars. */

export type MeetingLocation =
  "video" | "google-meet" | "zoom" | "teams" | "phone" | "in-person" | "custom";

/** A kind of meeting that people can book. */
export interface MeetingType {
  id: string;
  name: string;
  duration_min: number;
  location_type: MeetingLocation | null;
  /** Null for video meetings that are made with each booking. */
  location: string | null;
  /** 0 while it is paused. */
  is_active: 0 | 1;
  availability: {
    /** From 0, Sunday. */
    days: number[];
    /** In which its hours and days are meant. */
    timezone: string;
  };
}

export interface MeetingTypesReply {
  meeting_types: MeetingType[];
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

export interface GoogleCalendarStatus {
  connected: boolean;
  google_email?: string | null;
  calendar_id?: string | null;
  /** Seconds since 1970. */
  last_sync_at?: number | null;
  last_sync_error?: string | null;
}

/** An event of the connected calendar. */
export interface GoogleCalendarEvent {
  id: string;
  summary: string;
  start: string | null;
  /** Its page there. */
  html_link: string | null;
  /** A copy of one of the account's own tasks. */
  is_halvery: boolean;
}
