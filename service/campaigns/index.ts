/**
 * Campaigns by email and text, the Resend account that sends their emails, and lead forms.
 *
 * A campaign sends a few messages each second (`sending/job.ts`), so that a pause stops most of them. Each batch of
 * emails is stored exactly as Resend gets it. If the connection breaks, it is sent again with the same key, and Resend
 * delivers it only once. `sending/ready.ts` checks a campaign before anything is sent. The history of each recipient
 * shows what they got and did. The log of the account only shows that the campaign was sent (`TOLD`,
 * `domain/activity.ts`).
 *
 * The design of an email (`domain/letter/`) is a tree of blocks. The editor, the preview and the sent email use the
 * same code to draw it (`html/`), and `fillLetter` fills it in for one recipient.
 */
import type { Area } from "../ground/area.ts";
import { serveForms } from "./forms/public.ts";
import { formRoutes } from "./forms/routes.ts";
import { formSteps, formTables } from "./forms/schema.ts";
import { pollResendJob } from "./outcomes/poll-resend.ts";
import { onEmailReceived, onTextReceived } from "./outcomes/replies.ts";
import { serveResendWebhook } from "./outcomes/resend-webhook.ts";
import { capRoutes } from "./resend/caps.ts";
import { resendCleanup } from "./resend/connection.ts";
import { resendRoutes } from "./resend/routes.ts";
import { campaignRoutes } from "./routes.ts";
import { campaignSteps, campaignTables } from "./schema.ts";
import { startJob } from "./sending/control.ts";
import { sendJob } from "./sending/job.ts";
import { onTextChanged } from "./sending/texts.ts";
import { serveUnsubscribing } from "./unsubscribing/page.ts";

export const campaigns: Area = {
  steps: [...campaignSteps, ...formSteps],
  tables: { ...campaignTables, ...formTables },
  jobs: {
    "campaigns.start": startJob,
    "campaigns.send": sendJob,
    "campaigns.outcomes": pollResendJob,
  },
  listeners: {
    "campaigns.texts": onTextChanged,
    "campaigns.mail-answers": onEmailReceived,
    "campaigns.text-answers": onTextReceived,
  },
  leave: resendCleanup,
  publicRoutes(app, service) {
    serveResendWebhook(app, service);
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
