/**
 * Reads what people type, with the same rules for pages, public forms, files, workflows, webhooks and assistants. This
 * file reads amounts, days and times. `readPhone` (`phone.ts`) reads phone numbers, and `isEmailAddress`
 * (`email-text.ts`) checks email addresses. In the service, use `typedPhone`, `typedDay` (`core/settings/country.ts`)
 * and `typedValue` (`deals/typed-value.ts`), because they know the account's country. In the window, use `ui/phone.ts`
 * for the same reason. Invoice prices are plain decimals: `toMinor` (`money.ts`) reads them.
 */
import { currencyDigits } from "./money.ts";
import { foldText, safeNormalize } from "./text.ts";
import { zonedTimeToInstant } from "./zones.ts";

export interface AmountFormat {
  currency?: string;
  /** True if "1.200" means 1200, as in countries that write fractions with a comma. False if it means 1.2. */
  isPointThousands?: boolean;
}

/** Returns hundredths, as deals of all currencies are stored. Null if the text isn't an amount. */
export function readAmount(text: string, format?: AmountFormat): number | null {
  const value = readTypedNumber(text, format) ?? Number.NaN;
  // In floating point numbers, 1.005 × 100 is slightly less than 100.5.
  const hundredths = Math.round(Number((value * 100).toPrecision(15)));
  return Number.isSafeInteger(hundredths) ? hundredths : null;
}

export function readTypedNumber(
  text: string,
  { currency, isPointThousands = true }: AmountFormat = {},
): number | null {
  const isGrouped = isPointThousands && hasAmbiguousPoint(text, currency);
  // Not the point of "Rp. 1.500".
  return readNumber(isGrouped ? text.replace(/(?<=\d)\./, "") : text);
}

/**
 * Whether the only point could separate thousands or a fraction. Amounts have no thousandths, except in currencies with
 * three decimals.
 */
export const hasAmbiguousPoint = (text: string, currency?: string): boolean =>
  currencyDigits(currency) < 3 && /^\D*[1-9]\d{0,2}\.\d{3}\D*$/.test(text);

/**
 * Writes a program's number so that `readAmount` can't take its point for a thousands separator: "12.1250" for 12.125.
 */
export const toUnambiguousText = (number: number | string): string =>
  hasAmbiguousPoint(String(number)) ? `${number}0` : String(number);

/** Whether people write 1.5 as "1,5" in a country. Without a country, checks the language of this computer. */
export const writesCommaFractions = (country?: string): boolean =>
  new Intl.NumberFormat(country && localeIn(country), { numberingSystem: "latn" })
    .formatToParts(1.5)
    .some(({ value }) => value === ",");

/** `Intl` has no format for the main languages of some countries, such as Guaraní in Paraguay. */
function localeIn(country: string): string {
  const { language } = new Intl.Locale(`und-${country}`).maximize();
  const locales = [language, "en", "es", "fr", "nl"].map((language) => `${language}-${country}`);
  const hasFormat = (locale: string) =>
    new Intl.NumberFormat(locale).resolvedOptions().locale === locale;
  return locales.find(hasFormat) ?? "en";
}

const MAX_NUMBER_LENGTH = 100;
/** Matches "1,234.50", "1.234,50" and "1234,5". A single point with three digits after it is a decimal point. */
const GROUPED = /^\d{1,3}(?:([.,])\d{3})(?:\1\d{3})*(?:(?!\1)[.,]\d+)?$/;
/** Matches the Indian format: "12,50,000.00". */
const INDIAN = /^\d{1,2}(?:(,)\d\d)+,\d{3}(?:\.\d+)?$/;
const UNGROUPED = /^\d+(?:[.,]\d+)?$/;

