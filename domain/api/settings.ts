/** A card on the home screen. The grid has 12 columns. */
export interface DashboardLayoutItem {
  key: string;
  x: number;
  y: number;
  w: number;
  h: number;
}

/** Keys of the sidebar's entries. `more` lists those under "More". */
export interface NavLayout {
  main: string[];
  more: string[];
}

/** Null if the account has none. The default layout is then shown. */
export interface LayoutReply<Layout> {
  layout: Layout | null;
}

/** A value is empty if the user hasn't chosen one. */
export interface Appearance {
  theme: string;
  accent: string;
}

export interface NotificationPrefs {
  off: string[];
}

/** Marks the newest messages that a desktop knows. The desktop sends it back unchanged. */
export interface MessageCursor {
  sms: string;
  email: string;
  /** Missing from older services. */
  calls?: string;
}

export interface NewMessages {
  cursor: MessageCursor;
  sms: { from: string | null; preview: string; thread_key: string }[];
  email: { from: string | null; subject: string | null }[];
  /** Missed calls. */
  calls?: { from: string | null; left_message: 0 | 1 }[];
  /** What guests have done with their bookings. */
  bookings?: { action: "booked" | "booking_rescheduled" | "booking_cancelled"; name: string }[];
  /** Calls that the receptionist has taken. */
  answered?: { from: string | null; summary: string | null }[];
}
