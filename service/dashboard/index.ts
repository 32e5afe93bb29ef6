/** The figures of the home screen, all in one reply. */
import { z } from "zod";
import type { DashboardFigures } from "../../domain/api/dashboard.ts";
import { isZone } from "../../domain/zones.ts";
import type { Area } from "../ground/area.ts";
import { readQuery, text } from "../ground/http/read.ts";
import { dashboardFigures } from "./figures.ts";

const query = z.object({ zone: text(100).refine(isZone, "is not a time zone") });

export const dashboard: Area = {
  routes(app) {
    app.get("/dashboard-figures", (c) => {
      const { zone } = readQuery(c, query);
      return c.json(dashboardFigures(c.var.account, zone) satisfies DashboardFigures);
    });
  },
};
