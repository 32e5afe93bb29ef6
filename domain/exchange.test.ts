import { expect, test } from "vitest";
import { convertPrice } from "./exchange.ts";

const RATES = { USD: "0.73", JPY: "109.5", KWD: "0.22", HALF: "0.5", XXX: "0" };

test.each([
  ["100", "CAD", "USD", "73.00"],
  ["100", "USD", "cad", "136.99"],
  ["8.35", "CAD", "HALF", "4.18"],
  ["-8.35", "CAD", "HALF", "-4.18"],
  ["1,000.5", "CAD", "JPY", "109555"],
  ["1", "USD", "KWD", "0.301"],
  ["", "CAD", "USD", "0.00"],
  ["12.5", "EUR", " eur", "12.5"],
  ["100", "EUR", "CAD", null],
  ["100", "CAD", "XXX", null],
  ["ten", "CAD", "USD", null],
])("%s %s in %s is %s", (amount, from, to, price) => {
  expect(convertPrice(amount, from, to, "CAD", RATES)).toBe(price);
});
