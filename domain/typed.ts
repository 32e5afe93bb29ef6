/**
 * What people type, as it is stored: the same at every door, be it a page, a guest's form, a file, a workflow, a webhook
 * or an assistant. Amounts, days and times are read here, phone numbers by `readPhone` (`phone.ts`) in the account's
 * country, mail addresses by `isEmailAddress` (`email-text.ts`). The country is known to `typedPhone`, `typedDay`
 * (`ground/settings/country.ts`) and `typedValue` (`deals/typed-value.ts`) in the service, and to `readPhone` and
 * `formatPhone` in the window (`ui/phone.ts`). Prices on invoices come as plain decimals: `toMinor` (`money.ts`).
 */
import { currencyDigits } from "./money.ts";
import { foldText, normalized } from "./text.ts";
import { zonedTimeToInstant } from "./zones.ts";

export interface Reading {
  currency?: string;
  /** Whether "1.200" is twelve hundred, as people mean it who write fractions with a comma, or 1.2, as others do. */
  isPointThousands?: boolean;
}

/** In hundredths, as the values of deals are stored in every currency. Null when it isn't an amount. */
export function readAmount(text: string, reading?: Reading): number | null {
  const value = readTypedNumber(text, reading) ?? Number.NaN;
  // 1.005 × 100 is a little less than 100.5.
  const hundredths = Math.round(Number((value * 100).toPrecision(15)));
  return Number.isSafeInteger(hundredths) ? hundredths : null;
}

export function readTypedNumber(
  text: string,
  { currency, isPointThousands = true }: Reading = {},
): number | null {
  const isGrouped = isPointThousands && isPointed(text, currency);
  return readNumber(isGrouped ? text.replace(".", "") : text);
}

/**
 * Whether its only point could stand before a fraction as well as between thousands. Nobody writes thousandths of money,
 * but where it has them.
 */
export const isPointed = (text: string, currency?: string): boolean =>
  currencyDigits(currency) < 3 && /^\D*[1-9]\d{0,2}\.\d{3}\D*$/.test(text);

/** A program's number as text that nobody takes for thousands: "12.1250" for 12.125. */
export const unmistakable = (number: number | string): string =>
  isPointed(String(number)) ? `${number}0` : String(number);

/** Whether people in a country, or else the user of this computer, write one and a half as "1,5". */
export const writesCommaFractions = (country?: string): boolean =>
  new Intl.NumberFormat(country && localeIn(country), { numberingSystem: "latn" })
    .formatToParts(1.5)
    .some(({ value }) => value === ",");

/** The first languages of some countries, such as that of Paraguay, have no format of their own here. */
function localeIn(country: string): string {
  const { language } = new Intl.Locale(`und-${country}`).maximize();
  const locales = [language, "en", "es", "fr", "nl"].map((one) => `${one}-${country}`);
  const hasFormat = (one: string) => new Intl.NumberFormat(one).resolvedOptions().locale === one;
  return locales.find(hasFormat) ?? "en";
}

const LONGEST_NUMBER = 100;
/** "1,234.50", "1.234,50" and "1234,5" alike. One point with three digits behind it is a decimal point. */
const GROUPED = /^\d{1,3}(?:([.,])\d{3})(?:\1\d{3})*(?:(?!\1)[.,]\d+)?$/;
/** Lakhs and crores: "12,50,000.00". */
const INDIAN = /^\d{1,2}(?:(,)\d\d)+,\d{3}(?:\.\d+)?$/;
const UNGROUPED = /^\d+(?:[.,]\d+)?$/;

