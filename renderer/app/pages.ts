/**
 * Lists all pages, in the order of the sidebar. Each row has the routes and the title of a page, its entries in the
 * sidebar and in the command palette, and its name in usage reports:
 *
 *   load: async () => (await import("../contacts/contacts-page.tsx")).ContactsPage,
 */
import {
  Building2,
  Calendar,
  CalendarCheck,
  Clock,
  ConciergeBell,
  FileText,
  Handshake,
  House,
  Mail,
  Megaphone,
  MessageCircle,
  Phone,
  Receipt,
  UsersRound,
  Workflow,
} from "lucide-react";
import { type Page, setPages } from "../stores/pages.ts";
import { setSettingsSections } from "../stores/settings-sections.ts";
import "./record-parts.ts";
import { SETTINGS_SECTIONS } from "./settings-sections.ts";

export const PAGES: readonly Page[] = [
  {
    routes: ["/dashboard"],
    load: async () => (await import("../dashboard/home.tsx")).HomeDashboard,
    preload: async () => (await import("../dashboard/home.tsx")).preloadHome(),
    title: "Home",
    sidebar: { key: "home", icon: House, tile: "grey", place: "main", exact: true },
    jump: { label: "Dashboard", hint: "G D" },
  },
  {
    routes: ["/contacts"],
    load: async () => (await import("../contacts/list/page.tsx")).ContactsPage,
    title: "Contacts",
    sidebar: { key: "contacts", icon: UsersRound, tile: "blue", place: "main" },
    jump: { hint: "G C" },
    words: ["duplicates"],
  },
  {
    routes: ["/contacts/:id"],
    load: async () => (await import("../contacts/page/page.tsx")).ContactDetailPage,
  },
  {
    routes: ["/contacts/duplicates"],
    load: async () => (await import("../contacts/duplicates/page.tsx")).DuplicatesPage,
  },
  {
    routes: ["/deals", "/deals/:id"],
    load: async () => (await import("../deals/page.tsx")).DealsPage,
    title: "Deals",
    sidebar: { key: "deals", icon: Handshake, tile: "purple", place: "more" },
    jump: { label: "Deals pipeline", hint: "G P" },
    words: ["board"],
  },
  {
    routes: ["/companies"],
    load: async () => (await import("../companies/list/page.tsx")).CompaniesPage,
    title: "Companies",
    sidebar: { key: "companies", icon: Building2, tile: "blue", place: "more" },
    jump: {},
    words: [],
  },
  {
    routes: ["/companies/:id"],
    load: async () => (await import("../companies/page/page.tsx")).CompanyDetailPage,
  },
  {
    routes: ["/tasks", "/tasks/calendar"],
    load: async () => (await import("../calendar/route.tsx")).TasksRoute,
    title: "Calendar",
    sidebar: { key: "calendar", icon: Calendar, tile: "amber", place: "main" },
    jump: { hint: "G T" },
    words: ["calendar"],
  },
  {
    routes: ["/tasks/:id"],
    load: async () => (await import("../tasks/page.tsx")).TaskDetailPage,
  },
  {
    routes: ["/bookings"],
    load: async () => (await import("../bookings/page.tsx")).BookingsPage,
    title: "Bookings",
    sidebar: { key: "bookings", icon: CalendarCheck, tile: "amber", place: "main" },
    jump: {},
  },
  {
    routes: ["/sms"],
    load: async () => (await import("../texts/page.tsx")).TextsPage,
    title: "Texts",
    sidebar: { key: "texts", icon: MessageCircle, tile: "green", place: "main" },
    jump: { label: "SMS", hint: "G S" },
    words: ["bulk", "scheduled"],
  },
  {
    routes: ["/inbox"],
    load: async () => (await import("../email/inbox/page.tsx")).InboxPage,
    title: "Email",
    sidebar: { key: "email", icon: Mail, tile: "green", place: "main" },
    jump: {},
    words: ["bulk"],
  },
  {
    routes: ["/phone"],
    load: async () => (await import("../phone/calls/page.tsx")).PhonePage,
    title: "Phone",
    sidebar: { key: "phone", icon: Phone, tile: "green", place: "main" },
    jump: {},
    words: ["history"],
  },
  {
    routes: ["/phone/history"],
    load: async () => (await import("../phone/calls/history.tsx")).CallHistoryPage,
  },
  {
    routes: ["/campaigns"],
    load: async () => (await import("../campaigns/pages/list.tsx")).CampaignsPage,
    title: "Campaigns",
    sidebar: { key: "campaigns", icon: Megaphone, tile: "purple", place: "more" },
    jump: {},
    words: ["newsletters", "forms", "new"],
  },
  {
    routes: ["/campaigns/newsletters"],
    load: async () => (await import("../campaigns/pages/newsletters.tsx")).NewslettersPage,
  },
  {
    routes: ["/campaigns/new"],
    load: async () => (await import("../campaigns/pages/wizard/page.tsx")).NewCampaignPage,
  },
  {
    routes: ["/campaigns/:id"],
    load: async () => (await import("../campaigns/editor/page.tsx")).CampaignPage,
  },
  {
    routes: ["/campaigns/forms"],
    load: async () => (await import("../campaigns/forms/list.tsx")).FormsListPage,
  },
  {
    routes: ["/campaigns/forms/:id"],
    load: async () => (await import("../campaigns/forms/page.tsx")).FormEditorPage,
  },
  {
    routes: ["/workflows"],
    load: async () => (await import("../workflows/list/page.tsx")).WorkflowsPage,
    title: "Workflows",
    sidebar: { key: "workflows", icon: Workflow, tile: "purple", place: "more" },
    jump: {},
    words: ["new"],
  },
  {
    routes: ["/workflows/new"],
    load: async () => (await import("../workflows/editor/page.tsx")).NewWorkflowPage,
  },
  {
    routes: ["/workflows/:id"],
    load: async () => (await import("../workflows/editor/page.tsx")).WorkflowPage,
  },
  {
    routes: ["/billing"],
    load: async () => (await import("../billing/header.tsx")).BillingStart,
    title: "Billing",
    sidebar: {
      key: "billing",
      icon: Receipt,
      tile: "brick",
      place: "main",
      also: ["/quotes", "/invoices"],
    },
    jump: {},
  },
  {
    routes: ["/invoices"],
    load: async () => (await import("../billing/lists/invoices.tsx")).InvoicesListPage,
    title: "Invoices",
    words: ["new"],
  },
  {
    routes: ["/invoices/:id"],
    load: async () => (await import("../billing/pages/invoice.tsx")).InvoiceDetailPage,
  },
  {
    routes: ["/quotes"],
    load: async () => (await import("../billing/lists/quotes.tsx")).QuotesPage,
    title: "Quotes",
    words: ["new"],
  },
  {
    routes: ["/quotes/:id"],
    load: async () => (await import("../billing/pages/quote.tsx")).QuoteDetailPage,
  },
  {
    routes: ["/billing/reports"],
    load: async () => (await import("../billing/reports/page.tsx")).BillingReportsPage,
    words: ["reports"],
  },
  {
    routes: ["/invoices/new", "/invoices/:id/edit"],
    load: async () => (await import("../billing/editor/page.tsx")).InvoiceEditorPage,
  },
  {
    routes: ["/quotes/new", "/quotes/:id/edit"],
    load: async () => (await import("../billing/editor/page.tsx")).QuoteEditorPage,
  },
  {
    routes: ["/time"],
    load: async () => (await import("../time/page.tsx")).TimePage,
    title: "Time",
    sidebar: { key: "time", icon: Clock, tile: "brick", place: "more" },
    jump: {},
  },
  {
    routes: ["/documents"],
    load: async () => (await import("../documents/list/page.tsx")).DocumentsPage,
    title: "Documents",
    sidebar: { key: "documents", icon: FileText, tile: "brick", place: "main" },
    jump: {},
    words: ["templates", "send"],
  },
  {
    routes: ["/documents/templates/:id"],
    load: async () => (await import("../documents/template/page.tsx")).TemplatePage,
  },
  {
    routes: ["/documents/send"],
    load: async () => (await import("../documents/send/page.tsx")).SendForSigningPage,
  },
  {
    routes: ["/documents/:id"],
    load: async () => (await import("../documents/request/page.tsx")).SigningRequestPage,
  },
  {
    routes: ["/frontdesk"],
    load: async () => (await import("../frontdesk/page.tsx")).FrontdeskPage,
    title: "Frontdesk",
    jump: {},
    sidebar: {
      key: "frontdesk",
      icon: ConciergeBell,
      tile: "brick",
      place: "fixed",
    },
  },
  {
    routes: ["/import/companies"],
    load: async () => (await import("../import/index.ts")).ImportCompaniesPage,
    title: "Import",
  },
  {
    routes: ["/import/deals"],
    load: async () => (await import("../import/index.ts")).ImportDealsPage,
    title: "Import",
  },
  {
    routes: ["/import/email"],
    load: async () => (await import("../import/mailbox/page.tsx")).ImportFromEmailPage,
    title: "Import",
  },
  {
    routes: ["/settings", ...SETTINGS_SECTIONS.map(({ id }) => `/settings/${id}`)],
    load: async () => (await import("../settings/page.tsx")).SettingsPage,
    title: "Settings",
  },
  { routes: ["/settings/*"], redirect: "/settings" },
  { routes: ["/settings/booking"], redirect: "/bookings" },
  { routes: ["/settings/workflows"], redirect: "/workflows" },
  // Matches all addresses without a page.
  { routes: ["/*"], redirect: "/dashboard" },
  { routes: ["/voicemail"], redirect: "/phone" },
  { routes: ["/sequences/:id?", "/cadences/:id?"], redirect: "/workflows", words: [] },
];
setPages(PAGES);
setSettingsSections(SETTINGS_SECTIONS);
