import type { Contact } from "../../../bridge/contract/contacts.ts";
import type { Bridge } from "../../../bridge/contract/index.ts";
import type { BilledDocument } from "../../../domain/api/billing/documents.ts";
import { viewEntity } from "../../../domain/api/tags.ts";
import { sumByStage } from "../../../domain/deal-figures.ts";
import * as billing from "./billing.ts";
import * as business from "./business.ts";
import * as calendar from "./calendar.ts";
import * as phone from "./calls.ts";
import * as campaigns from "./campaigns.ts";
import * as documents from "./documents.ts";
import * as mail from "./email.ts";
import { drawPlaceholderImage } from "./placeholder-image.ts";
import * as records from "./records.ts";
import * as texts from "./texts.ts";
import * as time from "./time.ts";
import * as workflows from "./workflows.ts";

/** The operations of the bridge, as functions that return their reply at once. */
type Replies<T> = {
  [K in keyof T]?: T[K] extends (...args: infer Args) => Promise<infer Reply>
    ? (...args: Args) => Reply
    : Replies<T[K]>;
};

const noReplies = {};
const NOT_IN_PREVIEW = "Not in the browser preview.";
const ok = () => ({ ok: true as const });
const refused = (code: string) => ({
  ok: false as const,
  code,
  message: NOT_IN_PREVIEW,
});
const failed = () => {
  throw new Error(NOT_IN_PREVIEW);
};

/** Replies as if the change had been saved, but keeps nothing. */
const updateIn =
  <T extends { id: string }>(list: T[]) =>
  (id: string, changes: object): T => ({ ...(byId(list, id) ?? failed()), ...changes });
const createLike =
  <T>(list: T[]) =>
  (fields: object): T => ({ ...(list[0] ?? failed()), ...fields });

const sendCaps = {
  caps: { email: null, sms: null },
  today: { email: 3, sms: 1 },
  defaults: { email: 400, sms: 200 },
};

