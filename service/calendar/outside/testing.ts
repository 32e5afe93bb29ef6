/** A Google calendar that keeps its events, for tests. */
import type { AddressInfo } from "node:net";
import { setImmediate } from "node:timers/promises";
import { serve } from "@hono/node-server";
import { Hono } from "hono";
import { onTestFinished } from "vitest";
import { confirmConnection, type TestService } from "../../testing.ts";

interface Time {
  date?: string | null;
  dateTime?: string | null;
}

export interface FakeEvent {
  id: string;
  status?: string;
  summary: string;
  start: Time;
  end: Time;
  updated?: string;
  recurringEventId?: string;
  transparency?: string;
  description?: string;
  location?: string;
  organizer?: object;
  attendees?: object[];
  conferenceData?: object;
  hangoutLink?: string;
}

export interface FakeGoogle {
  env: Record<string, string>;
  events: Map<string, FakeEvent & { version: number }>;
  /** The emails that its guests got: the title of an event, and what became of it. */
  told: string[];
  /** Changes an event, as a person would in Google Calendar. */
  put(event: FakeEvent): void;
  /** Makes former cursors invalid. */
  expire(): void;
  /** Deletes all events, as if the calendar was created anew. */
  empty(): void;
  /** If true, stores the next event, but the reply is lost. */
  breaks: boolean;
  /** Lists leave out the event with this title, because it was just changed. */
  passedOver?: string;
  /** The event with this title is always refused. */
  refused?: string;
  /** The user has taken back the permission. */
  isSignedOut: boolean;
  /** The only valid access token. */
  accessToken: string;
  /** The authorization of the last request. */
  lastKey?: string;
  /** Resolves when an access token is requested, before it is returned. */
  asked(): Promise<void>;
}

export async function fakeGoogle(now: () => Date): Promise<FakeGoogle> {
  let version = 0;
  let since = 0;
  let whenAsked = () => {};
  const fake: FakeGoogle = {
    env: {},
    events: new Map(),
    told: [],
    breaks: false,
    isSignedOut: false,
    accessToken: "open",
    asked: () =>
      new Promise((resolve) => {
        whenAsked = resolve;
      }),
    put(event) {
      const whole = { status: "confirmed", ...event, updated: now().toISOString() };
      fake.events.set(event.id, { ...whole, version: ++version });
    },
    expire() {
      since = ++version;
    },
    empty() {
      fake.events.clear();
      fake.expire();
    },
  };
  const app = new Hono();
  app.post("/token", async (c) => {
    whenAsked();
    await setImmediate();
    return fake.isSignedOut
      ? c.json({ error: "invalid_grant" }, 400)
      : c.json({ access_token: fake.accessToken, refresh_token: "again", expires_in: 600 });
  });
  const path = "/calendar/v3/calendars/primary/events";
  app.use(`${path}/*`, async (c, next) => {
    fake.lastKey = c.req.header("authorization");
    return fake.lastKey === `Bearer ${fake.accessToken}` ? next() : c.json({}, 401);
  });
  app.get(path, (c) => {
    const cursor = c.req.query("syncToken");
    if (cursor && Number(cursor) < since) return c.json({}, 410);
    const items = [...fake.events.values()].filter((event) =>
      cursor
        ? event.version > Number(cursor)
        : event.status !== "cancelled" && event.summary !== fake.passedOver,
    );
    return c.json({ items, nextSyncToken: String(version) });
  });
  app.get(`${path}/:id`, (c) => {
    const event = fake.events.get(c.req.param("id"));
    return event ? c.json(event) : c.json({}, 404);
  });
  app.post(path, async (c) => {
    const event = await c.req.json<FakeEvent>();
    if (fake.events.has(event.id)) return c.json({}, 409);
    if (event.summary === fake.refused) return c.json({}, 400);
    fake.put(event);
    if (!fake.breaks) return c.json(event);
    fake.breaks = false;
    return c.body("", 502);
  });
  const tell = (request: Request, event: FakeEvent | undefined, what: string) => {
    const isTold = new URL(request.url).searchParams.get("sendUpdates") === "all";
    if (isTold && event?.attendees) fake.told.push(`${event.summary} ${what}`);
  };
  const change = async (id: string, request: Request, replace: boolean) => {
    const before = fake.events.get(id);
    if (before?.organizer) return Response.json({}, { status: 403 });
    if (!before || (!replace && before.status === "cancelled")) {
      return Response.json({}, { status: 404 });
    }
    const changes = (await request.json()) as Partial<FakeEvent>;
    if (changes.conferenceData) {
      // The link is ready only after a moment.
      if (before.conferenceData) changes.hangoutLink = `https://meet.test/${id}`;
      else changes.conferenceData = { createRequest: { status: { statusCode: "pending" } } };
    }
    const start = { ...before.start, ...changes.start };
    if (start.date && start.dateTime && !replace) return Response.json({}, { status: 400 });
    const text = JSON.stringify({ ...before, ...changes, start, id });
    fake.put(JSON.parse(text, (_, value) => value ?? undefined));
    tell(request, fake.events.get(id), "changed");
    return Response.json(fake.events.get(id));
  };
  app.put(`${path}/:id`, (c) => change(c.req.param("id"), c.req.raw, true));
  app.patch(`${path}/:id`, (c) => change(c.req.param("id"), c.req.raw, false));
  app.delete(`${path}/:id`, (c) => {
    const event = fake.events.get(c.req.param("id"));
    if (!event) return c.json({}, 404);
    fake.put({ ...event, status: "cancelled" });
    tell(c.req.raw, event, "cancelled");
    return c.body(null, 204);
  });

  const server = serve({ fetch: app.fetch, port: 0, hostname: "127.0.0.1" });
  onTestFinished(() => void server.close());
  await new Promise((resolve) => server.once("listening", resolve));
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  fake.env = {
    GOOGLE_CLIENT_ID: "halvery",
    GOOGLE_TOKEN_URL: `${address}/token`,
    GOOGLE_API_URL: address,
  };
  return fake;
}

/** Connects the calendar in the browser, as a user does. */
export async function connectGoogle({ service, as }: TestService, token: string): Promise<void> {
  const { body } = await as(token)<{ connect_url: string }>(
    "GET",
    "/integrations/google-calendar/connect-url",
  );
  const state = new URL(body.connect_url).searchParams.get("state");
  const page = await service.fetch(new Request(`http://service/?state=${state}&code=yes`));
  const [, question = ""] = /name="question" value="([^"]+)"/.exec(await page.text()) ?? [];
  await service.fetch(
    new Request("http://service/auth/connect/callback", {
      method: "POST",
      body: new URLSearchParams({ question }),
    }),
  );
  await confirmConnection({ call: as(token) }, { what: "Connect this calendar" });
}
