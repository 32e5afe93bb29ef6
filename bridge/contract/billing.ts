/** Invoices, quotes and payments. */
import { group, later } from "../operation.ts";

export const invoices = group("invoices", {
  report: later(),
  list: later(),
  get: later(),
  publicLink: later(),
  revokePublicLink: later(),
  create: later(),
  update: later(),
  issue: later(),
  send: later(),
  emailDefaults: later(),
  delete: later(),
  recurringGet: later(),
  recurringSet: later(),
  recurringStop: later(),
  ledger: later(),
  recordPayment: later(),
  reversePayment: later(),
  refundPayment: later(),
  savePdf: later({ fill: (id, name) => [id, name ?? null] }),
  openSavedPdf: later({ channel: "serverPdf:openLast" }),
});

export const quotes = group("quotes", {
  list: later(),
  get: later(),
  create: later(),
  update: later(),
  issue: later(),
  send: later(),
  emailDefaults: later(),
  accept: later(),
  decline: later(),
  convert: later(),
  delete: later(),
  publicLink: later(),
  revokePublicLink: later(),
  savePdf: later({ fill: (id, name) => [id, name ?? null] }),
});

export const creditNotes = group("creditNotes", {
  list: later(),
  issue: later(),
  send: later(),
  void: later(),
  openPdf: later(),
});

export const invoiceItems = group("invoice-items", {
  list: later(),
  get: later(),
  create: later(),
  update: later(),
  delete: later(),
});

export const billingProfiles = group("billing-profiles", {
  list: later(),
  find: later(),
  create: later(),
  update: later(),
  delete: later(),
});

export const invoiceSettings = group("invoice-settings", {
  get: later<() => { settings: { default_currency: string } }>(),
  update: later(),
  refreshRates: later(),
  taxPresetsGet: later(),
  taxPresetsPut: later(),
  taxNumbersGet: later(),
  timeBillingGet: later(),
  timeBillingPut: later(),
  taxNumbersPut: later(),
  remindersGet: later(),
  remindersPut: later(),
  uploadLogo: later(),
});

export const stripeConnect = group("stripe-connect", {
  status: later(),
  start: later(),
  disconnect: later(),
});