/** Matches "RM", "HK$", "S/" and "about £", but not "Q3" in "Q3 5000" or "March" in "March 8, 2027". */
const WORD_BEFORE = /^(?:[\p{L}/]\.?|[\p{Sc}~\s]){1,12}(?=[\d(-])(?!\d+,?\s\d{4})/u;
/**
 * Currencies that people write after an amount, besides codes such as EUR. Other words could change the amount, as in "2
 * million".
 */
const CURRENCY_WORDS =
  "eur|usd|gbp|cad|aud|chf|euros?|dollars?|pounds?|francs?|pesos?|rupees?|f|fr|kr|rs|kd|km|kn|da|dh|dt|tl|f?cfa|zł|zl|kč|kc|ft|lei|leu|lekë|din|дин|ден|лв|руб|р|грн|сом|đ|元|円|원|บาท|د\\.ك|د\\.إ|ر\\.س";
const CURRENCY_AFTER = new RegExp(`(?<=[\\d.,–—-])(?:${CURRENCY_WORDS})\\.?$`, "iu");
const CODE_AFTER = /(?<=[\d.,–—-])[A-Z]{3}$/;
const CURRENCY_CODES = new Set(Intl.supportedValuesOf("currency"));

export function readNumber(text: string): number | null {
  // The search for a currency takes very long in a long text.
  if (text.length > MAX_NUMBER_LENGTH) return null;
  const plain = plainDigits(text)
    .trim()
    .replace(WORD_BEFORE, "")
    .replace(/[\s'’]|\p{Sc}/gu, "")
    .replace(CODE_AFTER, (code) => (CURRENCY_CODES.has(code) ? "" : code))
    .replace(CURRENCY_AFTER, "")
    .replace(/[.,/][-–—]+$/, "");
  // Accountants write negative amounts in brackets.
  const isNegative = /^-|^\(.*\)$/.test(plain);
  const digits = plain.replace(/^[+-]|^\(|\)$/g, "");
  const isPlain = /^\d+\.\d+$/.test(digits);
  const mark = isPlain ? undefined : (GROUPED.exec(digits) ?? INDIAN.exec(digits))?.[1];
  if (!mark && !UNGROUPED.test(digits)) return null;
  const number = Number((mark ? digits.replaceAll(mark, "") : digits).replace(",", "."));
  return isNegative ? -number : number;
}

/** Converts Arabic digits, and the wide digits of Japanese keyboards, to 0–9. Removes marks for the direction of text. */
const plainDigits = (text: string): string =>
  /^[ -~]*$/.test(text)
    ? text
    : safeNormalize(text, "NFKC")
        .replace(/[\u200e\u200f]/g, "")
        .replace(/[٠-٩۰-۹]/g, (digit) => String(digit.charCodeAt(0) & 0xf))
        .replaceAll("٫", ".")
        .replaceAll("٬", ",");

/** If a word means different months in two languages, the first language counts. */
const LANGUAGES = ["en", "de", "fr", "es", "it", "pt", "nl", "sv", "da", "nb", "pl"];
let months: [name: string, month: number][] | undefined;

/** Returns 1 to 12, or 0 if no month begins with the text. */
function monthByName(text: string): number {
  months ??= LANGUAGES.flatMap((language) => [
    ...monthsIn(language, "long"),
    ...monthsIn(language, "short"),
  ]);
  const found =
    months.find(([name]) => name === text) ?? months.find(([name]) => name.startsWith(text));
  return found?.[1] ?? 0;
}

function monthsIn(language: string, month: "long" | "short"): [string, number][] {
  // Some languages use another form of the month's name within a date, so it is taken from a whole date.
  const format = new Intl.DateTimeFormat(language, { month, day: "numeric", timeZone: "UTC" });
  return Array.from({ length: 12 }, (_, i) => {
    const parts = format.formatToParts(Date.UTC(2000, i));
    const name = parts.find(({ type }) => type === "month")?.value;
    return [foldText(name).replace(/\.$/, ""), i + 1];
  });
}

/** Also matches "5. 4. 2027" and "5.4.2027.", which spreadsheets write between Slovenia and Latvia. */
const matchNumericDate = (text: string) =>
  /^(\d{1,2})([-/.]) ?(\d{1,2})\2 ?(\d{4}|\d{2})\.?(?: г\.)?(?: \d.*)?$/.exec(
    plainDigits(text).trim(),
  );

/**
 * Countries that write the month before the day: 4/5/2027 for the 5th of April. `Intl` can't tell this, because it
 * knows only the format of a language, and often chooses the wrong one.
 */
const MONTH_FIRST = /AS|CA|CN|GU|JP|KP|KR|MH|MN|MP|PA|PH|PR|TW|US|VI/;

/**
 * Whether people write the day before the month in a country, as in 28/2/2026. Without a country, checks the language
 * of this computer.
 */
export function writesDayFirst(country?: string): boolean {
  if (country) return !MONTH_FIRST.test(country);
  const format = new Intl.DateTimeFormat();
  const parts = format.formatToParts().map(({ type }) => type);
  // Formats that begin with the year, such as the Swedish one, don't show what people mean by 5/4/2027.
  if (parts[0] === "year") return writesDayFirst(regionOf(format.resolvedOptions().locale));
  return parts.indexOf("day") < parts.indexOf("month");
}

/** Returns the locale for dates in English. Some countries write "9 March" and "16:00", others "March 9" and "4 PM". */
export function englishOf(country: string): string {
  if (country === "US" || country === "CA") return "en-US";
  const english = `en-${country}`;
  const { locale } = new Intl.DateTimeFormat(english).resolvedOptions();
  return locale === english ? english : writesDayFirst(country) ? "en-GB" : "en-US";
}

const regionOf = (locale: string) => new Intl.Locale(locale).maximize().region ?? "US";

/**
 * Returns the keys under which the rows of a file have the day before the month. One date with a number above 12
 * decides for its whole column. Without one, `usual` decides.
 */
export function dayFirstKeys(rows: Iterable<object>, usual: boolean): Set<string> {
  const found = new Map<string, boolean | null>();
  for (const row of rows) {
    for (const [key, text] of Object.entries(row)) {
      const [, first, , second] = (typeof text === "string" && matchNumericDate(text)) || [];
      if (!first || found.get(key)) continue;
      const isShown = Number(first) > 12 || Number(second) > 12;
      if (isShown || !found.has(key)) found.set(key, isShown ? Number(first) > 12 : null);
    }
  }
  return new Set([...found].flatMap(([key, isFirst]) => ((isFirst ?? usual) ? [key] : [])));
}

/** Returns YYYY-MM-DD, or null if the text isn't a day. */
export function readDay(text: string, isDayFirst = false): string | null {
  const word = foldText(plainDigits(text).trim());
  // Hungarians write "2027. 04. 05.".
  const iso = /^(\d{4})[-/.] ?(\d{1,2})[-/.] ?(\d{1,2})\.?(?:[t ]\d.*)?$/.exec(word);
  if (iso) return day(iso[1], iso[2], iso[3]);
  const numbers = matchNumericDate(word);
  if (numbers) {
    const [, first, mark, second, year] = numbers;
    const [monthFirst, dayFirst] = [day(year, first, second), day(year, second, first)];
    // Formats with points always begin with the day.
    return isDayFirst || mark === "." ? (dayFirst ?? monthFirst) : (monthFirst ?? dayFirst);
  }
  const named =
    /^([a-z]{3,12})\.? (\d{1,2})(?:st|nd|rd|th)?,? (\d{4})$/.exec(word) ??
    /^(\d{1,2})(?:st|nd|rd|th|er|\.)?[ -](?:de )?([a-z]{3,12})\.?,?[ -](?:de )?(\d{4}|\d{2})$/.exec(
      word,
    );
  if (!named) return null;
  const [, a = "", b = "", year] = named;
  const [month, date] = /^\d/.test(a) ? [b, a] : [a, b];
  return day(year, String(monthByName(month)), date);
}

/**
 * Returns epoch milliseconds for a day with or without a time, and NaN for anything else. Uses `zone` if the text has
 * no time zone.
 */
export function readTime(text: string, zone: string, isDayFirst = false): number {
  if (/^\d{4}-.*(Z|[+-]\d\d:?\d\d)$/.test(text)) return Date.parse(text.replace(" ", "T"));
  const clock = /(?<![ T,])[ T,]+(\d{1,2}):(\d\d)(?::\d\d)?\s*([ap])?\.?m?\.?$/i.exec(text);
  const date = readDay(text.slice(0, clock?.index).replace(/,$/, ""), isDayFirst);
  if (!date) return Number.NaN;
  const [, hour = "0", minute = "00", half] = clock ?? [];
  const hours = half ? (Number(hour) % 12) + (half.toLowerCase() === "p" ? 12 : 0) : Number(hour);
  return zonedTimeToInstant(date, `${String(hours).padStart(2, "0")}:${minute}`, zone);
}

function day(year = "", month = "", date = ""): string | null {
  // Spreadsheets read the year 29 as 2029, and 30 as 1930.
  const century = year.length > 2 ? 0 : year < "30" ? 2000 : 1900;
  const full = Number(year) + century;
  try {
    return Temporal.PlainDate.from(
      { year: full, month: Number(month), day: Number(date) },
      { overflow: "reject" },
    ).toString();
  } catch {
    return null;
  }
}

const READERS_BY_TYPE: Record<
  string,
  (text: string, isDayFirst: boolean) => string | number | null
> = {
  date: readDay,
  day: readDay,
  "day or time": readDay,
  number: readNumber,
  count: readNumber,
  money: (text) => readAmount(text),
};

/** Reads a text as the value of a field: by its type, or as one of its choices. Returns null if it can't be read. */
export function readFieldValue(
  type: string | readonly string[],
  text: string,
  isDayFirst: boolean,
) {
  if (typeof type === "string") return READERS_BY_TYPE[type]?.(text, isDayFirst) ?? null;
  return type.find((choice) => choice.toLowerCase() === text.toLowerCase()) ?? null;
}
