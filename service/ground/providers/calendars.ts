/** Calendars kept elsewhere, each behind the same few calls. */
import { createHash } from "node:crypto";

/** What both sides hold of an entry. */
export interface Entry {
  title: string;
  /** Instants as ISO text; of a whole day dates, the last one not included. */
  start: string;
  end: string;
  isAllDay: boolean;
  place: string | null;
}

/** What a copy begins with there. */
export interface NewCopy extends Entry {
  notes: string | null;
  /** Nobody can be booked meanwhile. */
  isBusy: boolean;
}

/** What isn't named stays as it is there. */
export interface Change extends Entry, Partial<Pick<NewCopy, "notes" | "isBusy">> {
  /** The guests whom the event has there are written to. Microsoft does so in any case. */
  isNews: boolean;
}

export interface OutsideEvent extends NewCopy {
  id: string;
  /** Of a copy that Halvery made. */
  token: string | null;
  /** Its page there. */
  link: string | null;
  /** Stands for a series: it takes no time itself, and comes together with all dates that the series has. */
  isSeries: boolean;
  /** Of a date, the id of the event that stands for its series. */
  series: string | null;
  /** Belongs to the user alone, or the user said yes: it comes into Halvery. Dates of a series there don't. */
  isOwn: boolean;
  /** The user may delete it for everybody. */
  isOrganizer: boolean;
  /** Only somebody else can move it. */
  isFixed: boolean;
  /** The user has said no. */
  isDeclined: boolean;
  guests: number;
  changedAt: string;
}

export interface Changes {
  events: OutsideEvent[];
  /** The ids of those that were deleted. */
  gone: string[];
  /** The ids of those that were deleted, or are no longer in the window. */
  missing: string[];
  /** To be asked with next time. */
  cursor: string;
}

export interface Window {
  from: string;
  to: string;
}

export interface OutsideCalendar {
  /** All events of the window, or what changed since the cursor; null when that is too long ago. */
  changes(cursor: string | null, window: Window): Promise<Changes | null>;
  /** Answers the id that it has there. Made twice with one token, it is there once. */
  create(token: string, copy: NewCopy): Promise<string>;
  /** False when it is no longer there, or isn't the user's to change. */
  change(id: string, change: Change): Promise<boolean>;
  /** Guests hear of it. */
  remove(id: string): Promise<void>;
  /** Null when there is none of that id. */
  find(id: string): Promise<OutsideEvent | "deleted" | null>;
  /** Gives the event a video meeting of its own, once; null where the calendar makes none. */
  addVideo(id: string, token: string): Promise<string | null>;
}

/** Of an event without a title, which no entry here can do without. */
export const UNTITLED = "Busy";

export const titleIn = (text: string | null | undefined): string =>
  text?.trim().slice(0, 1_000) || UNTITLED;

/** A time as `Entry` holds it; empty for a text that is none. */
export function timeIn(text: string, isAllDay: boolean): string {
  const time = new Date(isAllDay ? text.slice(0, 10) : text);
  if (Number.isNaN(time.getTime())) return "";
  return isAllDay ? time.toISOString().slice(0, 10) : time.toISOString();
}

/** The name that a copy has on both sides. Google takes it as an id: letters to v, and digits. */
export const tokenFor = (account: string, entry: string): string =>
  `hv${createHash("sha1").update(`${account} ${entry}`).digest("hex")}`;

/** What follows it tells a copy from one before. */
export const tokenIn = (text: string | null | undefined): string | null =>
  /^(hv[0-9a-f]{40})(-|$)/.exec(text ?? "")?.[1] ?? null;
