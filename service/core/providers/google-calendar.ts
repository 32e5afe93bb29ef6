/**
 * Connects the user's main calendar at Google. `GOOGLE_CLIENT_ID` turns it on, and `GOOGLE_API_URL` sets another
 * address.
 */
import { z } from "zod";
import { refuse } from "../refusal.ts";
import { calendarRequests } from "./calendar-requests.ts";
import {
  type Entry,
  type OutsideCalendar,
  type OutsideEvent,
  timeIn,
  titleIn,
  tokenIn,
  type Window,
} from "./calendars.ts";
import { type OAuthProvider, oauthProvider } from "./oauth.ts";

export const GOOGLE_CALENDAR_SCOPES = ["https://www.googleapis.com/auth/calendar.events"];

type Env = Record<string, string | undefined>;

export function googleForCalendars(env: Env): OAuthProvider | null {
  const { GOOGLE_CLIENT_ID: clientId, GOOGLE_CLIENT_SECRET: clientSecret } = env;
  if (!clientId) return null;
  return oauthProvider({
    name: "Google",
    clientId,
    clientSecret,
    pageAddress: env.GOOGLE_LOGIN_URL ?? "https://accounts.google.com/o/oauth2/v2/auth",
    tokenAddress: env.GOOGLE_TOKEN_URL ?? "https://oauth2.googleapis.com/token",
    identity: ["openid", "email"],
    // Google returns a refresh token for sure only with these.
    page: { access_type: "offline", prompt: "consent" },
    codes: { failed: "GOOGLE_FAILED", signedOut: "GOOGLE_SIGNED_OUT" },
  });
}

const GOOGLE = {
  calendar: "Google Calendar",
  failed: "GOOGLE_FAILED",
  signedOut: "GOOGLE_SIGNED_OUT",
  signIn: "Google has ended the sign-in. Connect Google Calendar again.",
} as const;
const PAGE_SIZE = 2_500;

const time = z.object({ dateTime: z.string().optional(), date: z.string().optional() });
const event = z.object({
  id: z.string(),
  status: z.string().optional(),
  summary: z.string().optional(),
  description: z.string().optional(),
  location: z.string().optional(),
  htmlLink: z.string().optional(),
  start: time.optional(),
  end: time.optional(),
  updated: z.string().optional(),
  transparency: z.string().optional(),
  eventType: z.string().optional(),
  recurringEventId: z.string().optional(),
  guestsCanModify: z.boolean().optional(),
  organizer: z.object({ self: z.boolean().optional() }).optional(),
  attendees: z
    .array(z.object({ self: z.boolean().optional(), responseStatus: z.string().optional() }))
    .optional(),
});
type Row = z.infer<typeof event>;
const video = z.object({
  hangoutLink: z.url().optional(),
  conferenceData: z
    .object({ createRequest: z.object({ status: z.object({ statusCode: z.string() }) }) })
    .optional()
    .catch(undefined),
});
/** Keeps all fields of the guests, because they are sent back. */
const existingEvent = z.object({
  status: z.string().optional(),
  description: z.string().optional(),
  attendees: z.array(z.unknown()).optional(),
});
const page = z.object({
  items: z.array(event).default([]),
  nextPageToken: z.string().optional(),
  nextSyncToken: z.string().optional(),
});

