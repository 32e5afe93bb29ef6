/**
 * The user's email: mailboxes that are kept in sync with their servers, conversations, sending, and the do-not-email
 * list.
 */
import type { Area } from "../core/area.ts";
import type { JobHandler } from "../core/jobs/jobs.ts";
import { createMessagesJob } from "./bulk.ts";
import { mailboxRoutes } from "./mailbox-routes.ts";
import { messageRoutes } from "./message-routes.ts";
import { microsoftRoutes } from "./microsoft.ts";
import { onContactDeletedOrRestored, onContactSaved } from "./partner.ts";
import { peopleRoutes } from "./people.ts";
import { emailMigrations, emailTables } from "./schema.ts";
import { bulkJob, sendJob } from "./sending.ts";
import { copyJob } from "./sent-copy.ts";
import { suppressionRoutes } from "./suppressions.ts";
import { syncJob } from "./sync.ts";
import { threadRoutes } from "./thread-routes.ts";
import { serveTracking } from "./tracking.ts";

export const email: Area = {
  migrations: emailMigrations,
  tables: emailTables,
  publicRoutes(app, service) {
    serveTracking(app, service);
  },
  routes(app, service) {
    mailboxRoutes(app, service);
    threadRoutes(app, service);
    messageRoutes(app, service);
    microsoftRoutes(app, service);
    suppressionRoutes(app);
    peopleRoutes(app);
  },
  listeners: { "email.adopt": onContactSaved, "email.lend": onContactDeletedOrRestored },
  jobs: {
    "email.sync": syncJob as JobHandler,
    "email.send": sendJob as JobHandler,
    "email.bulk": bulkJob as JobHandler,
    "email.spread": createMessagesJob as JobHandler,
    "email.copy": copyJob as JobHandler,
  },
};
