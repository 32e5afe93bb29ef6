/** Loads the draft, or the usual values of the account and the customer. */
import type { InvoiceTax } from "../../../domain/api/billing/documents.ts";
import type { Invoice } from "../../../domain/api/billing/invoices.ts";
import type { Quote } from "../../../domain/api/billing/quotes.ts";
import type { BillingProfile, SavedItem } from "../../../domain/api/billing/saved.ts";
import type { TaxPreset } from "../../../domain/api/billing/settings.ts";
import type { Rates } from "../../../domain/exchange.ts";
import { normalizeTaxRate } from "../../../domain/invoices.ts";
import { apiClient } from "../../api/client.ts";
import { contactFullName } from "../../records/contact-name.ts";
import { loadOrFallback } from "../../records/partial-load.ts";
import { homeCurrencyCode } from "../../ui/money.ts";
import type { DocumentKind } from "../kinds.ts";
import { presetTax } from "./taxes.ts";
import { type BilledRecord, type EditorValues, newValues, valuesOf } from "./values.ts";

export interface Setup {
  /** The names of the parts that could not be loaded. */
  failed: string[];
  /** Null for a new document. */
  draft: Invoice | Quote | null;
  start: EditorValues;
  /** For customers without a billing profile. */
  defaults: BillingDefaults;
  base: string;
  rates: Rates;
  items: SavedItem[];
  presets: TaxPreset[];
  /** The taxes with which new documents begin. */
  usualTaxes: InvoiceTax[];
}

export type BillingDefaults = Pick<EditorValues, "currency" | "terms">;

export const INVOICE_DEFAULTS = "your invoice defaults";
export const SAVED_TAXES = "saved taxes";

/** `billed` is the contact or company for which a new document is made. */
export async function loadSetup(
  kind: DocumentKind,
  id: string | undefined,
  billed: Pick<BilledRecord, "kind" | "id"> | null,
): Promise<Setup> {
  const failed: string[] = [];
  const { invoiceSettings, invoiceItems } = apiClient;
  const [draft, settingsReply, items, presets, customer] = await Promise.all([
    id ? (kind === "invoice" ? apiClient.invoices.get(id) : apiClient.quotes.get(id)) : null,
    loadOrFallback(invoiceSettings.get(), null, INVOICE_DEFAULTS, failed),
    loadOrFallback(invoiceItems.list(), [], "saved items", failed),
    loadOrFallback(invoiceSettings.taxPresetsGet(), [], SAVED_TAXES, failed),
    billed && loadOrFallback(billedRecord(billed), null, "the customer", failed),
  ]);
  const settings = settingsReply?.settings;
  const base = settings?.default_currency ?? homeCurrencyCode();
  const defaults = { currency: base, terms: settings?.default_terms_days ?? 30 };
  const tax = presets.find(({ is_default, rate }) => is_default && Number(normalizeTaxRate(rate)));
  const lastTaxes = presets.length === 0 ? (settingsReply?.last_taxes ?? []) : [];
  const usualTaxes = tax ? [presetTax(tax, "t1")] : lastTaxes;
  return {
    failed,
    draft,
    defaults,
    base,
    rates: Object.fromEntries(
      (settingsReply?.currencies ?? []).map(({ currency, rate }) => [currency, rate]),
    ),
    items,
    presets,
    usualTaxes,
    start: draft
      ? valuesOf(draft, presets)
      : newValues({
          ...defaults,
          notes: settings?.default_notes ?? "",
          conditions: settings?.default_terms_text ?? "",
          taxes: usualTaxes,
          ...(customer && { customer: customer.record }),
          ...(customer?.profile && defaultsOf(customer.profile)),
        }),
  };
}

export const defaultsOf = ({ currency, payment_terms_days }: BillingProfile): BillingDefaults => ({
  currency,
  terms: payment_terms_days,
});

/**
 * Returns what changes when the user chooses another customer. Values from the former customer's profile are replaced,
 * typed values stay. The profile arrives late, so values that the user has changed since the choice stay, too.
 */
export function changedDefaults(
  [chosen, now]: [atChoice: BillingDefaults, now: BillingDefaults],
  former: BillingProfile | null,
  next: BillingProfile | null,
  defaults: BillingDefaults,
): Partial<BillingDefaults> {
  const old = former && defaultsOf(former);
  const { currency, terms } = next ? defaultsOf(next) : defaults;
  const isReplaced = (name: keyof BillingDefaults) =>
    now[name] === chosen[name] && (next !== null || now[name] === old?.[name]);
  return {
    ...(isReplaced("currency") && { currency }),
    ...(isReplaced("terms") && { terms }),
  };
}

export const findProfile = ({ kind, id }: Pick<BilledRecord, "kind" | "id">) =>
  apiClient.billingProfiles.find({ [`${kind}_id`]: id });

async function billedRecord({ kind, id }: Pick<BilledRecord, "kind" | "id">) {
  const [found, profile] = await Promise.all([
    kind === "contact" ? apiClient.contacts.get(id) : apiClient.companies.get(id),
    findProfile({ kind, id }),
  ]);
  if (!found) return null;
  const name = "name" in found ? found.name : contactFullName(found);
  return { record: { kind, id, name }, profile };
}
