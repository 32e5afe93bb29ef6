/** The whole contract, with the keys of the page's `api`. */

import type { Api } from "../operation.ts";
import * as admin from "./admin.ts";
import * as billing from "./billing.ts";
import * as calendar from "./calendar.ts";
import * as campaigns from "./campaigns.ts";
import * as companies from "./companies.ts";
import * as connections from "./connections.ts";
import * as contacts from "./contacts.ts";
import * as dashboard from "./dashboard.ts";
import * as data from "./data.ts";
import * as deals from "./deals.ts";
import * as desktop from "./desktop.ts";
import * as documents from "./documents.ts";
import * as email from "./email.ts";
import * as files from "./files.ts";
import * as frontdesk from "./frontdesk.ts";
import * as identity from "./identity.ts";
import * as imports from "./import.ts";
import * as onboarding from "./onboarding.ts";
import * as phone from "./phone.ts";
import * as records from "./records.ts";
import * as settings from "./settings.ts";
import * as tags from "./tags.ts";
import * as tasks from "./tasks.ts";
import * as texts from "./texts.ts";
import * as time from "./time.ts";
import * as workflows from "./workflows.ts";

export const contract = {
  auth: identity.auth,
  onboarding: onboarding.onboarding,
  settings: settings.settings,
  notify: desktop.notify,
  bug: desktop.bug,
  version: desktop.version,
  restart: desktop.restart,
  replicaSync: desktop.replicaSync,
  dashboard: dashboard.dashboard,
  nav: settings.nav,
  appearance: settings.appearance,
  contacts: contacts.contacts,
  contactConsent: contacts.contactConsent,
  contactAddresses: contacts.contactAddresses,
  emailPeople: imports.emailPeople,
  recentlyDeleted: records.recentlyDeleted,
  importEntities: imports.importEntities,
  companies: companies.companies,
  companyAddresses: companies.companyAddresses,
  deals: deals.deals,
  tasks: tasks.tasks,
  notes: tasks.notes,
  tags: tags.tags,
  activity: tags.activity,
  savedViews: tags.savedViews,
  customFields: tags.customFields,
  import: imports.imports,
  export: data.exports,
  db: data.db,
  pdf: data.pdf,
  calendlyImport: imports.calendlyImport,
  sms: texts.sms,
  smsOptOuts: texts.smsOptOuts,
  email: email.email,
  emailTemplates: email.emailTemplates,
  emailSuppressions: email.emailSuppressions,
  twilio: phone.twilio,
  voice: phone.voice,
  voicemail: phone.voicemail,
  voicemailDrops: phone.voicemailDrops,
  billing: phone.billing,
  numbers: phone.numbers,
  ilvy: frontdesk.ilvy,
  aiCalls: frontdesk.aiCalls,
  frontdesk: frontdesk.frontdesk,
  frontdeskSettings: frontdesk.frontdeskSettings,
  meetingTypes: calendar.meetingTypes,
  calendarFeed: calendar.calendarFeed,
  googleCalendar: calendar.googleCalendar,
  microsoftCalendar: calendar.microsoftCalendar,
  zoom: calendar.zoom,
  invoices: billing.invoices,
  quotes: billing.quotes,
  creditNotes: billing.creditNotes,
  invoiceItems: billing.invoiceItems,
  billingProfiles: billing.billingProfiles,
  invoiceSettings: billing.invoiceSettings,
  stripeConnect: billing.stripeConnect,
  timeEntries: time.timeEntries,
  documents: documents.documents,
  recordFiles: files.recordFiles,
  contactPhotos: files.contactPhotos,
  campaigns: campaigns.campaigns,
  sendingSettings: campaigns.sendingSettings,
  resend: campaigns.resend,
  forms: campaigns.forms,
  workflows: workflows.workflows,
  webhooks: connections.webhooks,
  inboundWebhooks: connections.inboundWebhooks,
  mcpKeys: connections.mcpKeys,
  admin: admin.admin,
};

type Served = Api<typeof contract>;

export type Bridge = Omit<Served, "auth"> & {
  auth: Served["auth"] & {
    onProtocolCallback(listener: (url: string) => void): void;
    removeProtocolCallback(): void;
  };
};
