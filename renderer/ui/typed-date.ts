/** Writes dates into fields, and reads those that users type, with an optional time. */
import { differenceInCalendarDays } from "date-fns";
import {
  DAY_FORMAT,
  type DateWords,
  dateWordsIn,
  type Meaning,
  TIME_FORMAT,
  tokensOf,
  toPlainText,
} from "./date-words.ts";

/** Writes "May 14, 2026 · 1:30 PM" in the user's language, unless another one is given. */
export function writeDate(date: Date, hasTime: boolean, language?: string): string {
  const day = date.toLocaleDateString(language, DAY_FORMAT);
  return hasTime ? `${day} · ${date.toLocaleTimeString(language, TIME_FORMAT)}` : day;
}

export interface TypedDate {
  /** Local midnight. Null if only a time was typed. */
  day: Date | null;
  /** "HH:mm". */
  time: string | null;
}

interface ReadOptions {
  now?: Date;
  /** Whether the field has a day already. Then "16.10" is a time in languages that write times like this. */
  hasDay?: boolean;
  language?: string;
}

/**
 * Reads what `writeDate` writes, and "2026-05-14", "Fri 15 Jan", "15th of January", "14 May 2:30 pm", "4:30 pm", and "5/14"
 * or "14.5." in the order of the user's language. English words are read in all languages.
 */
export function readTypedDate(text: string, options: ReadOptions = {}): TypedDate | null {
  const { now = new Date(), hasDay = false, language } = options;
  const [typed = "", time = ""] = toPlainText(text).split("·");
  const plain = `${typed} ${time.replace(/(\d)\D+(\d\d)/, "$1:$2")}`;
  const withTime = plain.replace(DOTTED_TIME, "$1:$2$3");
  const own = dateWordsIn(language);
  // In "8.3. 9.10 Uhr", 9 is the hour, not the year.
  const hasWordAfter = Boolean(DOTTED_TIME.exec(plain)?.[3]?.trim());
  const isTimeFirst = hasWordAfter || (hasDay && own.hasDottedTimes);
  const texts = isTimeFirst ? [withTime, plain] : [plain, withTime];
  for (const findWords of [
    () => own,
    // In Thailand, people also type 2027 in place of 2570.
    () => dateWordsIn(language, "gregory"),
    () => dateWordsIn("en"),
  ]) {
    for (const text of texts) {
      const found = readWith(findWords(), text, now);
      if (found) return found;
    }
  }
  return null;
}

/** Matches the end of "15 Jan 13.30", "1.30 pm" and "14.30 Uhr", but not of "15.10.27". */
const DOTTED_TIME = /(?<![\d.])(\d{1,2})\.(\d\d)(\s*(?:\p{L}\D*)?)$/u;

function readWith(words: DateWords, text: string, now: Date): TypedDate | null {
  const parts = partsOf(text, words);
  if (!parts) return null;
  // Dates with points always begin with the day.
  const isDayFirst = words.isDayFirst || /\d\.\s?\d/.test(text);
  const read = (parts: Part[]) => readParts(parts, { ...words, isDayFirst }, now);
  // In Spanish, "mar" is March and Tuesday. Before a whole date, it is the weekday.
  const [first, ...others] = parts;
  const afterWeekday = typeof first === "object" && first.isWeekday ? read(others) : null;
  return afterWeekday?.day ? afterWeekday : read(parts);
}

/** A number, a time, or a word. */
type Part = string | Meaning;

const MAX_TOKENS_OF_NAME = 6;

/** Returns null if the text has an unknown word. */
function partsOf(text: string, words: DateWords): Part[] | null {
  const tokens = tokensOf(text);
  const parts: Part[] = [];
  for (let at = 0; at < tokens.length; ) {
    // Some names have several tokens, such as "thg 1" for January in Vietnamese.
    let end = at + MAX_TOKENS_OF_NAME;
    while (end > at && !words.meanings.has(tokens.slice(at, end).join(" "))) end -= 1;
    const token = tokens[at] as string;
    const known = words.meanings.get(tokens.slice(at, end).join(" "));
    // The French "mar" is Tuesday, but also begins "mars".
    const isWhole = known && !(known.isWeekday && known.months.size === 0);
    const part = isWhole ? known : /^\d/.test(token) ? token : (completed(token, words) ?? known);
    if (!part) return null;
    parts.push(part);
    at = Math.max(end, at + 1);
  }
  return parts;
}

