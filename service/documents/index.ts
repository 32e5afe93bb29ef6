/**
 * Documents that people sign online: templates, requests, the signers' pages, and the signed copy.
 *
 * Uploaded PDFs are normalized first (`pdf/read.ts`): forms and notes become part of the pages, so that all programs
 * show the same. The position of a field is a fraction of the visible page. Answers are typeset and drawn over the page
 * (`pdf/stamp.ts`).
 */
import type { Area } from "../core/area.ts";
import type { JobHandlers } from "../core/jobs/jobs.ts";
import { onContactChange } from "./contact-changes.ts";
import { remindOrExpireJob } from "./daily-job.ts";
import { onEmailSent } from "./email-outcomes.ts";
import { serveSigningPages } from "./pages/pages.ts";
import { requestRoutes } from "./requests.ts";
import { documentMigrations, documentTables } from "./schema.ts";
import { sealJob } from "./sealing.ts";
import { inviteJob } from "./signing.ts";
import { templateRoutes } from "./templates.ts";

export const documents: Area = {
  migrations: documentMigrations,
  tables: documentTables,
  jobs: {
    "documents.day": remindOrExpireJob,
    "documents.invite": inviteJob,
    "documents.seal": sealJob,
  } as JobHandlers,
  listeners: { "documents.mailed": onEmailSent, "documents.reach": onContactChange },
  publicRoutes: serveSigningPages,
  routes(app, service) {
    templateRoutes(app, service);
    requestRoutes(app, service);
  },
};
