/** Bookable meetings and their public pages, the calendar's private feed, and bookings from other programs. */
import type {
  BookingReply,
  CalendarFeedReply,
  MeetingTypesReply,
  SlotsReply,
} from "../../domain/api/calendar.ts";
import type { App, Area } from "../core/area.ts";
import { reachOf } from "../core/http/public-address.ts";
import { readBody, readQuery } from "../core/http/read.ts";
import type { JobHandler } from "../core/jobs/jobs.ts";
import type { Service } from "../core/service.ts";
import { ensureSlug } from "../core/settings/profile.ts";
import { createFeed, feedAddress, removeFeed, serveFeed } from "./feed.ts";
import { meetingTypePatch, newMeetingType } from "./fields.ts";
import { importRoutes } from "./import.ts";
import { onContactChanged, onMeetingChanged, onMeetingSaved } from "./listeners.ts";
import {
  createMeetingType,
  deleteMeetingType,
  meetingTypes,
  updateMeetingType,
} from "./meeting-types.ts";
import { messageJobs } from "./message-jobs.ts";
import { onLinkedMeetingChanged } from "./outside/links.ts";
import { outsideRoutes } from "./outside/routes.ts";
import { outsideMigrations, outsideTables } from "./outside/schema.ts";
import { onTaskChanged, SYNC_JOB, syncJob } from "./outside/sync.ts";
import { zoomRoutes } from "./outside/zoom.ts";
import { bookForGuest, bookingBody, daysQuery, openSlots } from "./own-bookings.ts";
import { serveBookingPages } from "./pages/booking-pages.ts";
import { serveManagePages } from "./pages/manage-pages.ts";
import { onLinkEntered } from "./places.ts";
import { calendarMigrations, calendarTables } from "./schema.ts";
import { senderRoutes } from "./sender.ts";
import { siteOf } from "./site.ts";

export const calendar: Area = {
  migrations: [...calendarMigrations, ...outsideMigrations],
  tables: { ...calendarTables, ...outsideTables },
  jobs: { ...messageJobs, [SYNC_JOB]: syncJob as JobHandler },
  listeners: {
    "calendar.invite": onMeetingSaved,
    "calendar.reach": onContactChanged,
    "calendar.follow": onMeetingChanged,
    "calendar.link-entered": onLinkEntered,
    "calendar.send": onTaskChanged,
    "calendar.links": onLinkedMeetingChanged,
  },
  publicRoutes(app, service) {
    serveManagePages(app, service);
    serveBookingPages(app, service);
    serveFeed(app, service);
  },
  routes(app, service) {
    meetingTypeRoutes(app, service);
    senderRoutes(app);
    feedRoutes(app, service);
    importRoutes(app);
    outsideRoutes(app, service);
    zoomRoutes(app, service);
  },
};

function meetingTypeRoutes(app: App, service: Service): void {
  app.get("/meeting-types", (c) => {
    const { account } = c.var;
    const site = siteOf(service, account);
    return c.json({ meeting_types: meetingTypes(account), site } satisfies MeetingTypesReply);
  });

  app.post("/meeting-types", async (c) => {
    const fields = await readBody(c, newMeetingType);
    const type = c.var.account.write((tx) => createMeetingType(tx, fields));
    ensureSlug(service, c.var.account.id);
    return c.json(type, 201);
  });

  app.patch("/meeting-types/:id", async (c) => {
    const patch = await readBody(c, meetingTypePatch);
    const type = c.var.account.write((tx) => updateMeetingType(tx, c.req.param("id"), patch));
    // An imported type may be the first one that can be booked.
    ensureSlug(service, c.var.account.id);
    return c.json(type);
  });

  app.delete("/meeting-types/:id", (c) => {
    c.var.account.write((tx) => deleteMeetingType(tx, c.req.param("id")));
    return c.json({ ok: true });
  });

  app.get("/meeting-types/:id/slots", async (c) => {
    const slots = await openSlots(c.var.account, c.req.param("id"), readQuery(c, daysQuery));
    return c.json({ slots } satisfies SlotsReply);
  });

  app.post("/meeting-types/:id/book", async (c) => {
    const booking = await readBody(c, bookingBody);
    const reply = bookForGuest(service, c.var.account, c.req.param("id"), booking);
    return c.json(reply satisfies BookingReply, 201);
  });
}

function feedRoutes(app: App, service: Service): void {
  const path = "/calendar-feed";
  const reply = (url: string | null): CalendarFeedReply => ({ url, reach: reachOf(service) });
  app.get(path, (c) => c.json(reply(feedAddress(service, c.var.account))));
  app.post(path, (c) => {
    c.var.account.write(createFeed);
    return c.json(reply(feedAddress(service, c.var.account)));
  });
  app.delete(path, (c) => {
    c.var.account.write(removeFeed);
    return c.json(reply(null));
  });
}
