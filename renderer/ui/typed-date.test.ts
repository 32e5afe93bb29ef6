import { format } from "date-fns";
import { expect, test } from "vitest";
import { readTypedDate, writeDate } from "./typed-date.ts";

type Options = Parameters<typeof readTypedDate>[1];

/** Returns "2026-05-14 14:30", or "14:30" if only a time was typed. */
function read(text: string, options?: Options): string | null {
  const found = readTypedDate(text, { now: new Date(2026, 4, 14), ...options });
  const day = found?.day && format(found.day, "yyyy-MM-dd");
  return found && [day, found.time].filter(Boolean).join(" ");
}

test.each([
  ["2026-05-14", "2026-05-14"],
  ["May 14, 2026", "2026-05-14"],
  ["May 22, 2026 · 9:00 AM", "2026-05-22 09:00"],
  ["14 sept 2:30 p.m.", "2026-09-14 14:30"],
  ["5/3", "2026-05-03"],
  ["5.3.", "2026-03-05"],
  ["28.1.2027 9:30", "2027-01-28 09:30"],
  ["28/1/2027", "2027-01-28"],
  ["Jan 11", "2027-01-11"],
  ["5/3/85 17:05", "1985-05-03 17:05"],
  ["28/6 14h30", "2026-06-28 14:30"],
  ["28/6 8 h", "2026-06-28 08:00"],
  ["12/24/27 12am", "2027-12-24 00:00"],
  ["15th January", "2027-01-15"],
  ["Fri 15 Jan", "2027-01-15"],
  ["Thursday, the 15th", null],
  ["1st of June at 2pm", "2026-06-01 14:00"],
  ["4:30 pm", "16:30"],
  ["1.30pm", "13:30"],
  ["15 Jan 1.10 pm", "2027-01-15 13:10"],
  ["Fri 4:30 pm", null],
  ["February 29", null],
  ["6/31/2026", null],
  ["1/1/202", null],
  ["2026-05", null],
  ["May", null],
  ["ju 4", null],
  ["15", null],
  ["5/3 25:00", null],
  ["soon", null],
  ["", null],
])("%s is read as %s", (text, expected) => {
  expect(read(text)).toBe(expected);
});

test.each<[language: string, text: string, expected: string, hasDay?: boolean]>([
  // "mar" is March and Tuesday, or the beginning of March.
  ["es", "15 mar", "2026-03-15"],
  ["it", "15 mar 2027", "2027-03-15"],
  ["fr", "15 mar 05", "2005-03-15"],
  ["es", "mar 17 mar", "2026-03-17"],
  ["es", "mar 16/6", "2026-06-16"],
  ["fr", "1er juin", "2026-06-01"],
  ["pt-BR", "1º de junho", "2026-06-01"],
  ["de", "Mo., 15. Juni", "2026-06-15"],
  ["ja", "6月15日(月)", "2026-06-15"],
  ["th", "31/1/2570", "2027-01-31"],
  ["th", "31 Jan 2027", "2027-01-31"],
  ["da", "15 jun 13.30", "2026-06-15 13:30"],
  ["da", "16.10", "2026-10-16"],
  ["da", "16.10", "16:10", true],
  ["de", "16.10", "2026-10-16", true],
  ["de", "15. Juni, 8 Uhr", "2026-06-15 08:00"],
  ["de", "16:30 Uhr", "16:30"],
  ["de", "15.6. 9.10 Uhr", "2026-06-15 09:10"],
  ["de", "10.12 Donnerstag", "2026-12-10"],
])("in %s, %s is read as %s", (language, text, expected, hasDay) => {
  expect(read(text, { language, hasDay })).toBe(expected);
});

test("in every language, a field reads the dates and times that it writes", () => {
  const sample = (language: string) => writeDate(new Date(2027, 0, 31, 13, 30), true, language);
  // Most countries write dates like others with the same language.
  const languages = [...new Map(languagesOfIntl().map((name) => [sample(name), name])).values()];
  expect(languages.length).toBeGreaterThan(200);
  const times = [
    [0, 5],
    [9, 0],
    [12, 30],
    [13, 30],
    [23, 59],
  ] as const;
  const failed = languages.flatMap((language) => {
    const months = Array.from({ length: 12 }, (_, month) => new Date(2027, month, 2 * month + 1));
    const written = [
      ...months.map((day) => [writeDate(day, false, language), format(day, "yyyy-MM-dd")]),
      ...times.map((time) => {
        const date = new Date(2027, 8, 10, ...time);
        return [writeDate(date, true, language), format(date, "yyyy-MM-dd HH:mm")];
      }),
    ] as const;
    return written
      .filter(([text = "", expected]) => read(text, { language, hasDay: true }) !== expected)
      .map(([text]) => `${language}: ${text}`);
  });
  expect(failed).toEqual([]);
});

/** Returns all languages that `Intl` knows, also as written in single countries: "pt", "pt-PT". */
function languagesOfIntl(): string[] {
  const letters = [..."abcdefghijklmnopqrstuvwxyz"];
  const pairs = letters.flatMap((first) => letters.map((second) => first + second));
  const codes = pairs.flatMap((pair) => [pair, ...letters.map((letter) => pair + letter)]);
  const isKnown = (name: string) => new Intl.NumberFormat(name).resolvedOptions().locale === name;
  const languages = Intl.NumberFormat.supportedLocalesOf(codes).filter(
    (name) => isKnown(name) && !UNCLEAR.includes(name),
  );
  const countries = pairs.map((pair) => pair.toUpperCase());
  return languages.flatMap((name) => [
    name,
    // Some old codes stand for a language with a country, such as "sr-ME".
    ...(name.includes("-") ? [] : countries.map((country) => `${name}-${country}`).filter(isKnown)),
  ]);
}

/** Jola-Fonyi and Nheengatu shorten two months to the same letters. */
const UNCLEAR = ["dyo", "yrl"];
