const COMMON =
  "CAD USD EUR GBP BBD XCD JMD TTD BSD AUD NZD CHF JPY MXN INR CNY HKD SGD SEK NOK DKK ZAR BRL AED".split(
    " ",
  );

/** Only these are offered as the account's base currency. */
export const BASE_CURRENCIES: readonly string[] = COMMON.slice(0, 15);

let names: Intl.DisplayNames | undefined;

/** "Canadian Dollar", or the code if the currency is unknown. */
export function currencyName(code: string): string {
  names ??= new Intl.DisplayNames("en", { type: "currency" });
  try {
    return names.of(code) ?? code;
  } catch {
    return code;
  }
}

export interface CurrencyChoice {
  code: string;
  label: string;
}

/** Lists the base currency first, then those with an exchange rate, then the common ones. */
export function currencyOptions(base: string, rated: readonly string[]): CurrencyChoice[] {
  const baseCode = base.toUpperCase();
  const withRate = new Set(rated.map((code) => code.toUpperCase()));
  const codes = new Set([baseCode, ...withRate, ...COMMON]);
  return [...codes]
    .filter((code) => /^[A-Z]{3}$/.test(code))
    .map((code) => {
      const note =
        code === baseCode ? " (your base currency)" : withRate.has(code) ? " (rate set)" : "";
      return { code, label: currencyName(code) + note };
    });
}
