/**
 * Money: invoices with what was paid on them, quotes, card payments, and how the account bills.
 *
 * Money is whole numbers in the smallest unit of its currency, read and rounded by `domain/money.ts`. What a document
 * comes to is reckoned in one place (`reckoning.ts`), and what is paid follows from its ledger: whoever has taken money
 * calls `recordPayment`, which counts what is told twice once. Whatever else writes into the ledger calls `settle`, which
 * also ends payment pages that ask for what isn't due any more. Of card payments, only what Stripe itself answers counts
 * (`cards/checkouts.ts`).
 *
 * Papers: `domain/papers.ts` says what stands on an invoice or quote; window, PDF and the page behind the link draw it.
 * A document counts as sent once a server has taken its mail (`mails/noted.ts`).
 */
import type { Area } from "../ground/area.ts";
import type { JobHandlers } from "../ground/jobs/jobs.ts";
import { leavingStripe } from "./cards/checkouts.ts";
import { serveConnectPage } from "./cards/connect-page.ts";
import { cardsJob, serveCardEvents } from "./cards/events.ts";
import { cardRoutes } from "./cards/routes.ts";
import { cardSteps, cardTables } from "./cards/schema.ts";
import { billingJobs } from "./daily/day.ts";
import { invoiceRoutes } from "./invoice-routes.ts";
import { notingSent } from "./mails/noted.ts";
import { receiptJob } from "./mails/receipts.ts";
import { mailSteps, mailTables } from "./mails/schema.ts";
import { serveDocumentPages } from "./pages/pages.ts";
import { quoteRoutes } from "./quotes/routes.ts";
import { reportRoutes } from "./reports/routes.ts";
import { billingSteps, billingTables } from "./schema.ts";
import { imageRoutes, publicImageRoutes } from "./setup/images.ts";
import { settingsRoutes } from "./setup/routes.ts";
import { sharingRoutes } from "./sharing-routes.ts";
import { timeRoutes } from "./time/routes.ts";

export const billing: Area = {
  steps: [...billingSteps, ...cardSteps, ...mailSteps],
  tables: { ...billingTables, ...cardTables, ...mailTables },
  jobs: {
    ...billingJobs,
    "billing.cards": cardsJob,
    "billing.receipt": receiptJob as JobHandlers[string],
  },
  listeners: { "billing.sent": notingSent },
  leave: leavingStripe,
  publicRoutes(app, service) {
    publicImageRoutes(app, service);
    serveConnectPage(app, service);
    serveCardEvents(app, service);
    serveDocumentPages(app, service);
  },
  routes(app, service) {
    invoiceRoutes(app, service);
    quoteRoutes(app);
    sharingRoutes(app, service);
    cardRoutes(app, service);
    settingsRoutes(app, service);
    timeRoutes(app);
    reportRoutes(app);
    imageRoutes(app);
  },
};
