import { getCountries } from "libphonenumber-js/min";
import { expect, test } from "vitest";
import { cpuTimeOf } from "./testing.ts";
import { readAmount, readDay, writesCommaFractions, writesDayFirst } from "./typed.ts";

test.each([
  ["1234", 123400],
  ["$1,234.50", 123450],
  ["1.234,50 €", 123450],
  ["1 234,5", 123450],
  ["12,500", 1250000],
  ["1,234,567", 123456700],
  ["1.234.567", 123456700],
  ["0.29", 29],
  ["1.200", 120000],
  ["$0.125", 13],
  ["1.200,- €", 120000],
  ["CHF 1’200.–", 120000],
  ["R$ 1.200,50", 120050],
  ["1 200 kr", 120000],
  ["Rs. 12,50,000.50", 125000050],
  ["USD 15", 1500],
  ["(20)", -2000],
  ["-5", -500],
  ["RM 1,500", 150000],
  ["Rp. 1.500", 150000],
  ["1.500 lei", 150000],
  ["HK$1,500", 150000],
  ["S/ 1,500", 150000],
  ["about £1,500", 150000],
  ["1.500 Euro", 150000],
  ["₹1,500/-", 150000],
  ["2 million", null],
  ["2 MIO", null],
  ["Q3 5000", null],
  ["March 8, 2027", null],
  ["12k", null],
  ["", null],
  ["1.2.3,4,5", null],
  ["9".repeat(30), null],
  ["￥１２，０００", 1200000],
  ["12,000円", 1200000],
  ["١٢٫٥ د.ك", 1250],
])("the amount %j is %j hundredths", (text, expected) => {
  expect(readAmount(text)).toBe(expected);
});

test.each([
  ["12.500", { currency: "KWD" }, 1250],
  ["1.200", { currency: "JPY" }, 120000],
  ["18.999", { isPointThousands: false }, 1900],
  ["1.005", { isPointThousands: false }, 101],
])("the amount %j with %j is %j hundredths", (text, reading, expected) => {
  expect(readAmount(text, reading)).toBe(expected);
});

test("amounts are read as each country writes them", () => {
  const misread = getCountries().flatMap((country) => {
    const isPointThousands = writesCommaFractions(country);
    const { language } = new Intl.Locale(`und-${country}`).maximize();
    const locale = `${language}-${country}`;
    const format = new Intl.NumberFormat(locale, { numberingSystem: "latn" });
    if (format.resolvedOptions().locale.split("-u-")[0] !== locale) return [];
    return [1500, 1500.5, 125_000, 1_234_567.25]
      .filter((value) => readAmount(format.format(value), { isPointThousands }) !== value * 100)
      .map((value) => `${locale} ${format.format(value)}`);
  });
  expect(misread).toEqual([]);
});

test.each([
  ["DE", true],
  ["PY", true],
  ["GB", false],
  ["CH", false],
])("in %s, 1.500 is fifteen hundred: %s", (country, isPointThousands) => {
  expect(writesCommaFractions(country)).toBe(isPointThousands);
});

test("a long text is no amount, and is checked fast", async () => {
  const read = () => expect(readAmount("A".repeat(100_000))).toBeNull();
  expect(await cpuTimeOf(read)).toBeLessThan(500);
});

test.each([
  ["2026-02-28T10:00:00Z", "2026-02-28"],
  ["2026/2/8", "2026-02-08"],
  ["2/8/26", "2026-02-08"],
  ["28/2/2026", "2026-02-28"],
  ["8.2.2026", "2026-02-08"],
  ["2026. 02. 08.", "2026-02-08"],
  ["8.2.2026.", "2026-02-08"],
  ["8. 2. 2026", "2026-02-08"],
  ["8.2.2026 г.", "2026-02-08"],
  ["Feb 8, 2026", "2026-02-08"],
  ["8 February 2026", "2026-02-08"],
  ["8-Feb-26", "2026-02-08"],
  ["3/14/90", "1990-03-14"],
  ["8. März 2026", "2026-03-08"],
  ["1er août 2026", "2026-08-01"],
  ["8 de febrero de 2026", "2026-02-08"],
  ["8 juin 2026", "2026-06-08"],
  ["8-Okt-26", "2026-10-08"],
  ["Sept 8, 2026", "2026-09-08"],
  ["8 lutego 2026", "2026-02-08"],
  ["2026-02-30", null],
  ["soon", null],
  ["45000", null],
])("the day %j is %j", (text, expected) => {
  expect(readDay(text)).toBe(expected);
});

test("days are read as the languages of each country write them", () => {
  const day = new Date(2027, 3, 5);
  const covered = new Set<string>();
  const misread = getCountries().flatMap((country) => {
    const own = new Intl.Locale(`und-${country}`).maximize().language;
    return [...new Set([own, "en", "es", "fr", "nl"])].flatMap((language) => {
      const locale = `${language}-${country}`;
      const format = new Intl.DateTimeFormat(locale, {
        calendar: "gregory",
        numberingSystem: "latn",
      });
      const written = format.format(day);
      // `Intl` returns the format of the language if the country has none.
      if (format.resolvedOptions().locale.split("-u-")[0] !== locale) return [];
      if (!/^\d+\D+\d+\D+\d+\D*$/.test(written) || UNUSUAL.includes(locale)) return [];
      covered.add(country);
      const isRight = readDay(written, writesDayFirst(country)) === "2027-04-05";
      return isRight ? [] : [`${locale} ${written}`];
    });
  });
  expect(misread).toEqual([]);
  expect(covered.size).toBeGreaterThan(150);
});

/** Formats that most people in the country don't use. */
const UNUSUAL = ["en-BI", "es-PH", "es-US", "fa-AF", "ky-KG", "mt-MT", "so-SO", "ti-ER"];

test.each(["GB", "AU", "ZA", "SE", "PY", "MT"])("in %s, 05/04/2027 is in April", (country) => {
  expect(readDay("05/04/2027", writesDayFirst(country))).toBe("2027-04-05");
});
