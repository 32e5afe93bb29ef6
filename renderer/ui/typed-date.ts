/** Reads a day, and a time of day if there is one, as people type them. */
import { differenceInCalendarDays } from "date-fns";
import { writesDayFirst } from "../../domain/typed.ts";

export interface TypedDate {
  /** At its local midnight. */
  day: Date;
  /** "HH:mm". */
  time: string | null;
}

/** "2026-05-14", "5/14" or "14.5." in the user's own order, "May 14, 2026", "14 May 2:30 pm", "14/5 14h30". */
export function readTypedDate(text: string, now = new Date()): TypedDate | null {
  const clock = CLOCK.exec(text);
  const time = clock && timeOf(clock);
  if (time === undefined) return null;
  const parts = text.replace(CLOCK, " ").match(/\d+|\p{L}+/gu) ?? [];
  const words = parts.filter((part) => !/\d/.test(part));
  const numbers = parts.filter((part) => /\d/.test(part));
  const named = words.map(monthNamed);
  if (named.length > 1 || named.includes(-1)) return null;

  const isDayFirst = /\d\.\s?\d/.test(text) || Number(numbers[0]) > 12;
  const order = orderOf(numbers, named.length === 1, isDayFirst);
  if (numbers.length > order.length || numbers.length < order.length - 1) return null;
  const given = Object.fromEntries(order.map((part, place) => [part, numbers[place]]));
  const month = named[0] ?? Number(given.month) - 1;
  const date = Number(given.day);
  const year = given.year === undefined ? likelyYear(month, date, now) : fullYear(given.year, now);
  const day = new Date(year, month, date);
  // The 31st of June would be the 1st of July.
  const exists = day.getMonth() === month && day.getDate() === date;
  return exists ? { day, time } : null;
}

const CLOCK =
  /\b(\d{1,2})(?::(\d\d))?\s*(?:([ap])\.?\s?m\b\.?)|\b(\d{1,2})(?::(?=\d\d)|\s?h\s?)(\d\d)?\b/iu;

/** Undefined when no clock shows it. */
function timeOf([, hour12, minute12, half, hour24, minute24]: RegExpExecArray) {
  const hour = half ? (Number(hour12) % 12) + (/p/i.test(half) ? 12 : 0) : Number(hour24);
  const minute = Number((half ? minute12 : minute24) ?? 0);
  const isTime = hour < 24 && minute < 60 && (!half || Number(hour12) <= 12);
  return isTime ? [hour, minute].map((part) => String(part).padStart(2, "0")).join(":") : undefined;
}

type Part = "year" | "month" | "day";

/** The year may be left out where it comes last. Days with points stand before the month everywhere. */
function orderOf(numbers: string[], hasMonth: boolean, isDayFirst: boolean): Part[] {
  const isYearFirst = (numbers[0]?.length ?? 0) > 2;
  if (isYearFirst) return hasMonth ? ["year", "day"] : ["year", "month", "day"];
  if (hasMonth) return ["day", "year"];
  return isDayFirst || writesDayFirst() ? ["day", "month", "year"] : ["month", "day", "year"];
}

/** In December, January is the next one; what is over by a few weeks may well be meant. */
function likelyYear(month: number, date: number, now: Date): number {
  const year = now.getFullYear();
  const away = differenceInCalendarDays(new Date(year, month, date), now);
  return away < -90 ? year + 1 : away > 275 ? year - 1 : year;
}

/** Of two digits it is the one that is nearest, birthdays rather than far plans. */
function fullYear(text: string, now: Date): number {
  if (text.length > 2) return Number(text);
  const year = 2000 + Number(text);
  return year > now.getFullYear() + 10 ? year - 100 : year;
}

/** In English or the user's own language, by as many letters as tell it from the others; else -1. */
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
