/**
 * Campaigns by e-mail and text, the Resend account that their mail goes out through, and lead forms.
 *
 * Campaigns go out a few each second (`sending/job.ts`), so that a pause means something. A batch is stored word for
 * word before Resend gets it, and asked again under the same key after whatever cut it off. What has to be right before
 * anything is sent stands in `ready.ts`. Each recipient's history tells what they got and did, the log of the account
 * only that the campaign went out (`TOLD`, `domain/activity.ts`).
 *
 * Letters (`domain/letter/`) are trees of blocks. The canvas, the preview and the mail that goes out draw them by the
 * same code (`html/`), and `fillLetter` fills them in for one recipient.
 */
import type { Area } from "../ground/area.ts";
import { serveForms } from "./forms/public.ts";
import { formRoutes } from "./forms/routes.ts";
import { formSteps, formTables } from "./forms/schema.ts";
import { hearingMails, hearingTexts } from "./outcomes/answers.ts";
import { askingJob } from "./outcomes/asked.ts";
import { serveMailEvents } from "./outcomes/told.ts";
import { capRoutes } from "./resend/caps.ts";
import { leavingResend } from "./resend/connection.ts";
import { resendRoutes } from "./resend/routes.ts";
import { campaignRoutes } from "./routes.ts";
import { campaignSteps, campaignTables } from "./schema.ts";
import { startJob } from "./sending/control.ts";
import { sendJob } from "./sending/job.ts";
import { followingTexts } from "./sending/texts.ts";
import { serveUnsubscribing } from "./unsubscribing/page.ts";

export const campaigns: Area = {
  steps: [...campaignSteps, ...formSteps],
  tables: { ...campaignTables, ...formTables },
  jobs: {
    "campaigns.start": startJob,
    "campaigns.send": sendJob,
    "campaigns.outcomes": askingJob,
  },
  listeners: {
    "campaigns.texts": followingTexts,
    "campaigns.mail-answers": hearingMails,
    "campaigns.text-answers": hearingTexts,
  },
  leave: leavingResend,
  publicRoutes(app, service) {
    serveMailEvents(app, service);
    serveUnsubscribing(app, service);
    serveForms(app, service);
  },
  routes(app, service) {
    campaignRoutes(app, service);
    resendRoutes(app, service);
    formRoutes(app, service);
    capRoutes(app);
  },
};
