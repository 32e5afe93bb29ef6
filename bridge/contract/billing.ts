/** Invoices, quotes, payments and the billing settings. */
import type {
  DraftVersion,
  EmailDefaults,
  PublicLink,
  SendBody,
  SendReply,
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
import { forward, group, request } from "../operation.ts";
import type { IpcFailure } from "../result.ts";

type Done = { ok: true };

export type PdfSaved = { ok: true; path: string } | { ok: false; cancelled: true } | IpcFailure;

export const invoices = group("invoices", {
  report: forward<(kind: BillingReportKind, from?: string, to?: string) => BillingReport>(
    "GET /invoices/reports/:kind?from&to",
  ),
  list: forward<(filter?: InvoiceFilter) => InvoicesReply>("GET /invoices"),
  get: forward<(id: string) => Invoice>("GET /invoices/:id", "invoice"),
  publicLink: forward<(id: string) => PublicLink>("POST /invoices/:id/public-link"),
  revokePublicLink: forward<(id: string) => Done>("DELETE /invoices/:id/public-link"),
  create: forward<(draft: InvoicePayload) => Invoice>("POST /invoices", "invoice"),
  update: forward<(id: string, draft: InvoicePayload & Pick<Invoice, "updated_at">) => Invoice>(
    "PATCH /invoices/:id",
    "invoice",
  ),
  /** Returns an issued invoice unchanged. */
  issue: forward<(id: string, shown: InvoiceIssueBody) => Invoice>(
    "POST /invoices/:id/issue",
    "invoice",
  ),
  send: forward<(id: string, options?: InvoiceSendBody) => SendReply>("POST /invoices/:id/send"),
  emailDefaults: forward<(id: string) => EmailDefaults>("GET /invoices/:id/email-defaults"),
  /**
   * Deletes a draft, and voids an issued invoice. With payments, returns `INVOICE_HAS_PAYMENTS` unless `confirmPaid`.
   */
  delete: request<(id: string, options?: { confirmPaid?: boolean }) => Done | IpcFailure>(),
  recurringGet: forward<(id: string) => InvoiceSchedule | null>(
    "GET /invoices/:id/recurring",
    "schedule",
  ),
  /** Returns null if the schedule has no further dates. */
  recurringSet: forward<
    (id: string, schedule: Change<InvoiceScheduleBody>) => InvoiceSchedule | null
  >("PUT /invoices/:id/recurring", "schedule"),
  recurringStop: forward<(id: string) => Done>("DELETE /invoices/:id/recurring"),
  ledger: forward<(id: string) => LedgerReply>("GET /invoices/:id/payments"),
  recordPayment: forward<(id: string, payment: PaymentBody) => PaymentReply>(
    "POST /invoices/:id/payments",
  ),
  reversePayment: forward<(paymentId: string) => Done>("DELETE /invoice-payments/:id"),
  /** Refunds it through Stripe. */
  refundPayment: request<(paymentId: string, refund: RefundBody) => RefundReply>(),
  savePdf: request<(id: string, number?: string | null) => PdfSaved>({
    fill: (id, name) => [id, name ?? null],
  }),
  /** Opens the last saved invoice or quote. */
  openSavedPdf: request<() => { ok: boolean }>({ channel: "serverPdf:openLast" }),
});

export const quotes = group("quotes", {
  list: forward<(filter?: QuoteFilter) => QuotesReply>("GET /quotes"),
  get: forward<(id: string) => Quote>("GET /quotes/:id", "quote"),
  create: forward<(draft: QuotePayload) => Quote>("POST /quotes", "quote"),
  update: forward<(id: string, draft: QuotePayload & Pick<Quote, "updated_at">) => Quote>(
    "PATCH /quotes/:id",
    "quote",
  ),
  issue: forward<(id: string, shown: DraftVersion) => Quote>("POST /quotes/:id/issue", "quote"),
  send: forward<(id: string, options?: SendBody) => SendReply>("POST /quotes/:id/send"),
  emailDefaults: forward<(id: string) => EmailDefaults>("GET /quotes/:id/email-defaults"),
  accept: forward<(id: string, name?: string) => Quote>(
    "POST /quotes/:id/accept {accepted_by_name}",
    "quote",
  ),
  decline: forward<(id: string, reason?: string) => Quote>(
    "POST /quotes/:id/decline {reason}",
    "quote",
  ),
  convert: forward<(id: string) => ConvertReply>("POST /quotes/:id/convert"),
  /** Deletes a draft, and voids an issued quote. A paid deposit that is on no invoice yet needs `confirmPaid`. */
  delete: forward<(id: string, options?: { confirmPaid?: boolean }) => Done>(
    "DELETE /quotes/:id?confirm_paid",
    { fill: (id, options) => [id, options?.confirmPaid === true] },
  ),
  publicLink: forward<(id: string) => PublicLink>("POST /quotes/:id/public-link"),
  revokePublicLink: forward<(id: string) => Done>("DELETE /quotes/:id/public-link"),
  savePdf: request<(id: string, number?: string | null) => PdfSaved>({
    fill: (id, name) => [id, name ?? null],
  }),
});

export const creditNotes = group("creditNotes", {
  list: forward<(invoiceId: string) => CreditNote[]>(
    "GET /invoices/:id/credit-notes",
    "credit_notes",
  ),
  issue: forward<(invoiceId: string, credit: CreditNoteBody) => CreditNoteReply>(
    "POST /invoices/:id/credit-notes",
  ),
  send: forward<(id: string) => SendReply>("POST /credit-notes/:id/send"),
  void: forward<(id: string) => Done>("DELETE /credit-notes/:id"),
  openPdf: request<(id: string) => Done>(),
});

export const invoiceItems = group("invoice-items", {
  list: forward<() => SavedItem[]>("GET /invoice-items", "items"),
  get: forward<(id: string) => SavedItem>("GET /invoice-items/:id", "item"),
  create: forward<(item: SavedItemBody) => SavedItem>("POST /invoice-items", "item"),
  update: forward<(id: string, item: Change<SavedItemBody>) => SavedItem>(
    "PATCH /invoice-items/:id",
    "item",
  ),
  delete: forward<(id: string) => Done>("DELETE /invoice-items/:id"),
});

export const billingProfiles = group("billing-profiles", {
  list: forward<() => BillingProfile[]>("GET /billing-profiles", "profiles"),
  find: forward<(customer: BillingProfileQuery) => BillingProfile | null>(
    "GET /billing-profiles",
    "profile",
  ),
  create: forward<(profile: Change<BillingProfileBody>) => BillingProfile>(
    "POST /billing-profiles",
    "profile",
  ),
  update: forward<(id: string, changes: Change<BillingProfileBody>) => BillingProfile>(
    "PATCH /billing-profiles/:id",
    "profile",
  ),
  delete: forward<(id: string) => Done>("DELETE /billing-profiles/:id"),
});

export const invoiceSettings = group("invoice-settings", {
  get: forward<() => InvoiceSettingsReply>("GET /invoice-settings"),
  update:
    forward<(changes: Change<InvoiceSettingsPatch>) => InvoiceSettingsReply>(
      "PATCH /invoice-settings",
    ),
  /** Keeps the rates that the user has entered. */
  refreshRates: forward<() => InvoiceSettingsReply>("POST /invoice-settings/refresh-rates"),
  /** Returns how much of this currency one unit of the account's own buys. Null if no rate is published. */
  latestRate: forward<(currency: string) => string | null>(
    "GET /invoice-settings/rates/:currency",
    "rate",
  ),
  taxPresetsGet: forward<() => TaxPreset[]>("GET /invoice-settings/tax-presets", "presets"),
  taxPresetsPut: forward<(change: Change<TaxPresetsReply>) => TaxPreset[]>(
    "PUT /invoice-settings/tax-presets",
    "presets",
  ),
  taxNumbersGet: forward<() => TaxNumber[]>("GET /invoice-settings/tax-numbers", "numbers"),
  timeBillingGet: forward<() => TimeBilling>("GET /invoice-settings/time-billing", "time_billing"),
  timeBillingPut: forward<(billing: Change<TimeBilling>) => TimeBilling>(
    "PUT /invoice-settings/time-billing",
    "time_billing",
  ),
  taxNumbersPut: forward<(change: Change<TaxNumbersReply>) => TaxNumber[]>(
    "PUT /invoice-settings/tax-numbers",
    "numbers",
  ),
  remindersGet: forward<() => PaymentReminderSettings>("GET /invoice-settings/reminders"),
  /** Changes only the given fields. */
  remindersPut: forward<(changes: Change<PaymentReminderPatch>) => PaymentReminderSettings>(
    "PUT /invoice-settings/reminders",
  ),
  /** Only stores the picture. `update` saves its address. */
  uploadLogo: forward<(base64: string, type: string, fileName: string) => { url: string }>(
    "POST /campaigns/upload-image {data_b64, mime, original_filename}",
  ),
});

export const stripeConnect = group("stripe-connect", {
  status: forward<() => StripeConnectStatus>("GET /stripe-connect"),
  /** Returns the page on which the user connects the account. */
  start: forward<() => { url: string }>("POST /stripe-connect/start"),
  disconnect: forward<() => Done>("POST /stripe-connect/disconnect"),
});
