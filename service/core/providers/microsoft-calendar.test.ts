import type { AddressInfo } from "node:net";
import { serve } from "@hono/node-server";
import { Hono } from "hono";
import { expect, onTestFinished, test, vi } from "vitest";
import { tokenFor } from "./calendars.ts";
import { microsoftCalendar } from "./microsoft-calendar.ts";

const entry = {
  title: "Visit",
  start: "2027-03-03T10:00:00.000Z",
  end: "2027-03-03T11:00:00.000Z",
  isAllDay: false,
  place: null,
  notes: null,
  isBusy: true,
};

test("after a copy was deleted, a new one can be created and is recognized", async () => {
  vi.spyOn(console, "error").mockImplementation(() => {});
  const events: { id: string; transactionId: string }[] = [];
  const used = new Set<string>();
  const app = new Hono();
  app.post("/v1.0/me/events", async (c) => {
    const event = await c.req.json();
    if (used.has(event.transactionId)) {
      return c.json({ error: { code: "ErrorDuplicateTransactionId" } }, 409);
    }
    used.add(event.transactionId);
    const made = { ...event, id: `${events.length}` };
    events.push(made);
    return c.json(made, 201);
  });
  app.get("/v1.0/me/calendarView/delta", (c) => c.json({ value: events }));
  const server = serve({ fetch: app.fetch, port: 0, hostname: "127.0.0.1" });
  onTestFinished(() => void server.close());
  await new Promise<void>((listening) => server.once("listening", listening));
  const MICROSOFT_GRAPH_URL = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;

  const calendar = microsoftCalendar({ MICROSOFT_GRAPH_URL }, async () => "open");
  const token = tokenFor("account", "entry");
  await calendar.create(token, entry);
  events.length = 0;
  await calendar.create(token, entry);
  const found = await calendar.changes(null, { from: entry.start, to: entry.end });
  expect(found?.events).toMatchObject([{ token, start: entry.start }]);
});
