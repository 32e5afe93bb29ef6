/** Invoices, quotes, payments, and how an account bills. */
import type {
  EmailDefaults,
  PublicLink,
  SendBody,
  SendReply,
  ShownDraft,
} from "../../domain/api/billing/documents.ts";
import type {
  Invoice,
  InvoiceFilter,
  InvoiceIssueBody,
  InvoicePayload,
  InvoiceSchedule,
  InvoiceScheduleBody,
  InvoiceSendBody,
  InvoicesReply,
} from "../../domain/api/billing/invoices.ts";
import type {
  CreditNote,
  CreditNoteBody,
  CreditNoteReply,
  LedgerReply,
  PaymentBody,
  PaymentReply,
  RefundBody,
  RefundReply,
} from "../../domain/api/billing/payments.ts";
import type {
  ConvertReply,
  Quote,
  QuoteFilter,
  QuotePayload,
  QuotesReply,
} from "../../domain/api/billing/quotes.ts";
import type { BillingReport, BillingReportKind } from "../../domain/api/billing/reports.ts";
import type {
  BillingProfile,
  BillingProfileBody,
  BillingProfileQuery,
  SavedItem,
  SavedItemBody,
} from "../../domain/api/billing/saved.ts";
import type {
  InvoiceSettingsPatch,
  InvoiceSettingsReply,
  PaymentReminderPatch,
  PaymentReminderSettings,
  StripeConnectStatus,
  TaxNumber,
  TaxNumbersReply,
  TaxPreset,
  TaxPresetsReply,
  TimeBilling,
} from "../../domain/api/billing/settings.ts";
import type { Change } from "../../domain/changes.ts";
import { group, passed, request } from "../operation.ts";
import type { IpcFailure } from "../result.ts";

type Done = { ok: true };

/** Where the user chose to save it. */
export type PdfSaved = { ok: true; path: string } | { ok: false; cancelled: true } | IpcFailure;

export const invoices = group("invoices", {
  report: passed<(kind: BillingReportKind, from?: string, to?: string) => BillingReport>(
    "GET /invoices/reports/:kind?from&to",
  ),
  list: passed<(filter?: InvoiceFilter) => InvoicesReply>("GET /invoices"),
  get: passed<(id: string) => Invoice>("GET /invoices/:id", "invoice"),
  /** The same link each time, until it is revoked. */
  publicLink: passed<(id: string) => PublicLink>("POST /invoices/:id/public-link"),
  revokePublicLink: passed<(id: string) => Done>("DELETE /invoices/:id/public-link"),
  create: passed<(draft: InvoicePayload) => Invoice>("POST /invoices", "invoice"),
  update: passed<(id: string, draft: InvoicePayload & Pick<Invoice, "updated_at">) => Invoice>(
    "PATCH /invoices/:id",
    "invoice",
  ),
  /** One that is issued already is answered as it is. */
  issue: passed<(id: string, shown: InvoiceIssueBody) => Invoice>(
    "POST /invoices/:id/issue",
    "invoice",
  ),
  send: passed<(id: string, options?: InvoiceSendBody) => SendReply>("POST /invoices/:id/send"),
  emailDefaults: passed<(id: string) => EmailDefaults>("GET /invoices/:id/email-defaults"),
  /** Deletes a draft, and voids what was issued. Unless confirmed, one with payments answers `INVOICE_HAS_PAYMENTS`. */
  delete: request<(id: string, options?: { confirmPaid?: boolean }) => Done | IpcFailure>(),
  recurringGet: passed<(id: string) => InvoiceSchedule | null>(
    "GET /invoices/:id/recurring",
    "schedule",
  ),
  /** Null where it is over by then. */
  recurringSet: passed<
    (id: string, schedule: Change<InvoiceScheduleBody>) => InvoiceSchedule | null
  >("PUT /invoices/:id/recurring", "schedule"),
  recurringStop: passed<(id: string) => Done>("DELETE /invoices/:id/recurring"),
  ledger: passed<(id: string) => LedgerReply>("GET /invoices/:id/payments"),
  recordPayment: passed<(id: string, payment: PaymentBody) => PaymentReply>(
    "POST /invoices/:id/payments",
  ),
  reversePayment: passed<(paymentId: string) => Done>("DELETE /invoice-payments/:id"),
  /** Through Stripe. */
  refundPayment: request<(paymentId: string, refund: RefundBody) => RefundReply>(),
  savePdf: request<(id: string, number?: string | null) => PdfSaved>({
    fill: (id, name) => [id, name ?? null],
  }),
  /** The PDF that was saved last, of an invoice or a quote. */
  openSavedPdf: request<() => { ok: boolean }>({ channel: "serverPdf:openLast" }),
});

