/** The user's mail: mailboxes kept equal with their servers, conversations, sending, and who is never written to. */
import type { Area } from "../ground/area.ts";
import type { JobHandler } from "../ground/jobs/jobs.ts";
import { spreadJob } from "./bulk.ts";
import { mailboxRoutes } from "./mailbox-routes.ts";
import { messageRoutes } from "./message-routes.ts";
import { microsoftRoutes } from "./microsoft.ts";
import { adopting, lending } from "./partner.ts";
import { peopleRoutes } from "./people.ts";
import { emailSteps, emailTables } from "./schema.ts";
import { bulkJob, sendJob } from "./sending.ts";
import { copyJob } from "./sent-copy.ts";
import { suppressionRoutes } from "./suppressions.ts";
import { syncJob } from "./sync.ts";
import { threadRoutes } from "./thread-routes.ts";
import { serveTracking } from "./tracking.ts";

export const email: Area = {
  steps: emailSteps,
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
  listeners: { "email.adopt": adopting, "email.lend": lending },
  jobs: {
    "email.sync": syncJob as JobHandler,
    "email.send": sendJob as JobHandler,
    "email.bulk": bulkJob as JobHandler,
    "email.spread": spreadJob as JobHandler,
    "email.copy": copyJob as JobHandler,
  },
};
