/**
 * Documents that people sign online: templates, requests, the signers' pages, and the signed copy.
 *
 * A stranger's PDF is tidied when it is taken in (`pdf/read.ts`), so that forms and notes are part of its pages and all
 * programs agree on their boxes. Fields are fractions of the page as people see it; what is filled in is typeset and
 * laid over it (`pdf/stamp.ts`).
 */
import type { Area } from "../ground/area.ts";
import type { JobHandlers } from "../ground/jobs/jobs.ts";
import { dayJob } from "./days.ts";
import { notingMails } from "./mailed.ts";
import { serveSigningPages } from "./pages/pages.ts";
import { reachingSigners } from "./reaching.ts";
import { requestRoutes } from "./requests.ts";
import { documentSteps, documentTables } from "./schema.ts";
import { sealJob } from "./sealing.ts";
import { inviteJob } from "./signing.ts";
import { templateRoutes } from "./templates.ts";

export const documents: Area = {
  steps: documentSteps,
  tables: documentTables,
  jobs: {
    "documents.day": dayJob,
    "documents.invite": inviteJob,
    "documents.seal": sealJob,
  } as JobHandlers,
  listeners: { "documents.mailed": notingMails, "documents.reach": reachingSigners },
  publicRoutes: serveSigningPages,
  routes(app, service) {
    templateRoutes(app, service);
    requestRoutes(app, service);
  },
};
