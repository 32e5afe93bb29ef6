/** What the editor begins with: the draft, or what the account and the customer usually have. */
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
  /** What couldn't be read. */
  failed: string[];
  /** Null for a new one. */
  draft: Invoice | Quote | null;
  start: EditorValues;
  /** For who isn't billed in a way of their own. */
  usual: Usual;
  base: string;
  rates: Rates;
  items: SavedItem[];
  presets: TaxPreset[];
}

export type Usual = Pick<EditorValues, "currency" | "terms">;

export const INVOICE_DEFAULTS = "your invoice defaults";
export const SAVED_TAXES = "saved taxes";

/** `billed` names the contact or company that a new one is for. */
export async function loadSetup(
  kind: DocumentKind,
  id: string | undefined,
  billed: Pick<BilledRecord, "kind" | "id"> | null,
): Promise<Setup> {
  const failed: string[] = [];
  const { invoiceSettings, invoiceItems } = apiClient;
  const [draft, defaults, items, presets, customer] = await Promise.all([
    id ? (kind === "invoice" ? apiClient.invoices.get(id) : apiClient.quotes.get(id)) : null,
    loadOrFallback(invoiceSettings.get(), null, INVOICE_DEFAULTS, failed),
    loadOrFallback(invoiceItems.list(), [], "saved items", failed),
    loadOrFallback(invoiceSettings.taxPresetsGet(), [], SAVED_TAXES, failed),
    billed && loadOrFallback(billedRecord(billed), null, "the customer", failed),
  ]);
  const settings = defaults?.settings;
  const base = settings?.default_currency ?? homeCurrencyCode();
  const usual = { currency: base, terms: settings?.default_terms_days ?? 30 };
  const tax = presets.find(({ is_default, rate }) => is_default && Number(normalizeTaxRate(rate)));
  return {
    failed,
    draft,
    usual,
    base,
    rates: Object.fromEntries(
      (defaults?.currencies ?? []).map(({ currency, rate }) => [currency, rate]),
    ),
    items,
    presets,
    start: draft
      ? valuesOf(draft, presets)
      : newValues({
          ...usual,
          notes: settings?.default_notes ?? "",
          conditions: settings?.default_terms_text ?? "",
          taxes: tax ? [presetTax(tax, "t1")] : [],
          ...(customer && { customer: customer.record }),
          ...(customer?.profile && usualOf(customer.profile)),
        }),
  };
}

/** How they are usually billed. */
export const usualOf = ({ currency, payment_terms_days }: BillingProfile): Usual => ({
  currency,
  terms: payment_terms_days,
});

/** What changes with the customer: what the former one brought along goes with them, what was typed stays. */
export function usualAfter(
  now: Usual,
  former: BillingProfile | null,
  next: BillingProfile | null,
  usual: Usual,
): Partial<Usual> {
  if (next) return usualOf(next);
  const brought = former && usualOf(former);
  return {
    ...(now.currency === brought?.currency && { currency: usual.currency }),
    ...(now.terms === brought?.terms && { terms: usual.terms }),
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
