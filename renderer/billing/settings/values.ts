/** What the tabs of the invoicing settings hold until they are saved, and what of it is sent. */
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
  /** Typed by the user, so nothing looks it up. */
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

/** Only what was changed: an invoice that was issued meanwhile has moved the next number on. */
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

/** By their fields. */
export function faultsIn(values: InvoicingValues): Fields {
  const wholes: [field: InvoicingText, least: number, most: number][] = [
    ["default_terms_days", 0, 365],
    ["number_padding", 1, 12],
    ["next_number", 1, 1e12],
  ];
  return Object.fromEntries(
    wholes.flatMap(([field, least, most]) => {
      const text = values[field].trim();
      const isFine = /^\d+$/.test(text) && Number(text) >= least && Number(text) <= most;
      if (isFine || (text === "" && field === "default_terms_days")) return [];
      const range = most > 1e6 ? `from ${least}` : `from ${least} to ${most}`;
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
