/** Connects the user's default calendar at Microsoft. `MICROSOFT_GRAPH_URL` sets another address. */
import { randomUUID } from "node:crypto";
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
} from "./calendars.ts";

export const MICROSOFT_CALENDAR_SCOPES = ["https://graph.microsoft.com/Calendars.ReadWrite"];

const MICROSOFT = {
  calendar: "Microsoft's calendar",
  failed: "MICROSOFT_FAILED",
  signedOut: "MICROSOFT_SIGNED_OUT",
  signIn: "Microsoft has ended the sign-in. Sign in with Microsoft again.",
} as const;
const PREFER_HEADER = [
  'outlook.timezone="UTC"',
  // Without this, events get a new id when they are moved.
  'IdType="ImmutableId"',
  'outlook.body-content-type="text"',
  // Pages are small, because each event contains its whole text.
  "odata.maxpagesize=100",
].join(", ");

const time = z.object({ dateTime: z.string() });
const event = z.object({
  id: z.string(),
  "@removed": z.unknown().optional(),
  subject: z.string().nullish(),
  body: z.object({ contentType: z.string(), content: z.string().nullish() }).nullish(),
  /** The first 255 characters. */
  bodyPreview: z.string().nullish(),
  location: z.object({ displayName: z.string().nullish() }).nullish(),
  webLink: z.string().nullish(),
  start: time.nullish(),
  end: time.nullish(),
  isAllDay: z.boolean().nullish(),
  isCancelled: z.boolean().nullish(),
  isOrganizer: z.boolean().nullish(),
  showAs: z.string().nullish(),
  type: z.string().nullish(),
  seriesMasterId: z.string().nullish(),
  transactionId: z.string().nullish(),
  lastModifiedDateTime: z.string().nullish(),
  responseStatus: z.object({ response: z.string().nullish() }).nullish(),
  attendees: z.array(z.unknown()).nullish(),
});
type Row = z.infer<typeof event>;
const video = z.object({ onlineMeeting: z.object({ joinUrl: z.url() }).nullish() });
const page = z.object({
  value: z.array(event),
  "@odata.nextLink": z.string().optional(),
  "@odata.deltaLink": z.string().optional(),
});
const calendars = z.object({
  value: z.array(
    z.object({
      isDefaultCalendar: z.boolean().nullish(),
      allowedOnlineMeetingProviders: z.array(z.string()).nullish(),
    }),
  ),
});

export interface MicrosoftCalendar extends OutsideCalendar {
  hasTeams(): Promise<boolean>;
}

