import type { InvoiceTax } from "./documents.ts";

export interface BusinessDetails {
  business_name: string | null;
  business_email: string | null;
  business_phone: string | null;
  business_address: string | null;
  /** Is printed only when the account has no tax numbers. */
  business_tax_id: string | null;
  business_website: string | null;
  logo_url: string | null;
}

export interface InvoiceSettings extends BusinessDetails {
  /** Is printed under "How to pay". */
  payment_instructions: string | null;
  /** Null means the usual text. */
  email_subject: string | null;
  email_message: string | null;
  /** The account's own currency. All exchange rates are relative to it. */
  default_currency: string;
  /** True when the service chose the currency and nobody has confirmed it. */
  default_currency_is_guess: boolean;
  default_terms_days: number | null;
  default_notes: string | null;
  default_terms_text: string | null;
}

export interface InvoiceNumbering {
  prefix: string;
  /** How many digits the number has at least. Zeros fill it up. */
  padding: number;
  next_number: number;
  /** True after older records were restored, until the user says with which number to continue. */
  is_unsure: boolean;
}

export interface ExchangeRate {
  currency: string;
  /** How much of `currency` one unit of the account's own currency buys, as decimal text. */
  rate: string;
  /** The user typed this rate, so automatic updates don't change it. */
  is_manual: boolean;
}

export interface InvoiceSettingsReply {
  settings: InvoiceSettings;
  numbering: InvoiceNumbering;
  currencies: ExchangeRate[];
  /** The taxes of the last issued invoice that has any. New documents start with them if no taxes are saved. */
  last_taxes?: InvoiceTax[];
}

/** Missing values stay unchanged. */
export interface InvoiceSettingsPatch extends Partial<InvoiceSettings> {
  number_prefix?: string;
  number_padding?: number;
  /** Is refused if a number would be used twice. */
  next_number?: number;
  /** The whole table: a rate for each currency. The service looks up the rate where the text is empty. */
  currencies?: Record<string, string>;
}

export interface TaxPreset {
  name: string;
  /** Percent. */
  rate: string;
  /** At most one preset is the default. */
  is_default: boolean;
}

export interface TaxPresetsReply {
  presets: TaxPreset[];
}

export interface TaxNumber {
  /** The name of the tax number, such as "GST/HST #". */
  label: string;
  number: string;
}

export interface TaxNumbersReply {
  numbers: TaxNumber[];
}

/** How time entries become lines of an invoice. */
export interface TimeBilling {
  /** The price of an hour, for entries without a rate of their own. */
  default_rate: string | null;
  rounding_minutes: 0 | 6 | 10 | 15 | 30;
  rounding_mode: "up" | "nearest";
}

export interface TimeBillingReply {
  time_billing: TimeBilling;
}

export interface PaymentReminderSettings {
  enabled: boolean;
  /** Days after the due date. `before` has those before it. */
  days: number[];
  before: number[];
}

/** Has `days_before` because in a change, `before` holds the values that the user began with. */
export interface PaymentReminderPatch {
  enabled?: boolean;
  days?: number[];
  days_before?: number[];
}

/** The account's own Stripe account, which takes card payments from its customers. */
export interface StripeConnectStatus {
  connected: boolean;
  business_name: string | null;
  email: string | null;
  /** Whether Stripe allows card payments for the account. */
  charges_enabled: boolean;
  /** False when the account accepts only test cards. */
  livemode: boolean;
}
