/** Reads dates that users type, with an optional time. */
import { differenceInCalendarDays } from "date-fns";
import { writesDayFirst } from "../../domain/typed.ts";

export interface TypedDate {
  /** Local midnight. */
  day: Date;
  /** "HH:mm". */
  time: string | null;
}

/** Reads "2026-05-14", "May 14, 2026", "14 May 2:30 pm", and "5/14" or "14.5." in the order of the user's language. */
export function readTypedDate(text: string, now = new Date()): TypedDate | null {
  const clock = CLOCK.exec(text);
  const time = clock && readClock(clock);
  if (time === undefined) return null;
  const parts = text.replace(CLOCK, " ").match(/\d+|\p{L}+/gu) ?? [];
  const words = parts.filter((part) => !/\d/.test(part));
  const numbers = parts.filter((part) => /\d/.test(part));
  const named = words.map(monthNamed);
  if (named.length > 1 || named.includes(-1)) return null;

  const isDayFirst = /\d\.\s?\d/.test(text) || Number(numbers[0]) > 12;
  const order = orderOf(numbers, named.length === 1, isDayFirst);
  if (numbers.length > order.length || numbers.length < order.length - 1) return null;
  const given = Object.fromEntries(order.map((part, index) => [part, numbers[index]]));
  const month = named[0] ?? Number(given.month) - 1;
  const date = Number(given.day);
  const year = given.year === undefined ? likelyYear(month, date, now) : fullYear(given.year, now);
  const day = new Date(year, month, date);
  // `Date` turns the 31st of June into the 1st of July.
  const exists = day.getMonth() === month && day.getDate() === date;
  return exists ? { day, time } : null;
}

const CLOCK =
  /\b(\d{1,2})(?::(\d\d))?\s*(?:([ap])\.?\s?m\b\.?)|\b(\d{1,2})(?::(?=\d\d)|\s?h\s?)(\d\d)?\b/iu;

/** "HH:mm", or undefined for an impossible time such as 25:00. */
function readClock([, hour12, minute12, half, hour24, minute24]: RegExpExecArray) {
  const hour = half ? (Number(hour12) % 12) + (/p/i.test(half) ? 12 : 0) : Number(hour24);
  const minute = Number((half ? minute12 : minute24) ?? 0);
  const isTime = hour < 24 && minute < 60 && (!half || Number(hour12) <= 12);
  return isTime ? [hour, minute].map((part) => String(part).padStart(2, "0")).join(":") : undefined;
}

type Part = "year" | "month" | "day";

/** A year at the end may be missing. Dates with points always begin with the day. */
function orderOf(numbers: string[], hasMonth: boolean, isDayFirst: boolean): Part[] {
  const isYearFirst = (numbers[0]?.length ?? 0) > 2;
  if (isYearFirst) return hasMonth ? ["year", "day"] : ["year", "month", "day"];
  if (hasMonth) return ["day", "year"];
  return isDayFirst || writesDayFirst() ? ["day", "month", "year"] : ["month", "day", "year"];
}

/** In December, "January 5" is next year. A date up to 90 days ago stays in the past. */
function likelyYear(month: number, date: number, now: Date): number {
  const year = now.getFullYear();
  const away = differenceInCalendarDays(new Date(year, month, date), now);
  return away < -90 ? year + 1 : away > 275 ? year - 1 : year;
}

/** "85" is 1985: two digits reach at most ten years ahead, since birthdays are typed more often than far plans. */
function fullYear(text: string, now: Date): number {
  if (text.length > 2) return Number(text);
  const year = 2000 + Number(text);
  return year > now.getFullYear() + 10 ? year - 100 : year;
}

/** Takes a month in English or the user's language, also shortened. Returns -1 for other words. */
function monthNamed(word: string): number {
  for (const language of ["en", undefined]) {
    const format = new Intl.DateTimeFormat(language, { month: "long" });
    const fits = Array.from({ length: 12 }, (_, month) => month).filter((month) =>
      format
        .format(new Date(2026, month, 1))
        .toLowerCase()
        .startsWith(word.toLowerCase()),
    );
    if (word.length > 2 && fits.length === 1) return fits[0] as number;
  }
  return -1;
}