export const quotes = group("quotes", {
  list: passed<(filter?: QuoteFilter) => QuotesReply>("GET /quotes"),
  get: passed<(id: string) => Quote>("GET /quotes/:id", "quote"),
  create: passed<(draft: QuotePayload) => Quote>("POST /quotes", "quote"),
  update: passed<(id: string, draft: QuotePayload & Pick<Quote, "updated_at">) => Quote>(
    "PATCH /quotes/:id",
    "quote",
  ),
  issue: passed<(id: string, shown: ShownDraft) => Quote>("POST /quotes/:id/issue", "quote"),
  send: passed<(id: string, options?: SendBody) => SendReply>("POST /quotes/:id/send"),
  emailDefaults: passed<(id: string) => EmailDefaults>("GET /quotes/:id/email-defaults"),
  accept: passed<(id: string, name?: string) => Quote>(
    "POST /quotes/:id/accept {accepted_by_name}",
    "quote",
  ),
  decline: passed<(id: string, reason?: string) => Quote>(
    "POST /quotes/:id/decline {reason}",
    "quote",
  ),
  convert: passed<(id: string) => ConvertReply>("POST /quotes/:id/convert"),
  /** Deletes a draft, and voids what was issued. Refused unless confirmed while a paid deposit is on no invoice. */
  delete: passed<(id: string, options?: { confirmPaid?: boolean }) => Done>(
    "DELETE /quotes/:id?confirm_paid",
    { fill: (id, options) => [id, options?.confirmPaid === true] },
  ),
  publicLink: passed<(id: string) => PublicLink>("POST /quotes/:id/public-link"),
  revokePublicLink: passed<(id: string) => Done>("DELETE /quotes/:id/public-link"),
  savePdf: request<(id: string, number?: string | null) => PdfSaved>({
    fill: (id, name) => [id, name ?? null],
  }),
});

export const creditNotes = group("creditNotes", {
  list: passed<(invoiceId: string) => CreditNote[]>(
    "GET /invoices/:id/credit-notes",
    "credit_notes",
  ),
  issue: passed<(invoiceId: string, credit: CreditNoteBody) => CreditNoteReply>(
    "POST /invoices/:id/credit-notes",
  ),
  send: passed<(id: string) => SendReply>("POST /credit-notes/:id/send"),
  void: passed<(id: string) => Done>("DELETE /credit-notes/:id"),
  openPdf: request<(id: string) => Done>(),
});

export const invoiceItems = group("invoice-items", {
  list: passed<() => SavedItem[]>("GET /invoice-items", "items"),
  get: passed<(id: string) => SavedItem>("GET /invoice-items/:id", "item"),
  create: passed<(item: SavedItemBody) => SavedItem>("POST /invoice-items", "item"),
  update: passed<(id: string, item: Change<SavedItemBody>) => SavedItem>(
    "PATCH /invoice-items/:id",
    "item",
  ),
  delete: passed<(id: string) => Done>("DELETE /invoice-items/:id"),
});

export const billingProfiles = group("billing-profiles", {
  list: passed<() => BillingProfile[]>("GET /billing-profiles", "profiles"),
  find: passed<(customer: BillingProfileQuery) => BillingProfile | null>(
    "GET /billing-profiles",
    "profile",
  ),
  create: passed<(profile: Change<BillingProfileBody>) => BillingProfile>(
    "POST /billing-profiles",
    "profile",
  ),
  update: passed<(id: string, changes: Change<BillingProfileBody>) => BillingProfile>(
    "PATCH /billing-profiles/:id",
    "profile",
  ),
  delete: passed<(id: string) => Done>("DELETE /billing-profiles/:id"),
});

export const invoiceSettings = group("invoice-settings", {
  get: passed<() => InvoiceSettingsReply>("GET /invoice-settings"),
  update:
    passed<(changes: Change<InvoiceSettingsPatch>) => InvoiceSettingsReply>(
      "PATCH /invoice-settings",
    ),
  /** Looks up all rates that the user hasn't typed. */
  refreshRates: passed<() => InvoiceSettingsReply>("POST /invoice-settings/refresh-rates"),
  /** What the account's own currency buys of another one today; null where nobody publishes that. */
  latestRate: passed<(currency: string) => string | null>(
    "GET /invoice-settings/rates/:currency",
    "rate",
  ),
  taxPresetsGet: passed<() => TaxPreset[]>("GET /invoice-settings/tax-presets", "presets"),
  taxPresetsPut: passed<(change: Change<TaxPresetsReply>) => TaxPreset[]>(
    "PUT /invoice-settings/tax-presets",
    "presets",
  ),
  taxNumbersGet: passed<() => TaxNumber[]>("GET /invoice-settings/tax-numbers", "numbers"),
  timeBillingGet: passed<() => TimeBilling>("GET /invoice-settings/time-billing", "time_billing"),
  timeBillingPut: passed<(billing: Change<TimeBilling>) => TimeBilling>(
    "PUT /invoice-settings/time-billing",
    "time_billing",
  ),
  taxNumbersPut: passed<(change: Change<TaxNumbersReply>) => TaxNumber[]>(
    "PUT /invoice-settings/tax-numbers",
    "numbers",
  ),
  remindersGet: passed<() => PaymentReminderSettings>("GET /invoice-settings/reminders"),
  /** What is left out stays as it is. */
  remindersPut: passed<(changes: Change<PaymentReminderPatch>) => PaymentReminderSettings>(
    "PUT /invoice-settings/reminders",
  ),
  /** Only stores the picture; `update` then puts its address into the settings. */
  uploadLogo: passed<(base64: string, type: string, fileName: string) => { url: string }>(
    "POST /campaigns/upload-image {data_b64, mime, original_filename}",
  ),
});

export const stripeConnect = group("stripe-connect", {
  status: passed<() => StripeConnectStatus>("GET /stripe-connect"),
  /** Answers the page on which the account is connected. */
  start: passed<() => { url: string }>("POST /stripe-connect/start"),
  disconnect: passed<() => Done>("POST /stripe-connect/disconnect"),
});
