/** What the desktop and the account service say to each other about the home screen. */

/** A count for each of the last 30 days, today last, and the sum of the last seven. */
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
  /** The name of its pipeline. Those of one stand together. */
  pipeline: string;
  color: string | null;
  count: number;
  value_cents: number;
}

/** An open deal without a change for longer has gone quiet. */
export const STALE_DEAL_DAYS = 30;

/** A conversation in which the other side spoke last, and the user hasn't read it yet. */
export interface WaitingReply {
  kind: "sms" | "email";
  /** The key or id of the conversation. */
  thread: string;
  /** A name, or else the number or address; null when even that is unknown. */
  who: string | null;
  /** The beginning of a text, the subject of an e-mail. */
  what: string | null;
  at: string;
}

/** As much of a text as a card has room for, and a letter more: so the card knows that it goes on. */
export const LONGEST_TEXT_SHOWN = 110;

/** Something that doesn't come in any more, or isn't answered, until the user mends it. */
export interface Stopped {
  what: string;
  why: string;
  /** Of the settings, where it can be mended. */
  section: string;
  /** Texts or mails may wait that nobody here knows of. */
  isMessages?: boolean;
}

export interface DashboardFigures {
  stopped: Stopped[];
  contact_count: number;
  /** The stages in which a deal is neither won nor lost, in their order. */
  open_stages: StageFigures[];
  open_count: number;
  quiet_count: number;
  won_count: number;
  won_cents: number;
  /** Newest first. */
  replies: WaitingReply[];
  unread_texts: number;
  summary: DashboardSummary;
}
