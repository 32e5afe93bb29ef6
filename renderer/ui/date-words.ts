/**
 * Knows the words of dates in a language, such as months, weekdays and "de" in "31 de jan. de 2027". They are taken from
 * the formats of `Intl`, in which date fields write, so that people can type what they see.
 */
import { foldText } from "../../domain/text.ts";
import { writesDayFirst } from "../../domain/typed.ts";

interface Name {
  month: number;
  isWeekday: boolean;
  hour: number;
}

/** A word may have several meanings: "mar" is March and Tuesday in Spanish. */
export interface Meaning {
  /** From 1 to 12. Several if the word is too short. */
  months: Set<number>;
  isWeekday: boolean;
  /** For words such as "PM" and "Uhr": the hours of the day with which they are written. */
  hours: number[];
}

export interface DateWords {
  /** In Thailand, 2027 is the year 2570 of the Buddhist calendar. */
  calendar: string;
  /** By their tokens, joined with spaces. */
  meanings: Map<string, Meaning>;
  /** Whether 5/4 is in April. */
  isDayFirst: boolean;
  /** Whether times are written as "13.30". */
  hasDottedTimes: boolean;
}

export const DAY_FORMAT = { month: "short", day: "numeric", year: "numeric" } as const;
export const TIME_FORMAT = { hour: "numeric", minute: "2-digit" } as const;

const DAY_FORMATS: Intl.DateTimeFormatOptions[] = [
  DAY_FORMAT,
  { ...DAY_FORMAT, month: "long" },
  // Some languages use another form of the month's name if no day is beside it.
  { month: "short" },
  { month: "long" },
  { weekday: "short" },
  { dateStyle: "full", timeStyle: "short" },
];
/** "15th of January", "1er janvier" and "1º de janeiro". `Intl` never writes these. */
const MORE_SMALL_WORDS = ["of", "st", "nd", "rd", "th", "er", "o"];

const known = new Map<string, DateWords>();

/** By default, returns the words of the user's language, in its usual calendar. */
export function dateWordsIn(language: string | undefined, calendar?: string): DateWords {
  const key = `${language} ${calendar}`;
  const words = known.get(key) ?? findWords(language, calendar);
  known.set(key, words);
  return words;
}

function findWords(language: string | undefined, otherCalendar?: string): DateWords {
  const formatIn = (options: Intl.DateTimeFormatOptions) =>
    new Intl.DateTimeFormat(language, { ...options, calendar: otherCalendar });
  const { calendar, locale } = formatIn(DAY_FORMAT).resolvedOptions();
  const meanings: DateWords["meanings"] = new Map();
  function add(text: string, { month, isWeekday, hour }: Partial<Name> = {}) {
    const name = tokensOf(toPlainText(text)).join(" ");
    // Some languages write months as numbers.
    if (!/[^\d ]/.test(name)) return;
    const meaning = meanings.get(name) ?? { months: new Set(), isWeekday: false, hours: [] };
    meanings.set(name, meaning);
    if (month) meaning.months.add(month);
    if (isWeekday) meaning.isWeekday = true;
    if (hour !== undefined) meaning.hours.push(hour);
  }

  const days = daysInAllMonths(calendar);
  for (const format of DAY_FORMATS.map(formatIn)) {
    for (const { month, date } of days) {
      const parts = format.formatToParts(date);
      for (const [index, { type, value }] of parts.entries()) {
        if (type === "weekday") add(value, { isWeekday: true });
        else if (type === "month") {
          add(value, { month });
          // Hebrew joins "in" and the month's name, and Mongolian adds an ending.
          const before = /[\p{L}\p{M}]*$/u.exec(parts[index - 1]?.value ?? "");
          const after = /^[\p{L}\p{M}]*/u.exec(parts[index + 1]?.value ?? "");
          add(`${before}${value}${after}`, { month });
        } else for (const word of tokensOf(toPlainText(value))) add(word);
      }
    }
  }
  for (const word of MORE_SMALL_WORDS) add(word);
  for (const timeLanguage of [language, "en"]) {
    const format = new Intl.DateTimeFormat(timeLanguage, { ...TIME_FORMAT, hour12: true });
    for (let hour = 0; hour < 24; hour += 1) {
      for (const { type, value } of format.formatToParts(new Date(2027, 5, 15, hour))) {
        // "PM" is also typed as "p.m.", and "p. m." as "pm".
        const letters = value.match(/\p{L}\p{M}*/gu) ?? [];
        if (type !== "dayPeriod") add(value);
        else for (const text of [value, letters.join(""), letters.join(" ")]) add(text, { hour });
      }
    }
  }
  // "16 Uhr" in German.
  const hourFormat = formatIn({ hour: "numeric", hour12: false });
  for (let hour = 0; hour < 24; hour += 1) {
    const [number, after] = hourFormat.formatToParts(new Date(2027, 5, 15, hour));
    if (number?.type === "hour" && after) add(after.value, { hour });
  }
  return {
    calendar,
    meanings,
    isDayFirst: writesDayFirst(language && new Intl.Locale(locale).maximize().region),
    hasDottedTimes: formatIn(TIME_FORMAT)
      .formatToParts()
      .some(({ value }) => value === "."),
  };
}

/** Returns a day in each month of a year. They also have all seven weekdays. */
function daysInAllMonths(calendar: string): { month: number; date: Date }[] {
  const first = new Temporal.PlainDate(2027, 6, 15, calendar).with({ month: 1, day: 15 });
  return Array.from({ length: 12 }, (_, index) => {
    const day = first.add({ days: 30 * index });
    return { month: day.month, date: new Date(`${day.withCalendar("iso8601")}T12:00`) };
  });
}

/** Lower case without accents, with the digits 0 to 9. */
export const toPlainText = (text: string): string =>
  foldText(text)
    .replace(/\p{Cf}/gu, "")
    .replace(/(?!\d)\p{Nd}/gu, (digit) => String(digitValue(digit)));

/** In Unicode, the ten digits of each script follow one another. */
function digitValue(digit: string): number {
  const code = digit.codePointAt(0) ?? 0;
  let value = 0;
  while (/\p{Nd}/u.test(String.fromCodePoint(code - value - 1))) value += 1;
  return value % 10;
}

/** Splits a plain text into times, numbers and words. */
export const tokensOf = (text: string): string[] => text.match(TOKEN) ?? [];
const TOKEN = /\d{1,2}(?::\d\d|\s?h(?:\s?\d\d)?(?![\p{L}\p{M}\d]))|\d+|[\p{L}\p{M}]+/gu;
