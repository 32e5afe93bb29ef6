/**
 * Invoices with their payments, quotes, card payments, and the settings for them.
 *
 * Amounts are whole numbers in the smallest unit of their currency, read and rounded by `domain/money.ts`. Only
 * `reckoning.ts` calculates the totals of a document. What is paid is the sum of the ledger: `recordPayment` adds a
 * payment, but only once if it is reported twice. After any other change to the ledger, call `updateBalance`, which also
 * ends payment pages with a wrong amount. Card payments count only as Stripe itself reports them
 * (`cards/checkouts.ts`).
 *
 * `domain/papers.ts` says what an invoice or quote shows; window, PDF and public page draw that. A document counts as
 * sent when a mail server has taken its email (`emails/outcomes.ts`).
 */
import type { Area } from "../core/area.ts";
import type { JobHandlers } from "../core/jobs/jobs.ts";
import { stripeCleanup } from "./cards/checkouts.ts";
import { serveConnectPage } from "./cards/connect-page.ts";
import { cardsJob, serveCardEvents } from "./cards/events.ts";
import { cardRoutes } from "./cards/routes.ts";
import { cardMigrations, cardTables } from "./cards/schema.ts";
import { billingJobs } from "./daily/day.ts";
import { onEmailSent } from "./emails/outcomes.ts";
import { receiptJob } from "./emails/receipts.ts";
import { mailMigrations, mailTables } from "./emails/schema.ts";
import { invoiceRoutes } from "./invoice-routes.ts";
import { serveDocumentPages } from "./pages/pages.ts";
import { quoteRoutes } from "./quotes/routes.ts";
import { reportRoutes } from "./reports/routes.ts";
import { billingMigrations, billingTables } from "./schema.ts";
import { imageRoutes, publicImageRoutes } from "./setup/images.ts";
import { settingsRoutes } from "./setup/routes.ts";
import { sharingRoutes } from "./sharing-routes.ts";
import { timeRoutes } from "./time/routes.ts";

export const billing: Area = {
  migrations: [...billingMigrations, ...cardMigrations, ...mailMigrations],
  tables: { ...billingTables, ...cardTables, ...mailTables },
  jobs: {
    ...billingJobs,
    "billing.cards": cardsJob,
    "billing.receipt": receiptJob as JobHandlers[string],
  },
  listeners: { "billing.sent": onEmailSent },
  onAccountClose: stripeCleanup,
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
