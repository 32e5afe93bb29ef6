/** A Google calendar that remembers, for tests. */
import type { AddressInfo } from "node:net";
import { setImmediate } from "node:timers/promises";
import { serve } from "@hono/node-server";
import { Hono } from "hono";
import { onTestFinished } from "vitest";
import { acceptArrival, type TestService } from "../../testing.ts";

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
  /** What the guests there were written of: a title, and what became of it. */
  told: string[];
  /** Somebody changes the calendar there. */
  put(event: FakeEvent): void;
  /** Old cursors no longer hold. */
  expire(): void;
  /** Makes it anew. */
  empty(): void;
  /** Takes the next event, and breaks the connection before it says so. */
  breaks: boolean;
  /** An event of this name was just changed, and is passed over by lists. */
  passedOver?: string;
  /** An event of this name is never taken. */
  refused?: string;
  /** The user has taken the permission back. */
  isSignedOut: boolean;
  /** The only one that is good now; the former one is refused. */
  accessToken: string;
  /** With which the calendar was last asked for. */
  lastKey?: string;
  /** Resolves when somebody asks for an access token, before they get it. */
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
      // A link takes a moment.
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

/** Goes the user's way through the browser. */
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
  await acceptArrival({ call: as(token) }, { what: "Connect this calendar" });
}