export const replies: Replies<Bridge> = {
  auth: {
    waysIn: () => ({ google: true, isNew: false }),
    getActiveSession: () => ({ user: business.user }),
    signIn: () => ({ ok: true, user: business.user }),
    signUp: () => ({ ok: true, user: business.user, signedIn: true, message: null }),
    signOut: ok,
    googleSignIn: () => refused("GOOGLE_UNAVAILABLE"),
    googleCancel: ok,
    googleReopen: () => ({ ok: false }),
    changePassword: ok,
    arrivals: () => ({ ok: true, arrivals: [] }),
    acceptArrival: ok,
    refuseArrival: ok,
    deleteAccount: () => ({ ok: true, left: null }),
    sessionsList: () => ({ ok: true, sessions: business.sessions }),
    sessionSignOut: ok,
    sessionsSignOutOthers: () => ({ ok: true, signed_out: 2 }),
    requestEmailChange: ({ new_email }) => ({ ok: true, pending_email: new_email }),
    mfaStatus: () => ({ enabled: false }),
    mfaSetup: () => ({ ok: true, ...business.authenticator }),
    mfaVerify: () => ({ ok: true, recovery_codes: business.recoveryCodes }),
    mfaDisable: ok,
    mfaRegenerateRecovery: () => ({ ok: true, recovery_codes: business.recoveryCodes }),
  },
  onboarding: {
    updateProfile: () => business.user,
    complete: () => business.user,
    demoDataStatus: () => ({ seeded: 0 }),
    demoDataRemove: () => ({ removed: 0 }),
    roleSuggestions: () => ({ suggestions: [{ id: "other", label: "Something else" }] }),
  },
  settings: { getAll: () => ({}), get: () => null, notifyKindsGet: () => [] },
  notify: noReplies,
  bug: {
    report: ok,
    contact: () => ({ takesReports: true, email: null, site: null }),
  },
  version: {
    check: () => ({
      hasUpdate: false,
      currentVersion: "",
      latestVersion: "",
      downloadUrl: "",
      releaseNotes: "",
    }),
  },
  replicaSync: { status: () => ({ status: "offline", lastSyncAt: null, error: null }) },
  dashboard: {
    figures: () => business.figures,
    summary: () => business.figures.summary,
    layoutGet: () => ({ layout: null }),
    setupChecklist: () => business.checklist,
    setupChecklistGoals: (goals) => ({ ok: true, goals }),
  },

  contacts: {
    list: () => records.contacts,
    pick: (text = "") => containing(records.contacts, text, fullName),
    pickerList: () => records.contacts,
    audience: records.audience,
    audienceReach: () => ({ all: records.contacts.length, priority: 0, leads: 0, cold: 0 }),
    tagReach: () =>
      Object.fromEntries(
        records.tags.map(({ id }) => [
          id,
          records.audience("email", { kind: "tags", tagIds: [id] }).length,
        ]),
      ),
    search: (query: string) => containing(records.contacts, query, fullName),
    count: () => records.contacts.length,
    get: (id: string) => byId(records.contacts, id),
    findDuplicates: () => [],
    duplicateGroups: () => records.duplicateGroups,
  },
  contactConsent: { get: () => ({}) },
  contactAddresses: noReplies,
  companies: {
    list: () => records.companies,
    industries: () =>
      [...Map.groupBy(records.companies, ({ industry }) => industry)].map(([industry, all]) => ({
        industry,
        count: all.length,
      })),
    pick: (text = "") => containing(records.companies, text, (company) => company.name),
    search: (query: string) => containing(records.companies, query, (company) => company.name),
    get(id) {
      const company = byId(records.companies, id);
      if (!company) return null;
      return {
        ...company,
        contacts: records.contacts.filter((contact) => contact.company_id === id),
      };
    },
  },
  companyAddresses: noReplies,
  recentlyDeleted: { list: records.listDeleted },
  deals: {
    list: ({ title = "" } = {}) => containing(records.deals, title, (deal) => deal.title),
    figures: (wonSince) => sumByStage(records.deals, wonSince),
    get: () => null,
    stages: {
      list: () => records.stages,
      usage: () =>
        records.stages.map(({ id }) => ({
          id,
          deal_count: records.deals.filter((deal) => deal.stage_id === id).length,
        })),
    },
    pipelines: { list: () => [{ id: "p1", name: "Sales", is_default: true }] },
    contactStatuses: {
      list: () => ({ statuses: records.statuses, none_count: 0 }),
    },
  },
  tasks: {
    list: calendar.listTasks,
    counts: calendar.countTasks,
    search: (query: string) => containing(calendar.tasks, query, (task) => task.title),
    get: (id: string) => byId(calendar.tasks, id),
    overdueCount: calendar.countOverdue,
    projectOccurrences: calendar.projectOccurrences,
  },
  notes: noReplies,
  tags: { list: () => records.tags, usage: records.countTags },
  customFields: {
    list: (entity) => ofEntity(records.customFields, entity),
    listAll: () => records.customFields,
  },
  savedViews: { list: (entity) => ofEntity(records.savedViews, entity) },
  activity: {
    list: () => business.activity,
    listForContact: () => business.activity,
    listForCompany: () => business.activity,
  },

  sms: {
    threads: () => texts.threads,
    list: texts.textsOf,
    unreadCount: () => 1,
    listScheduled: () => texts.scheduled,
    cancelScheduled: () => ({ gone: 0 }),
    deleteThread: ok,
    send: failed,
    uploadMedia: () => refused("MMS_UNAVAILABLE"),
    bulk: failed,
    media: failed,
    templates: {
      list: () => texts.templates,
      create: createLike(texts.templates),
      update: updateIn(texts.templates),
    },
  },
  smsOptOuts: {
    list: () => ({ optouts: texts.optouts }),
    add: () => ({ invalid: [], message: NOT_IN_PREVIEW }),
    remove: ok,
  },
  email: {
    isConfigured: () => true,
    unreadCount: () => 2,
    mailboxes: () => mail.mailboxes,
    accounts: () => mail.accounts,
    threads: ({ search, account } = {}) => ({
      threads: mail.findThreads(search, account),
      next_before: null,
    }),
    threadMessages: mail.messagesOf,
    messageBody: mail.bodyOf,
    snippets: mail.snippetsOf,
    listAttachments: mail.attachmentsOf,
    downloadAttachment: failed,
    openAttachment: failed,
    saveAttachmentAs: failed,
    syncNow: () => ({ inserted: 0, errors: [], needs_password: [] }),
    lastUsedAccount: () => ({ account_id: null }),
    microsoftStatus: () => ({ configured: true }),
    microsoftConnect: failed,
    configure: failed,
    disconnect: failed,
    setSignature: failed,
    testConnection: () => ({ ok: false, message: NOT_IN_PREVIEW }),
    answersTo: () => [],
    send: failed,
    bulk: failed,
    saveDraft: failed,
    sendAsList: (id) =>
      mail.aliases
        .filter(({ account_id }) => account_id === id)
        .map(({ email_address, ...alias }) => ({ ...alias, email: email_address })),
    sendAsAdd: failed,
    sendAsRemove: failed,
    sendAs: { list: () => mail.aliases },
  },
  emailTemplates: {
    list: () => mail.templates,
    create: createLike(mail.templates),
    update: updateIn(mail.templates),
  },
  emailSuppressions: {
    list: () => ({ suppressions: mail.suppressions }),
    add: () => ({ invalid: [], message: NOT_IN_PREVIEW }),
    remove: () => ({ still_bounced: false, message: NOT_IN_PREVIEW }),
  },
  emailPeople: { list: () => mail.people, add: failed },
  twilio: {
    numbers: { list: () => texts.numbers, add: failed, remove: ok, reorder: ok },
    previewImport: () => texts.importable,
    connectAccount: () => ({
      friendly_name: "Northfield Joinery",
      numbers_imported: 2,
      left: null,
    }),
    disconnectAccount: () => ({ left: null }),
    balance: () => ({
      available: true,
      balance: "42.18",
      currency: "USD",
      fetched_at: new Date().toISOString(),
    }),
    verifyCredentials: () => ({ ok: true, friendlyName: "" }),
  },
  voice: {
    getToken: failed,
    recentCalls: () => phone.calls,
    callsPage: phone.callsPage,
    callsForContact: (id) => phone.calls.filter(({ contact_id }) => contact_id === id),
    refreshCalls: () => ({ changed: 0 }),
    getMobileFallback: () => null,
    getCallForwardingEnabled: () => false,
    setIlvyAnswersInbound: () => ({ number: createLike(texts.numbers)({}) }),
  },
  voicemail: {
    markRead: ok,
    delete: ok,
    recording: failed,
    getTranscriptionEnabled: () => true,
    getCallRecordingEnabled: () => false,
    getCallTranscriptionEnabled: () => false,
  },
  voicemailDrops: { list: () => ({ ok: true, drops: [] }), create: () => refused("PREVIEW") },
  billing: { balance: () => ({ balance_cents: null, billing_status: "byo" }) },
  numbers: {
    search: ({ country = "US" }) => ({
      country,
      numbers: texts.offers,
      monthly_price: { amount: "1.15", currency: "USD" },
    }),
    purchase: failed,
  },
  ilvy: { listFollowupRules: () => [] },
  aiCalls: {
    active: () => ({ calls: [] }),
    list: () => ({ calls: phone.aiCalls, limit: 50, offset: 0, has_more: false }),
    stats: () => phone.stats,
    get: (id) => ({
      call: { ...(byId(phone.aiCalls, id) ?? failed()), transcript: phone.transcript },
    }),
    liveTranscript: () => ({ call_sid: "", turns: [] }),
    preflight: () => ({ ready: true, missing: [] }),
  },
  frontdesk: {
    account: () => ({ connected: true, problem: null }),
    briefGet: () => phone.briefReply,
    numberGet: () => phone.frontdeskNumber,
    spending: () => phone.spending,
    numbers: () => ({ numbers: [] }),
    answer: () => ({ number: createLike(texts.numbers)({}) }),
  },
  frontdeskSettings: {
    get: () => phone.modeSettings,
    update: (changes) => ({ ...phone.modeSettings, ...changes }),
  },

  meetingTypes: {
    getEmailSender: () => ({ ok: true, sender: "auto" }),
    list: () => ({ ok: true, items: business.meetingTypes, site: business.bookingSite }),
    slots: (_id, day) => ({ ok: true, slots: calendar.openTimes(day) }),
  },
  calendarFeed: {
    get: () => ({ url: `${business.bookingSite.base_url}/calendar/kX3v.ics`, reach: "everybody" }),
  },
  googleCalendar: {
    status: () => calendar.googleStatus,
    events: () => ({ events: calendar.googleEvents }),
    syncNow: () => ({ inserted: 1, updated: 2, deleted: 0, ignored: 3 }),
    connect: failed,
    disconnect: ok,
  },
  microsoftCalendar: {
    status: () => calendar.notConnected,
    connect: failed,
    syncNow: failed,
    disconnect: ok,
  },
  zoom: { status: () => calendar.noZoom, save: failed, test: failed, remove: ok },
  invoices: {
    list: ({ q = "", status } = {}) => ({
      ...billing.listed,
      invoices: status === "paid" ? [] : containing(billing.invoices, q, numberAndCustomer),
    }),
    get: (id) => byId(billing.invoices, id) ?? failed(),
    ledger: () => ({ payments: [], overpaid: null }),
    recurringGet: () => null,
    report: (kind) => billing.reports[kind],
  },
  creditNotes: { list: () => [] },
  quotes: {
    list: ({ q = "" } = {}) => ({
      ...billing.listedQuotes,
      quotes: containing(billing.quotes, q, numberAndCustomer),
    }),
    get: (id) => byId(billing.quotes, id) ?? failed(),
  },
  invoiceItems: {
    list: () => billing.items,
    create: createLike(billing.items),
    update: updateIn(billing.items),
  },
  invoiceSettings: {
    get: () => billing.settings,
    update: ({ currencies: _, ...changes }) => ({ ...billing.settings, ...changes }),
    refreshRates: failed,
    latestRate: failed,
    uploadLogo: failed,
    taxPresetsGet: () => [{ name: "HST 13%", rate: "13", is_default: true }],
    taxPresetsPut: ({ presets }) => presets,
    taxNumbersGet: () => [{ label: "GST/HST #", number: "123456789 RT0001" }],
    taxNumbersPut: ({ numbers }) => numbers,
    timeBillingGet: () => ({ default_rate: "90", rounding_minutes: 15, rounding_mode: "up" }),
    timeBillingPut: (billing) => billing,
    remindersGet: () => ({ enabled: true, days: [3, 10], before: [] }),
    remindersPut: ({ enabled = true, days = [3, 10], days_before = [] }) => ({
      enabled,
      days,
      before: days_before,
    }),
  },
  billingProfiles: { find: () => null },
  documents: {
    site: () => ({ reach: "everybody", own_sender: null }),
    templates: { list: () => documents.templates },
    requests: {
      list({ status, q = "" } = {}) {
        const requests = containing(
          documents.requests,
          q,
          (request) => `${request.title} ${request.signer_names}`,
        ).filter((request) => !status || request.status === status);
        return { requests, has_more: false, total: requests.length };
      },
    },
  },
  stripeConnect: {
    status: () => ({
      connected: false,
      business_name: null,
      email: null,
      charges_enabled: false,
      livemode: false,
    }),
  },
  timeEntries: {
    list: time.listTime,
    running: time.runningTime,
    rate: time.rateOfTime,
    summary: time.summarizeTime,
    start: time.startTime,
    stop: time.stopTime,
    create: (fields) => ({ entry: createLike(time.listTime().entries)(fields) }),
    update: (id, changes) => ({ entry: updateIn(time.listTime().entries)(id, changes) }),
    delete: ok,
  },
  recordFiles: {
    list: () => ({ files: business.files, used_bytes: 984_320, quota_bytes: 2 ** 30 }),
    image: drawPlaceholderImage,
    add: ({ name }) => ({ file: createLike(business.files)({ name }) }),
    rename: (id, name) => ({
      file: updateIn(business.files)(id, { name: /\.\w+$/.test(name) ? name : `${name}.jpg` }),
    }),
    bytes: () => new Uint8Array(),
  },
  contactPhotos: { list: () => ({ photos: {} }) },

  campaigns: {
    list: campaigns.listCampaigns,
    get: campaigns.getCampaign,
    analytics: campaigns.analytics,
    previewAudience: campaigns.previewAudience,
    listTemplates: () => ({ templates: campaigns.templates }),
    recipients: () => ({ recipients: [], total: 0, has_more: false, next_offset: null }),
    create: () => campaigns.getCampaign(campaigns.listCampaigns().campaigns[0]?.id ?? ""),
    update: campaigns.getCampaign,
  },
  forms: {
    list: () => ({ forms: campaigns.forms }),
    get: (id) => ({ form: byId(campaigns.forms, id) ?? failed() }),
    templates: () => ({ templates: campaigns.formTemplates }),
    submissions: (id) => ({ form: byId(campaigns.forms, id) ?? failed(), submissions: [] }),
    preview: () => ({ html: NOT_IN_PREVIEW }),
    create: () => ({ form: campaigns.forms[0] ?? failed() }),
    update: (id) => ({ form: byId(campaigns.forms, id) ?? failed() }),
  },
  sendingSettings: noReplies,
  resend: {
    status: () => ({
      connected: true,
      domain_verified: true,
      from_email: "maya@okafor.example.test",
      from_name: "Okafor Joinery",
      domain: "okafor.example.test",
      last_error: null,
    }),
    domains: () => ({ domains: [], stale: false }),
  },
  workflows: {
    list: () => workflows.workflows,
    get: workflows.getWorkflow,
    runs: workflows.runsOf,
    getSendCaps: () => sendCaps,
    getSendWindow: () => ({ days: [1, 2, 3, 4, 5], start_hour: 9, end_hour: 17 }),
    setSendCaps: (changes) => ({ ...sendCaps, caps: { ...sendCaps.caps, ...changes } }),
    setSendWindow: ({ window }) => window,
    previewSchedule: failed,
    create: createLike(workflows.workflows),
    update: updateIn(workflows.workflows),
    startableByTags: () => [],
    run: failed,
  },
  webhooks: { create: failed, test: failed },
  inboundWebhooks: { create: failed, rotateToken: failed },
  mcpKeys: {
    endpoint: () => ({ url: "https://okafor.example.test/mcp", reach: "everybody" }),
    create: failed,
  },
  importEntities: failed,
  import: {
    // Only the desktop program can read files.
    previewBuffer: failed,
    batches: () => [],
    undoWarnings: () => [],
    restore: (_path, mode) => ({
      ok: true,
      mode,
      imported: 0,
      skipped: 0,
      failed: 0,
      errors: [],
      kept_tables: [],
    }),
  },
  export: noReplies,
  pdf: noReplies,
  db: {
    stats: () => ({
      contacts: 64,
      companies: 8,
      deals: 14,
      messages: 3,
      folder: "/home/sam/Halvery/service",
    }),
    getPath: () => "/home/sam/Halvery/crm.db",
    getSize: () => 0,
    cutOffWork: () => [],
    appInfo: () => ({
      version: "0.1.0",
      browser: "Chrome/141.0",
      node: "",
      platform: "linux",
      arch: "x64",
    }),
  },
  admin: noReplies,
};

const byId = <T extends { id: string }>(list: T[], id: string): T | null =>
  list.find((item) => item.id === id) ?? null;

const containing = <T>(list: T[], query: string, text: (item: T) => string): T[] =>
  list.filter((item) => text(item).toLowerCase().includes(query.toLowerCase()));

const fullName = (contact: Contact) => `${contact.first_name} ${contact.last_name}`;

const numberAndCustomer = (document: BilledDocument) =>
  `${document.number} ${document.customer_name}`;

const ofEntity = <T extends { entity: string }>(list: T[], entity = ""): T[] =>
  list.filter((item) => !entity || item.entity === viewEntity(entity));
