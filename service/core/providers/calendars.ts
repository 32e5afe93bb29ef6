/** The common interface of calendar providers. */
import { createHash } from "node:crypto";

/** The fields that exist on both sides. */
export interface Entry {
  title: string;
  /** ISO times, or dates for whole days. The end date isn't included. */
  start: string;
  end: string;
  isAllDay: boolean;
  place: string | null;
}

/** The fields of a new copy at the provider. */
export interface NewCopy extends Entry {
  notes: string | null;
  /** The user can't be booked at this time. */
  isBusy: boolean;
}

/** Fields that are missing stay as they are. */
export interface Change extends Entry, Partial<Pick<NewCopy, "notes" | "isBusy">> {
  /** Sends an update to the event's guests. Microsoft always sends one. */
  isNews: boolean;
}

export interface OutsideEvent extends NewCopy {
  id: string;
  /** Set if Halvery made this copy. */
  token: string | null;
  link: string | null;
  /** True for the event that describes a series. It takes no time itself, and all dates of the series come with it. */
  isSeries: boolean;
  /** For a date of a series, the id of the series. */
  series: string | null;
  /** The user organizes the event or has accepted it, so it is imported. Dates of a series are not imported. */
  isOwn: boolean;
  /** The user can delete the event for everybody. */
  isOrganizer: boolean;
  /** Only somebody else can change its time. */
  isFixed: boolean;
  isDeclined: boolean;
  guests: number;
  changedAt: string;
}

export interface Changes {
  events: OutsideEvent[];
  gone: string[];
  /** Ids of events that were deleted or moved out of the window. */
  missing: string[];
  /** Pass it to the next call. */
  cursor: string;
}

export interface Window {
  from: string;
  to: string;
}

export interface OutsideCalendar {
  /** Returns all events of the window, or the changes since the cursor. Null if the cursor has expired. */
  changes(cursor: string | null, window: Window): Promise<Changes | null>;
  /** Returns the id at the provider. Calling it twice with one token makes only one event. */
  create(token: string, copy: NewCopy): Promise<string>;
  /** Returns false if the event no longer exists, or the user can't change it. */
  change(id: string, change: Change): Promise<boolean>;
  remove(id: string): Promise<void>;
  /** Returns null if there is no event with this id. */
  find(id: string): Promise<OutsideEvent | "deleted" | null>;
  /** Adds a video meeting to the event, only once for each token. Returns null if the calendar can't make one. */
  addVideo(id: string, token: string): Promise<string | null>;
}

/** For events without a title, because entries here need one. */
export const UNTITLED = "Busy";

export const titleIn = (text: string | null | undefined): string =>
  text?.trim().slice(0, 1_000) || UNTITLED;

/** Returns a time in the format of `Entry`, or an empty text if it isn't valid. */
export function timeIn(text: string, isAllDay: boolean): string {
  const time = new Date(isAllDay ? text.slice(0, 10) : text);
  if (Number.isNaN(time.getTime())) return "";
  return isAllDay ? time.toISOString().slice(0, 10) : time.toISOString();
}

/**
 * Makes the token by which a copy is recognized on both sides. Google uses it as an id, which allows only digits and
 * the letters a to v.
 */
export const tokenFor = (account: string, entry: string): string =>
  `hv${createHash("sha1").update(`${account} ${entry}`).digest("hex")}`;

/** Finds the token in a provider's id. A text after it makes later copies of the same entry unique. */
export const tokenIn = (text: string | null | undefined): string | null =>
  /^(hv[0-9a-f]{40})(-|$)/.exec(text ?? "")?.[1] ?? null;
