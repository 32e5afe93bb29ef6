/** The values of the invoicing settings, and the request that is made from them. */
import type {
  ExchangeRate,
  InvoiceSettingsPatch,
  InvoiceSettingsReply,
} from "../../../domain/api/billing/settings.ts";
import { exchangeRateFault } from "../amounts.ts";

export interface RateRow {
  key: string;
  currency: string;
  rate: string;
  /** Whether the user has typed the rate. Then it is never looked up. */
  isManual: boolean;
}

export interface InvoicingValues {
  payment_instructions: string;
  email_subject: string;
  email_message: string;
  default_currency: string;
  default_terms_days: string;
  default_notes: string;
  default_terms_text: string;
  number_prefix: string;
  number_padding: string;
  next_number: string;
  currencies: RateRow[];
}

export type InvoicingText = Exclude<keyof InvoicingValues, "currencies">;

export const valuesOf = (reply: InvoiceSettingsReply): InvoicingValues => {
  const { settings, numbering, currencies } = reply;
  return {
    payment_instructions: settings.payment_instructions ?? "",
    email_subject: settings.email_subject ?? "",
    email_message: settings.email_message ?? "",
    default_currency: settings.default_currency,
    default_terms_days: String(settings.default_terms_days ?? ""),
    default_notes: settings.default_notes ?? "",
    default_terms_text: settings.default_terms_text ?? "",
    number_prefix: numbering.prefix,
    number_padding: String(numbering.padding),
    next_number: String(numbering.next_number),
    currencies: currencies.map(rateRow),
  };
};

export const rateRow = ({ currency, rate, is_manual }: ExchangeRate): RateRow => ({
  key: currency,
  currency,
  rate,
  isManual: is_manual,
});

/** Sends only what was changed. Otherwise the next number would be set back if an invoice was issued meanwhile. */
export function patchOf(changed: Partial<InvoicingValues>): InvoiceSettingsPatch {
  const { default_terms_days, number_padding, next_number, currencies, ...texts } = changed;
  return {
    ...texts,
    ...(default_terms_days !== undefined && {
      default_terms_days: default_terms_days.trim() ? Number(default_terms_days) : null,
    }),
    ...(number_padding !== undefined && { number_padding: Number(number_padding) }),
    ...(next_number !== undefined && { next_number: Number(next_number) }),
    ...(currencies && {
      currencies: Object.fromEntries(
        currencies
          .filter(({ currency }) => currency.trim())
          .map(({ currency, rate, isManual }) => [currency.trim(), isManual ? rate.trim() : ""]),
      ),
    }),
  };
}

type Fields = Partial<Record<InvoicingText, string>>;

export function faultsIn(values: InvoicingValues): Fields {
  const ranges: [field: InvoicingText, min: number, max: number][] = [
    ["default_terms_days", 0, 365],
    ["number_padding", 1, 12],
    ["next_number", 1, 1e12],
  ];
  return Object.fromEntries(
    ranges.flatMap(([field, min, max]) => {
      const text = values[field].trim();
      const isFine = /^\d+$/.test(text) && Number(text) >= min && Number(text) <= max;
      if (isFine || (text === "" && field === "default_terms_days")) return [];
      const range = max > 1e6 ? `from ${min}` : `from ${min} to ${max}`;
      return [[field, `A whole number ${range}`]];
    }),
  );
}

export const rateFault = ({ currency, rate, isManual }: RateRow): string | null =>
  currency && !/^[A-Z]{3}$/.test(currency)
    ? "A currency has three letters, such as USD"
    : isManual
      ? exchangeRateFault(rate)
      : null;
