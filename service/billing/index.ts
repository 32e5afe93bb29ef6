/** The endpoints of money: invoices with what was paid on them, and how the account bills. */
import type { Area } from "../area.ts";
import { billingJobs } from "./day.ts";
import { imageRoutes, publicImageRoutes } from "./images.ts";
import { invoiceRoutes } from "./invoice-routes.ts";
import { reportRoutes } from "./report-routes.ts";
import { billingSteps, billingTables } from "./schema.ts";
import { settingsRoutes } from "./settings-routes.ts";
import { timeRoutes } from "./time-routes.ts";

export const billing: Area = {
  steps: billingSteps,
  tables: billingTables,
  jobs: billingJobs,
  publicRoutes: publicImageRoutes,
  routes(app, service) {
    invoiceRoutes(app);
    settingsRoutes(app, service);
    timeRoutes(app);
    reportRoutes(app);
    imageRoutes(app);
  },
};
