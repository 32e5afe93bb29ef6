/**
 * Campaigns by email and text, the Resend account that sends their emails, and lead forms. The log of the account only
 * shows that a campaign was sent, the history of each contact shows the rest (`IN_ACCOUNT_LOG`, `domain/activity.ts`).
 *
 * The design of an email (`domain/email-design/`) is a tree of blocks. The editor, the preview and the sent email use
 * the same code to draw it (`html/`), and `fillEmailHtml` fills it in for one recipient.
 */
import type { Area } from "../core/area.ts";
import { serveForms } from "./forms/public.ts";
import { formRoutes } from "./forms/routes.ts";
import { formMigrations, formTables } from "./forms/schema.ts";
import { pollResendJob } from "./outcomes/poll-resend.ts";
import { onEmailReceived, onTextReceived } from "./outcomes/replies.ts";
import { serveResendWebhook } from "./outcomes/resend-webhook.ts";
import { capRoutes } from "./resend/caps.ts";
import { resendCleanup } from "./resend/connection.ts";
import { resendRoutes } from "./resend/routes.ts";
import { campaignRoutes } from "./routes.ts";
import { campaignMigrations, campaignTables } from "./schema.ts";
import { startJob } from "./sending/control.ts";
import { sendJob } from "./sending/job.ts";
import { onTextChanged } from "./sending/texts.ts";
import { serveUnsubscribing } from "./unsubscribing/page.ts";

export const campaigns: Area = {
  migrations: [...campaignMigrations, ...formMigrations],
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
  onAccountClose: resendCleanup,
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
