import { expect, test } from "vitest";
import {
  currencyDigits,
  formatMoneyMinor,
  fromMinorPreview,
  moneyValue,
  percentOfMinor,
  toMinorPreview,
} from "./money.ts";

test.each([
  [" jpy ", 0],
  ["KWD", 3],
  ["CAD", 2],
  [undefined, 2],
])("%j has %d decimals", (code, digits) => expect(currencyDigits(code)).toBe(digits));

test.each([
  ["10.005", "USD", 1001],
  ["0.125", "USD", 13],
  ["-0.125", "USD", -13],
  ["0.124", "USD", 12],
  ["12.5", "JPY", 13],
  ["1,234.5", "KWD", 1234500],
  ["12,345,678.90", "USD", 1234567890],
  [".5", "USD", 50],
  ["3.", "USD", 300],
  ["  ", "USD", 0],
  ["1,2345", "USD", null],
  ["1234,5", "USD", null],
  ["+5", "USD", null],
  ["$5", "USD", null],
  ["1e3", "USD", null],
  [".", "USD", null],
  ["-", "USD", null],
])("%j in %s is %j minor units", (text, currency, minor) => {
  expect(toMinorPreview(text, currency)).toBe(minor);
});

test.each([
  [1000, "9.975", 100],
  [-1000, "9.975", -100],
  [199.9, "50", 100],
  [1000, "ten", null],
])("of %d, %s %% is %j", (minor, percent, part) => {
  expect(percentOfMinor(minor, percent)).toBe(part);
});

test.each([
  [5, "USD", "0.05"],
  [-123456, "USD", "-1234.56"],
  [7, "JPY", "7"],
  [5, "KWD", "0.005"],
])("%d %s is written %s", (minor, currency, text) => {
  expect(fromMinorPreview(minor, currency)).toBe(text);
});

test.each([
  [-12345678, "USD", "-123,456.78"],
  [99999, "CAD", "999.99"],
  [1234567, "JPY", "1,234,567"],
  [12345678, "CLF", "1,234.5678"],
])("%d %s is displayed as %s, and that can be read again", (minor, currency, display) => {
  expect(moneyValue(minor, currency)).toEqual({ minor, display });
  expect(toMinorPreview(display, currency)).toBe(minor);
});

test("an amount shows with its currency", () => {
  expect(formatMoneyMinor(123450, "CAD")).toBe("1,234.50 CAD");
});
