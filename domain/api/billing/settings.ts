/** What the desktop and the account service tell each other about how an account bills. */

/** As the account's customers see it. */
export interface BusinessDetails {
  business_name: string | null;
  business_email: string | null;
  business_phone: string | null;
  business_address: string | null;
  /** Printed while there are no tax numbers. */
  business_tax_id: string | null;
  business_website: string | null;
  logo_url: string | null;
}

export interface InvoiceSettings extends BusinessDetails {
  /** "How to pay" */
  payment_instructions: string | null;
  /** Null: the usual wording. */
  email_subject: string | null;
  email_message: string | null;
  /** The account's own currency, against which all rates are told. */
  default_currency: string;
  /** The service chose it, and nobody has confirmed it. */
  default_currency_is_guess: boolean;
  default_terms_days: number | null;
  default_notes: string | null;
  default_terms_text: string | null;
}

export interface InvoiceNumbering {
  prefix: string;
  /** Digits of the number, filled up with zeros. */
  padding: number;
  next_number: number;
  /** Older records were brought back, and nobody has said yet where the numbers go on. */
  is_unsure: boolean;
}

export interface ExchangeRate {
  currency: string;
  /** What one unit of the account's own currency buys of it, as decimal text. */
  rate: string;
  /** Typed by the user, so no refresh changes it. */
  is_manual: boolean;
}

export interface InvoiceSettingsReply {
  settings: InvoiceSettings;
  numbering: InvoiceNumbering;
  currencies: ExchangeRate[];
}

/** What is left out stays as it is. */
export interface InvoiceSettingsPatch extends Partial<InvoiceSettings> {
  number_prefix?: string;
  number_padding?: number;
  /** Refused where it would give out a number again. */
  next_number?: number;
  /** The whole table: a rate by currency, or an empty text to have it looked up. */
  currencies?: Record<string, string>;
}

export interface TaxPreset {
  name: string;
  /** Percent. */
  rate: string;
  /** Of at most one. */
  is_default: boolean;
}

export interface TaxPresetsReply {
  presets: TaxPreset[];
}

export interface TaxNumber {
  /** What it is, such as "GST/HST #". */
  label: string;
  number: string;
}

export interface TaxNumbersReply {
  numbers: TaxNumber[];
}

/** How worked time becomes lines of an invoice. */
export interface TimeBilling {
  /** For an hour, where an entry has no rate of its own. */
  default_rate: string | null;
  rounding_minutes: 0 | 6 | 10 | 15 | 30;
  rounding_mode: "up" | "nearest";
}

export interface TimeBillingReply {
  time_billing: TimeBilling;
}

export interface PaymentReminderSettings {
  enabled: boolean;
  /** After the due date. */
  days: number[];
  before: number[];
}

/** A change says by `before` from what its user began, so the days before the due date have a name of their own. */
export interface PaymentReminderPatch {
  enabled?: boolean;
  days?: number[];
  days_before?: number[];
}

/** The account's own Stripe account, through which its customers pay by card. */
export interface StripeConnectStatus {
  connected: boolean;
  business_name: string | null;
  email: string | null;
  /** Stripe lets it take card payments. */
  charges_enabled: boolean;
  /** False where only test cards work. */
  livemode: boolean;
}
