/** Counts of the last 30 days, with today at the end, and the sum of the last seven. */
export interface DaySeries {
  series_30d: number[];
  delta_7d: number;
}

export interface DashboardSummary {
  contacts: DaySeries;
  open_deals: DaySeries;
  won_deals: DaySeries;
  messages: DaySeries;
}

export interface StageFigures {
  id: string;
  name: string;
  /** The name of the stage's pipeline. The stages of a pipeline follow each other. */
  pipeline: string;
  color: string | null;
  count: number;
  value_cents: number;
}

/** An open deal counts as stale after this many days without a change. */
export const STALE_DEAL_DAYS = 30;

/** A conversation that the user hasn't read yet, and in which the other person wrote last. */
export interface WaitingReply {
  kind: "sms" | "email";
  /** The key or id of the conversation. */
  thread: string;
  /** A name, otherwise the number or address. Null if all are unknown. */
  who: string | null;
  /** The start of a text message, or the subject of an email. */
  what: string | null;
  at: string;
}

/**
 * A voicemail, or what a caller has left with Ilvy. It waits until somebody has played or opened it, or called back.
 */
export interface CallerMessage {
  kind: "voicemail" | "ilvy";
  /** The id of the call. */
  id: string;
  /** A name, otherwise the number. Null if the caller hides it. */
  who: string | null;
  /** The start of the transcript or of Ilvy's summary, if there is one. */
  what: string | null;
  at: string;
}

/**
 * The longest text that a card shows. The service sends one character more, so that the card knows whether to add "…".
 */
export const MAX_PREVIEW_LENGTH = 110;

/** A connection, campaign, workflow or webhook that no longer works until the user fixes it. */
export interface StoppedConnection {
  what: string;
  why: string;
  /** The section of the settings where the user can fix it. */
  section: string;
  /** The page to open instead of the settings. Older desktops only know `section`. */
  page?: { path: string; label: string };
  /** New texts or emails may be waiting at the provider. */
  isMessages?: boolean;
}

export interface DashboardFigures {
  stopped: StoppedConnection[];
  contact_count: number;
  open_stages: StageFigures[];
  open_count: number;
  quiet_count: number;
  won_count: number;
  won_cents: number;
  /** Newest first. */
  replies: WaitingReply[];
  /** Newest first. Missing from older services. */
  caller_messages?: CallerMessage[];
  unread_texts: number;
  /** Also true for emails that need no reply, such as automatic ones. Missing from older services. */
  has_unread_emails?: boolean;
  summary: DashboardSummary;
}
