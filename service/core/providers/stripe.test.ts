import { expect, test } from "vitest";
import { currencyDigits } from "../../../domain/money.ts";
import { fromStripeAmount, toStripeAmount } from "./stripe.ts";

test.each([
  ["USD", 1234, 1234],
  ["JPY", 5000, 5000],
  ["ISK", 500, 50_000],
  ["MGA", 100_000, 1000],
  ["MGA", 100_050, null],
  ["KWD", 1230, 1230],
  ["KWD", 1234, null],
  ["USD", 900_719_925_474_099, 900_719_925_474_099],
])("%s %i is %s for Stripe", (currency, minor, amount) => {
  const digits = currencyDigits(currency);
  expect(toStripeAmount(minor, currency, digits)).toBe(amount);
  if (amount !== null) expect(fromStripeAmount(amount, currency, digits)).toBe(minor);
});
