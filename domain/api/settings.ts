/** What the desktop and the account service say to each other about layouts, the look and notices. */

/** A card on the 12 columns of the home screen, in whole columns and rows. */
export interface DashboardLayoutItem {
  key: string;
  x: number;
  y: number;
  w: number;
  h: number;
}

/** Entries of the sidebar by their keys: those that always show, and those under "More". */
export interface NavLayout {
  main: string[];
  more: string[];
}

/** Null: the account has none, and the default shows. */
export interface LayoutReply<Layout> {
  layout: Layout | null;
}

/** Each is empty while the account has made no choice. */
export interface Appearance {
  theme: string;
  accent: string;
}

/** The kinds of notification that are switched off. */
export interface NotificationPrefs {
  off: string[];
}

/** How far a desktop has been told of new messages; it hands the cursor back as it came. */
export interface MessageCursor {
  sms: string;
  email: string;
  /** Left out by services from before there were calls. */
  calls?: string;
}

export interface NewMessages {
  cursor: MessageCursor;
  sms: { from: string | null; preview: string; thread_key: string }[];
  email: { from: string | null; subject: string | null }[];
  /** That nobody took. */
  calls?: { from: string | null; left_message: 0 | 1 }[];
  /** What guests did with meetings. */
  bookings?: { action: "booked" | "booking_rescheduled" | "booking_cancelled"; name: string }[];
  /** Calls that the receptionist took. */
  answered?: { from: string | null; summary: string | null }[];
}