export function microsoftCalendar(
  env: Record<string, string | undefined>,
  accessToken: () => Promise<string>,
): MicrosoftCalendar {
  const base = `${env.MICROSOFT_GRAPH_URL ?? "https://graph.microsoft.com"}/v1.0/me`;
  const { ask, read } = calendarRequests(MICROSOFT, accessToken);

  async function call(method: string, address: string, body?: object): Promise<Response> {
    // Addresses of further pages come from outside. Send the access token only to Microsoft.
    if (new URL(address).origin !== new URL(base).origin) {
      throw refuse("MICROSOFT_FAILED", "Microsoft answered with an address that isn't its own.");
    }
    return ask(method, address, body, { prefer: PREFER_HEADER });
  }
  const eventAddress = (id: string) => `${base}/events/${encodeURIComponent(id)}`;

  async function eventWith(id: string): Promise<Row | null> {
    const response = await call("GET", eventAddress(id));
    return response.status === 404 ? null : event.parse(await read(response));
  }

  /** Adds the fields of the series to its dates, because Microsoft lists only id, type, start and end for them. */
  async function withSeriesFields(rows: Row[]): Promise<Row[]> {
    const series = new Map<string, Row | null>(rows.map((row) => [row.id, row]));
    const whole: Row[] = [];
    for (const row of rows) {
      const id = row.seriesMasterId;
      if (id && !series.has(id)) series.set(id, await eventWith(id));
      const master = id ? series.get(id) : undefined;
      // If the series is missing, it was deleted a moment ago.
      if (master !== null) whole.push(master ? mergeWithSeries(master, row) : row);
    }
    return whole;
  }

  return {
    async changes(cursor, { from, to }) {
      const rows: Row[] = [];
      const start = new URLSearchParams({ startDateTime: from, endDateTime: to });
      let address = cursor ?? `${base}/calendarView/delta?${start}`;
      for (;;) {
        const response = await call("GET", address);
        if (response.status === 410) return null;
        const found = page.parse(await read(response));
        rows.push(...found.value);
        const next = found["@odata.nextLink"];
        if (!next) {
          const whole = await withSeriesFields(rows);
          return {
            events: whole.filter((row) => !isGone(row)).map(eventOf),
            gone: [],
            missing: whole.filter(isGone).map(({ id }) => id),
            cursor: found["@odata.deltaLink"] ?? "",
          };
        }
        address = next;
      }
    },

    async create(token, copy) {
      const { notes, isBusy } = copy;
      const body = {
        ...fieldsOf(copy),
        ...(notes && { body: toTextBody(notes) }),
        showAs: isBusy ? "busy" : "free",
      };
      const make = (transactionId: string) =>
        call("POST", `${base}/events`, { ...body, transactionId });
      const first = await make(token);
      // This token belongs to an earlier copy, which was changed or deleted since.
      const isUsed =
        !first.ok && (await first.clone().text()).includes("ErrorDuplicateTransactionId");
      const made = await read(isUsed ? await make(`${token}-${randomUUID()}`) : first);
      return z.object({ id: z.string() }).parse(made).id;
    },

    async change(id, change) {
      const { notes, isBusy } = change;
      const response = await call("PATCH", eventAddress(id), {
        ...fieldsOf(change),
        ...(notes !== undefined && { body: toTextBody(notes ?? "") }),
        ...(isBusy !== undefined && { showAs: isBusy ? "busy" : "free" }),
      });
      if ([403, 404].includes(response.status)) return false;
      await read(response);
      return true;
    },

    async addVideo(id) {
      const body = { isOnlineMeeting: true, onlineMeetingProvider: "teamsForBusiness" };
      const reply = await read(await call("PATCH", eventAddress(id), body));
      return video.parse(reply).onlineMeeting?.joinUrl ?? null;
    },

    async remove(id) {
      const response = await call("DELETE", eventAddress(id));
      if (response.status !== 404) await read(response);
    },

    async find(id) {
      const row = await eventWith(id);
      return row && (isGone(row) ? "deleted" : eventOf(row));
    },

    async hasTeams() {
      const { value } = calendars.parse(await read(await call("GET", `${base}/calendars`)));
      const own = value.find(({ isDefaultCalendar }) => isDefaultCalendar) ?? value[0];
      return own?.allowedOnlineMeetingProviders?.includes("teamsForBusiness") ?? false;
    },
  };
}

const toTextBody = (content: string) => ({ contentType: "text", content });

function fieldsOf({ title, start, end, isAllDay, place }: Entry) {
  const at = (value: string) => ({
    dateTime: isAllDay ? `${value}T00:00:00` : value.replace("Z", ""),
    timeZone: "UTC",
  });
  return {
    subject: title,
    location: { displayName: place ?? "" },
    isAllDay,
    start: at(start),
    end: at(end),
  };
}

function mergeWithSeries(master: Row, date: Row): Row {
  const own = Object.entries(date).filter(([, value]) => value !== null && value !== undefined);
  // The series may be a copy that Halvery made, but its dates are not.
  return { ...master, transactionId: null, ...Object.fromEntries(own), id: date.id };
}

/** If Microsoft sends HTML in spite of the setting, use the plain preview. */
const notesIn = ({ body, bodyPreview }: Row): string | null =>
  (body?.contentType === "text" ? body.content : bodyPreview)?.trim() || null;

const isGone = (row: Row) => row["@removed"] !== undefined || row.isCancelled === true;

function eventOf(row: Row): OutsideEvent {
  const isAllDay = row.isAllDay ?? false;
  const at = (value: z.infer<typeof time> | null | undefined) =>
    timeIn(value ? `${value.dateTime}Z` : "", isAllDay);
  const answer = row.responseStatus?.response ?? "organizer";
  const isOrganizer = row.isOrganizer ?? true;
  return {
    id: row.id,
    token: tokenIn(row.transactionId),
    title: titleIn(row.subject),
    start: at(row.start),
    end: at(row.end),
    isAllDay,
    place: row.location?.displayName || null,
    notes: notesIn(row),
    link: row.webLink ?? null,
    isSeries: row.type === "seriesMaster",
    series: row.seriesMasterId ?? null,
    isBusy: row.showAs !== "free" && answer !== "declined",
    isOwn:
      (isOrganizer || answer === "accepted") && (row.type ?? "singleInstance") === "singleInstance",
    isOrganizer,
    isFixed: !isOrganizer,
    isDeclined: answer === "declined",
    guests: row.attendees?.length ?? 0,
    changedAt: row.lastModifiedDateTime ?? "",
  };
}
