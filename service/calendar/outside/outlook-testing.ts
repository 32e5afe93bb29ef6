/** An Outlook calendar that keeps its events, for tests. */
import type { AddressInfo } from "node:net";
import { serve } from "@hono/node-server";
import { Hono } from "hono";
import { onTestFinished } from "vitest";

interface Time {
  dateTime: string;
}

export interface OutlookEvent {
  id: string;
  subject: string;
  start: Time;
  end: Time;
  isAllDay?: boolean;
  location?: { displayName: string };
  transactionId?: string;
  body?: { contentType: string; content: string };
  onlineMeeting?: { joinUrl: string } | null;
}

/** Microsoft adds this below the notes. Writing notes without it turns the online meeting off. */
const JOIN = "\r\n________\r\nMicrosoft Teams meeting";

type Known = OutlookEvent & { version: number; isGone?: boolean; lastModifiedDateTime: string };

export async function fakeOutlook(now: () => Date) {
  let version = 0;
  const events = new Map<string, Known>();
  /** Changes an event, as a person would in Outlook. */
  const put = (event: OutlookEvent & { isGone?: boolean }) => {
    const known = {
      ...event,
      bodyPreview: event.body?.content.slice(0, 255),
      lastModifiedDateTime: now().toISOString(),
      version: ++version,
    };
    events.set(event.id, known);
    return known;
  };
  function change(event: Known, changes: Partial<OutlookEvent> & { isOnlineMeeting?: boolean }) {
    const { body = { contentType: "text", content: "" }, onlineMeeting } = { ...event, ...changes };
    if (changes.isOnlineMeeting) {
      const content = body.content + JOIN;
      const joinUrl = `https://teams.test/${event.id}`;
      return put({ ...event, body: { ...body, content }, onlineMeeting: { joinUrl } });
    }
    const isOnline = onlineMeeting && body.content.includes(JOIN);
    return put({ ...event, ...changes, onlineMeeting: isOnline ? onlineMeeting : null });
  }
  /** If `lags` is true, the calendar accepts changes, but doesn't list them yet. */
  const fake = { events, put, lags: false };
  const app = new Hono();
  app.post("/token", (c) => c.json({ access_token: "open", refresh_token: "again" }));
  const me = "/v1.0/me";
  app.get(`${me}/calendars`, (c) => c.json({ value: [] }));
  app.get(`${me}/calendarView/delta`, (c) => {
    const since = Number(c.req.query("since") ?? 0);
    const changed = [...events.values()].filter((event) => event.version > since && !fake.lags);
    const { origin } = new URL(c.req.url);
    return c.json({
      value: changed
        .filter(({ isGone }) => since || !isGone)
        .map((event) => (event.isGone ? { id: event.id, "@removed": {} } : event)),
      "@odata.deltaLink": `${origin}${me}/calendarView/delta?since=${fake.lags ? since : version}`,
    });
  });
  app.post(`${me}/events`, async (c) => {
    const event = await c.req.json<OutlookEvent>();
    return c.json(put({ ...event, id: `event${events.size}` }), 201);
  });
  app.all(`${me}/events/:id`, async (c) => {
    const event = events.get(c.req.param("id"));
    if (!event || event.isGone) return c.json({}, 404);
    if (c.req.method === "GET") return c.json(event);
    if (c.req.method === "PATCH") return c.json(change(event, await c.req.json()));
    put({ ...event, isGone: true });
    return c.body(null, 204);
  });
  const server = serve({ fetch: app.fetch, port: 0, hostname: "127.0.0.1" });
  onTestFinished(() => void server.close());
  await new Promise((resolve) => server.once("listening", resolve));
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  return Object.assign(fake, {
    env: {
      MICROSOFT_CLIENT_ID: "halvery",
      MICROSOFT_LOGIN_URL: address,
      MICROSOFT_GRAPH_URL: address,
    },
  });
}
