/** The endpoints of money: invoices with what was paid on them, and how the account bills. */
import type { Area } from "../area.ts";
import { invoiceRoutes } from "./invoice-routes.ts";
import { billingSteps, billingTables } from "./schema.ts";

export const billing: Area = {
  steps: billingSteps,
  tables: billingTables,
  routes(app) {
    invoiceRoutes(app);
  },
};
