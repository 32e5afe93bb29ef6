/** Endpoints for the home screen, and for the notifications of desktops. */
import { z } from "zod";
import type { DashboardFigures } from "../../domain/api/dashboard.ts";
import type { NewMessages } from "../../domain/api/settings.ts";
import { isZone } from "../../domain/zones.ts";
import type { Area } from "../core/area.ts";
import { readQuery, text } from "../core/http/read.ts";
import { dashboardFigures } from "./figures.ts";
import { messagesSince } from "./notifications.ts";

const time = z.iso.datetime().optional();
const cursor = z.object({ sms: time, email: time, calls: time });
const query = z.object({ zone: text(100).refine(isZone, "is not a time zone") });

export const dashboard: Area = {
  routes(app) {
    app.get("/dashboard-figures", (c) => {
      const { zone } = readQuery(c, query);
      return c.json(dashboardFigures(c.var.account, zone) satisfies DashboardFigures);
    });
    app.get("/notifications/since", (c) => {
      const since = readQuery(c, cursor);
      return c.json(messagesSince(c.var.account, since) satisfies NewMessages);
    });
  },
};