export function googleCalendar(env: Env, accessToken: () => Promise<string>): OutsideCalendar {
  const base = `${env.GOOGLE_API_URL ?? "https://www.googleapis.com"}/calendar/v3/calendars/primary/events`;

  const { ask, read } = calendarRequests(GOOGLE, accessToken);
  const call = (method: string, path: string, body?: object) => ask(method, base + path, body);
  const write = (method: string, path: string, body?: object, isNews = false) =>
    call(method, `${path}?sendUpdates=${isNews ? "all" : "none"}`, body);

  return {
    async changes(cursor, window) {
      const rows: Row[] = [];
      let next: string | undefined;
      for (;;) {
        const query = new URLSearchParams({
          singleEvents: "true",
          maxResults: String(PAGE_SIZE),
          ...(cursor ? { syncToken: cursor } : bounds(window)),
          ...(next && { pageToken: next }),
        });
        const response = await call("GET", `?${query}`);
        if (response.status === 410) return null;
        const found = page.parse(await read(response));
        rows.push(...found.items);
        next = found.nextPageToken;
        if (next) continue;
        return {
          events: rows.filter((row) => !isGone(row)).map(eventOf),
          gone: rows.filter(isGone).map(({ id }) => id),
          missing: [],
          cursor: found.nextSyncToken ?? "",
        };
      }
    },

    async create(token, copy) {
      const body = {
        ...fieldsOf(copy),
        id: token,
        description: copy.notes ?? undefined,
        transparency: copy.isBusy ? "opaque" : "transparent",
      };
      const response = await write("POST", "", body);
      if (response.status !== 409) {
        await read(response);
        return token;
      }
      // The event exists already: its creation got no reply, or it was deleted since. If it was deleted, invite its
      // guests again.
      const { status, ...existing } = existingEvent.parse(
        await read(await call("GET", `/${token}`)),
      );
      const again = { ...body, ...(existing.attendees && existing), status: "confirmed" };
      await read(await write("PUT", `/${token}`, again, status === "cancelled"));
      return token;
    },

    async change(id, change) {
      const path = `/${encodeURIComponent(id)}`;
      const { notes, isBusy, isNews } = change;
      const more = {
        ...(notes !== undefined && { description: notes ?? "" }),
        ...(isBusy !== undefined && { transparency: isBusy ? "opaque" : "transparent" }),
      };
      const changed = await write("PATCH", path, { ...fieldsOf(change), ...more }, isNews);
      // Google refuses a change between a whole day and a time if the old fields aren't cleared.
      const response =
        changed.status === 400
          ? await write("PATCH", path, { ...withOtherKindCleared(change), ...more }, isNews)
          : changed;
      if ([403, 404, 410].includes(response.status) && !(await isRateLimited(response)))
        return false;
      await read(response);
      return true;
    },

    async addVideo(id, token) {
      const path = `/${encodeURIComponent(id)}?sendUpdates=none&conferenceDataVersion=1`;
      const createRequest = {
        requestId: token,
        conferenceSolutionKey: { type: "hangoutsMeet" },
      };
      const reply = await read(await call("PATCH", path, { conferenceData: { createRequest } }));
      const { hangoutLink, conferenceData } = video.parse(reply);
      // Another try with the same token makes no second meeting.
      if (!hangoutLink && conferenceData?.createRequest.status.statusCode === "pending") {
        throw refuse("GOOGLE_FAILED", "Google is still making the link to this meeting.");
      }
      return hangoutLink ?? null;
    },

    async remove(id) {
      const response = await write("DELETE", `/${encodeURIComponent(id)}`, undefined, true);
      if (![404, 410].includes(response.status)) await read(response);
    },

    async find(id) {
      const response = await call("GET", `/${encodeURIComponent(id)}`);
      if ([404, 410].includes(response.status)) return null;
      const row = event.parse(await read(response));
      return isGone(row) ? "deleted" : eventOf(row);
    },
  };
}

const bounds = ({ from, to }: Window) => ({ timeMin: from, timeMax: to });

/** Google uses the same status for "too many requests" and "not allowed". */
async function isRateLimited(response: Response): Promise<boolean> {
  return response.status === 403 && /rateLimit/i.test(await response.clone().text());
}

function fieldsOf({ title, start, end, isAllDay, place }: Entry) {
  const at = (value: string) => (isAllDay ? { date: value } : { dateTime: value });
  return { summary: title, location: place ?? "", start: at(start), end: at(end) };
}

/** Clears the fields of the other kind, date or time. */
function withOtherKindCleared(entry: Entry) {
  const { start, end, ...fields } = fieldsOf(entry);
  const other = entry.isAllDay ? { dateTime: null } : { date: null };
  return { ...fields, start: { ...start, ...other }, end: { ...end, ...other } };
}

const isGone = ({ status }: Row) => status === "cancelled";

function eventOf(row: Row): OutsideEvent {
  const isAllDay = row.start?.date !== undefined;
  const at = (value: z.infer<typeof time> | undefined) =>
    timeIn(value?.date ?? value?.dateTime ?? "", isAllDay);
  const answer = row.attendees?.find((guest) => guest.self)?.responseStatus;
  // Google leaves out fields that are false.
  const isOrganizer = !row.organizer || row.organizer.self === true;
  const isTaken = isOrganizer || answer === "accepted";
  return {
    id: row.id,
    token: tokenIn(row.id),
    title: titleIn(row.summary),
    start: at(row.start),
    end: at(row.end),
    isAllDay,
    place: row.location || null,
    notes: row.description || null,
    link: row.htmlLink ?? null,
    // Google lists each date of a series by itself, even deleted ones.
    isSeries: false,
    series: null,
    isBusy: row.transparency !== "transparent" && answer !== "declined",
    isOwn:
      isTaken &&
      answer !== "declined" &&
      !row.recurringEventId &&
      (row.eventType ?? "default") === "default",
    isOrganizer,
    isFixed: !isOrganizer && !row.guestsCanModify,
    isDeclined: answer === "declined",
    guests: row.attendees?.filter((guest) => !guest.self).length ?? 0,
    changedAt: row.updated ?? "",
  };
}