/** Finds the month or weekday that begins with "sept" or "thurs". */
function completed(word: string, { meanings }: DateWords): Meaning | null {
  if (word.length < 3) return null;
  const found = [...meanings].flatMap(([name, meaning]) =>
    name.startsWith(word) ? [meaning] : [],
  );
  const months = new Set(found.flatMap(({ months }) => [...months]));
  const isWeekday = found.some((meaning) => meaning.isWeekday);
  return months.size === 1 || isWeekday ? { months, isWeekday, hours: [] } : null;
}

function readParts(parts: Part[], words: DateWords, now: Date): TypedDate | null {
  const half = parts.findIndex((part) => typeof part === "object" && part.hours.length > 0);
  const clock = parts.findIndex((part) => typeof part === "string" && /\D/.test(part));
  // In "2 pm", the number beside the word is the time.
  const hour = half + (typeof parts[half - 1] === "string" ? -1 : 1);
  const at = clock < 0 && half >= 0 ? hour : clock;
  const time = at < 0 ? null : readClock(parts[at], parts[half]);
  if (time === undefined) return null;
  const others = parts.filter((_, index) => index !== at && index !== half);
  const isTimeOnly = others.every(
    (part) => typeof part === "object" && part.months.size === 0 && !part.isWeekday,
  );
  if (isTimeOnly) return time ? { day: null, time } : null;
  const day = readDay(others, words, now);
  return day && { day, time };
}

/** Returns "HH:mm", or undefined for an impossible time such as 25:00. */
function readClock(clock: Part | undefined, half: Part | undefined): string | undefined {
  if (typeof clock !== "string") return undefined;
  const [typed = 0, minute = 0] = (clock.match(/\d+/g) ?? []).map(Number);
  const hour =
    typeof half === "object" && !half.hours.includes(typed)
      ? half.hours.find((hour) => typed <= 12 && hour % 12 === typed % 12)
      : typed;
  if (hour === undefined || hour > 23 || minute > 59) return undefined;
  return [hour, minute].map((part) => String(part).padStart(2, "0")).join(":");
}

function readDay(parts: Part[], words: DateWords, now: Date): Date | null {
  const numbers = parts.filter((part) => typeof part === "string");
  const named = parts.flatMap((part) => (typeof part === "object" ? [...part.months] : []));
  const order = orderOf(numbers, named.length === 1, words.isDayFirst);
  const isComplete = numbers.length === order.length || numbers.length === order.length - 1;
  if (named.length > 1 || !isComplete) return null;
  if (!numbers.every((number) => /^(\d{1,2}|\d{4})$/.test(number))) return null;
  const given = Object.fromEntries(order.map((part, index) => [part, numbers[index]]));
  const month = named[0] ?? Number(given.month);
  const today = new Temporal.PlainDate(now.getFullYear(), now.getMonth() + 1, now.getDate());
  const thisYear = today.withCalendar(words.calendar).year;
  const years = given.year
    ? [fullYear(given.year, thisYear)]
    : [thisYear - 1, thisYear, thisYear + 1];
  // A Thai user who types 2027 doesn't mean the year 2027 of the Buddhist calendar.
  const latest = words.calendar === "gregory" ? Number.POSITIVE_INFINITY : MAX_DAYS_AWAY;
  // In December, "January 5" is next year. A date up to 90 days ago stays in the past.
  const earliest = given.year ? -latest : -90;
  for (const year of years) {
    const day = toDate(words.calendar, year, month, Number(given.day));
    const away = day ? differenceInCalendarDays(day, now) : Number.NaN;
    if (away >= earliest && away <= latest) return day;
  }
  return null;
}

const MAX_DAYS_AWAY = 200 * 365;

/** Returns null if the day doesn't exist, such as the 31st of June. */
function toDate(calendar: string, year: number, month: number, day: number): Date | null {
  try {
    const date = Temporal.PlainDate.from({ calendar, year, month, day }, { overflow: "reject" });
    return new Date(`${date.withCalendar("iso8601")}T00:00`);
  } catch {
    return null;
  }
}

type DatePart = "year" | "month" | "day";

/** A year at the end may be missing. */
function orderOf(numbers: string[], hasMonth: boolean, isDayFirst: boolean): DatePart[] {
  const isYearFirst = (numbers[0]?.length ?? 0) > 2;
  if (isYearFirst) return hasMonth ? ["year", "day"] : ["year", "month", "day"];
  if (hasMonth) return ["day", "year"];
  const isDay = isDayFirst || Number(numbers[0]) > 12;
  return isDay ? ["day", "month", "year"] : ["month", "day", "year"];
}

/** "85" is 1985: two digits reach at most ten years ahead, since birthdays are typed more often than far plans. */
function fullYear(text: string, thisYear: number): number {
  if (text.length > 2) return Number(text);
  const year = thisYear - (thisYear % 100) + Number(text);
  return year > thisYear + 10 ? year - 100 : year;
}