/** What stands beside an amount, and the dash for "no cents". */
const CURRENCY =
  /^(?:[A-Z]{3}|R|US|CA|AU|NZ|KD|[Kk]r|Fr|Rs)\.?(?=[\d(-])|(?<=\d.*)(?:[A-Z]{3}|KD|[Kk]r|zł|Kč|Ft|руб|р|円|元|د\.ك)\.?$/u;

export function readNumber(text: string): number | null {
  // Looking for a currency in a long text takes for ever.
  if (text.length > LONGEST_NUMBER) return null;
  const plain = plainDigits(text)
    .replace(/[\s'’]|\p{Sc}/gu, "")
    .replace(CURRENCY, "")
    .replace(/[.,][-–—]+$/, "");
  // Accountants write losses in brackets.
  const isNegative = /^-|^\(.*\)$/.test(plain);
  const digits = plain.replace(/^[+-]|^\(|\)$/g, "");
  const isPlain = /^\d+\.\d+$/.test(digits);
  const mark = isPlain ? undefined : (GROUPED.exec(digits) ?? INDIAN.exec(digits))?.[1];
  if (!mark && !UNGROUPED.test(digits)) return null;
  const number = Number((mark ? digits.replaceAll(mark, "") : digits).replace(",", "."));
  return isNegative ? -number : number;
}

/** Arabic ones, and the wide ones of Japanese keyboards, as 0 to 9. */
const plainDigits = (text: string): string =>
  /^[ -~]*$/.test(text)
    ? text
    : normalized(text, "NFKC")
        .replace(/[٠-٩۰-۹]/g, (digit) => String(digit.charCodeAt(0) & 0xf))
        .replaceAll("٫", ".")
        .replaceAll("٬", ",");

/** Where two languages differ over a word, the first one counts. */
const LANGUAGES = ["en", "de", "fr", "es", "it", "pt", "nl", "sv", "da", "nb", "pl"];
let months: [name: string, month: number][] | undefined;

/** From 1, by a name that may be cut short; 0 for none. */
function monthNamed(text: string): number {
  months ??= LANGUAGES.flatMap((language) => [
    ...monthsIn(language, "long"),
    ...monthsIn(language, "short"),
  ]);
  const found =
    months.find(([name]) => name === text) ?? months.find(([name]) => name.startsWith(text));
  return found?.[1] ?? 0;
}

function monthsIn(language: string, month: "long" | "short"): [string, number][] {
  // Some languages have another form of the name within a date.
  const format = new Intl.DateTimeFormat(language, { month, day: "numeric", timeZone: "UTC" });
  return Array.from({ length: 12 }, (_, i) => {
    const parts = format.formatToParts(Date.UTC(2000, i));
    const name = parts.find(({ type }) => type === "month")?.value;
    return [foldText(name).replace(/\.$/, ""), i + 1];
  });
}

const numbered = (text: string) =>
  /^(\d{1,2})([-/.])(\d{1,2})\2(\d{4}|\d{2})(?: \d.*)?$/.exec(plainDigits(text).trim());

/**
 * Countries that write the month before the day, as in 4/5/2027 for the 5th of April. A list, because `Intl` knows the
 * order of a language, and for many countries guesses the wrong one, or has none.
 */
const MONTH_FIRST = /AS|CA|CN|GU|JP|KP|KR|MH|MN|MP|PA|PH|PR|TW|US|VI/;

/** Whether days stand before months in a country, or else on this computer, as in 28/2/2026. */
export function writesDayFirst(country?: string): boolean {
  if (country) return !MONTH_FIRST.test(country);
  const format = new Intl.DateTimeFormat();
  const parts = format.formatToParts().map(({ type }) => type);
  // Formats that begin with the year, such as the Swedish one, don't tell what people mean by 5/4/2027.
  if (parts[0] === "year") return writesDayFirst(regionOf(format.resolvedOptions().locale));
  return parts.indexOf("day") < parts.indexOf("month");
}

const regionOf = (locale: string) => new Intl.Locale(locale).maximize().region ?? "US";

/**
 * The keys under which the rows of a file have the day before the month. A whole column is written as the cells in which
 * one of the two is above 12, and where there are none, as is `usual`.
 */
export function dayFirstKeys(rows: Iterable<object>, usual: boolean): Set<string> {
  const found = new Map<string, boolean | null>();
  for (const row of rows) {
    for (const [key, text] of Object.entries(row)) {
      const [, first, , second] = (typeof text === "string" && numbered(text)) || [];
      if (!first || found.get(key)) continue;
      const isShown = Number(first) > 12 || Number(second) > 12;
      if (isShown || !found.has(key)) found.set(key, isShown ? Number(first) > 12 : null);
    }
  }
  return new Set([...found].flatMap(([key, isFirst]) => ((isFirst ?? usual) ? [key] : [])));
}

/** As YYYY-MM-DD, or null when it isn't a day. Where day and month could be either, the month comes first. */
export function readDay(text: string, isDayFirst = false): string | null {
  const word = foldText(plainDigits(text).trim());
  const iso = /^(\d{4})[-/.](\d{1,2})[-/.](\d{1,2})(?:[t ]\d.*)?$/.exec(word);
  if (iso) return day(iso[1], iso[2], iso[3]);
  const numbers = numbered(word);
  if (numbers) {
    const [, first, mark, second, year] = numbers;
    const [monthFirst, dayFirst] = [day(year, first, second), day(year, second, first)];
    // Days are written with points where they come first.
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
  return day(year, String(monthNamed(month)), date);
}

/**
 * A day with or without a time, in epoch milliseconds; NaN for anything else. An instant where the text has its zone, else
 * what the wall shows in the given one.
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
  // As spreadsheets read short years: 29 is to come, 30 is long ago.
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

const READERS: Record<string, (text: string, isDayFirst: boolean) => string | number | null> = {
  date: readDay,
  day: readDay,
  "day or time": readDay,
  number: readNumber,
  count: readNumber,
  money: (text) => readAmount(text),
};

/** What a cell or an answer means in a field of a type, or among its choices; null when it can't be read. */
export function readAs(type: string | readonly string[], text: string, isDayFirst: boolean) {
  if (typeof type === "string") return READERS[type]?.(text, isDayFirst) ?? null;
  return type.find((choice) => choice.toLowerCase() === text.toLowerCase()) ?? null;
}
